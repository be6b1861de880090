// Builds a script that runs in a page by itself: one text, without imports.
import { join } from 'node:path';
import { type BuildEnvironmentOptions, build, type Rolldown } from 'vite';

const root = join(import.meta.dirname, '..');

/** Gives each window's page its `localBackend`. */
export const buildBridge = (): Promise<string> => buildScript('window-bridge/local-backend.ts');

export const buildScript = (entry: string): Promise<string> =>
  built({ lib: { entry: join(root, entry), formats: ['iife'], name: 'script' } });

/** One text as well, for other modules to import. */
export const buildModule = (entry: string): Promise<string> =>
  built({
    lib: { entry: join(root, entry), formats: ['es'] },
    rolldownOptions: { output: { minify: true, codeSplitting: false } },
  });

async function built(options: BuildEnvironmentOptions): Promise<string> {
  const [output] = (await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, target: 'chrome140', ...options },
  })) as Rolldown.RolldownOutput[];
  return output!.output[0].code;
}
