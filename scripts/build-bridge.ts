// Builds a script that runs in a page by itself: one text, without imports.
import { join } from 'node:path';
import { type BuildEnvironmentOptions, build, type Plugin, type Rolldown } from 'vite';
import { CALLER_TEXTS } from '../config/contracts/caller-texts.ts';
import { OPERATIONS, type PageOperations } from '../config/contracts/operations/index.ts';
import { nothing } from '../config/contracts/operations/inputs.ts';

const root = join(import.meta.dirname, '..');

/**
 * Every document of a window reads the bridge before anything else, so it holds how an operation is called, and not how it is
 * checked and carried out. Of what callers are told, only what a closing window says comes from there.
 */
const callsAlone: Plugin = {
  name: 'calls-alone',
  load(id) {
    if (id.endsWith('/config/contracts/operations/inputs.ts')) return 'export const nothing = {};';
    if (id.endsWith('/config/contracts/caller-texts.ts')) {
      const texts = Object.entries(CALLER_TEXTS).filter(([code]) => code.startsWith('window_'));
      return `export const CALLER_TEXTS = ${JSON.stringify(Object.fromEntries(texts))};`;
    }
    if (!id.endsWith('/config/contracts/operations/index.ts')) return undefined;
    const calls = Object.entries<PageOperations[string]>(OPERATIONS).map(([method, operation]) => {
      const { channel, input, store, exitPersistence, timeout } = operation;
      const call = JSON.stringify({ channel, store: store && true, exitPersistence, timeout });
      return `${method}: { ...${call}${input === nothing ? ', input: nothing' : ''} },`;
    });
    return `import { nothing } from './inputs.ts';\nexport const OPERATIONS = {\n${calls.join('\n')}\n};`;
  },
};

/** Gives each window's page its `localBackend`. */
export const buildBridge = (): Promise<string> => buildScript('window-bridge/local-backend.ts', [callsAlone]);

export const buildScript = (entry: string, plugins: Plugin[] = []): Promise<string> =>
  built({ lib: { entry: join(root, entry), formats: ['iife'], name: 'script' } }, plugins);

/** One text as well, for other modules to import. */
export const buildModule = (entry: string): Promise<string> =>
  built({
    lib: { entry: join(root, entry), formats: ['es'] },
    rolldownOptions: { output: { minify: true, codeSplitting: false } },
  });

async function built(options: BuildEnvironmentOptions, plugins: Plugin[] = []): Promise<string> {
  const [output] = (await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    plugins,
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, target: 'chrome140', ...options },
  })) as Rolldown.RolldownOutput[];
  return output!.output[0].code;
}
