// Builds the script that gives each window's page its `localBackend`: one text, without imports.
import { join } from 'node:path';
import { build, type Rolldown } from 'vite';

const root = join(import.meta.dirname, '..');

export async function buildBridge(): Promise<string> {
  const built = (await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false,
      target: 'chrome140',
      lib: { entry: join(root, 'window-bridge/local-backend.ts'), formats: ['iife'], name: 'windowBridge' },
    },
  })) as Rolldown.RolldownOutput[];
  return built[0]!.output[0].code;
}
