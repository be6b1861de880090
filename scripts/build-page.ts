// Builds the workspace page, and the script that joins it to the host.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import { buildBridge } from './build-bridge.ts';

const root = join(import.meta.dirname, '..');

export async function buildPage(): Promise<void> {
  // A root given here outweighs the one in the configuration.
  await build({ root: join(root, 'renderer'), logLevel: 'warn', configFile: join(root, 'vite.config.ts') });
  writeFileSync(join(root, 'dist', 'window-bridge.js'), await buildBridge());
}
