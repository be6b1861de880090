// Builds the workspace page, and the script that joins it to the host, when their sources changed since the last build.
import { createHash } from 'node:crypto';
import { existsSync, globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { buildBridge } from './build-bridge.ts';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const stamp = join(root, 'dist', '.sources');

function sourceState(): string {
  const files = globSync(
    [
      'renderer/**/*',
      'window-bridge/**/*',
      'config/**/*',
      'motion-runtime/**/*',
      'vite.config.ts',
      'package-lock.json',
    ],
    { cwd: root },
  );
  const hash = createHash('sha256');
  for (const file of files.sort()) {
    const { mtimeMs, size } = statSync(join(root, file));
    hash.update(`${file}:${mtimeMs}:${size}\n`);
  }
  return hash.digest('hex');
}

export async function buildPage(): Promise<void> {
  const state = sourceState();
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === state) return;
  // A root given here outweighs the one in the configuration.
  await build({ root: join(root, 'renderer'), logLevel: 'warn', configFile: join(root, 'vite.config.ts') });
  writeFileSync(join(root, 'dist', 'window-bridge.js'), await buildBridge());
  writeFileSync(stamp, state);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildPage();
