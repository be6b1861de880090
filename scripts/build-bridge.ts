// Builds a script that runs in a page by itself: one text, without imports.
import { join } from 'node:path';
import { build, type Rolldown } from 'vite';

const root = join(import.meta.dirname, '..');

/** Gives each window's page its `localBackend`. */
export const buildBridge = (): Promise<string> => buildScript('window-bridge/local-backend.ts');

export async function buildScript(entry: string): Promise<string> {
  const built = (await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      target: 'chrome140',
      lib: { entry: join(root, entry), formats: ['iife'], name: 'script' },
    },
  })) as Rolldown.RolldownOutput[];
  return built[0]!.output[0].code;
}
