// Builds the page of the clip editor into the plug-in that it belongs to: it is served from there, like one that a user brings.
import { join } from 'node:path';
import { build } from 'vite';

const root = join(import.meta.dirname, '..');

export async function buildClipEditor(): Promise<void> {
  await build({
    root: join(root, 'renderer/clip-editor'),
    logLevel: 'warn',
    configFile: join(root, 'vite.config.ts'),
    build: {
      outDir: join(root, 'plugins/clip-studio'),
      // Each build replaces the one before.
      rolldownOptions: {
        input: join(root, 'renderer/clip-editor/index.html'),
        output: { entryFileNames: 'assets/[name].js', assetFileNames: 'assets/[name][extname]' },
      },
    },
  });
}
