// Builds what the application starts from, each part when its sources changed since the last time.
import { createHash } from 'node:crypto';
import { existsSync, globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');

/** Most starts find everything built, so what builds it is only loaded then. */
const PARTS = [
  {
    build: async () => (await import('./build-page.ts')).buildPage(),
    stamp: '.page',
    sources: ['renderer/**/*', 'window-bridge/**/*', 'config/**/*', 'motion-runtime/**/*', 'vite.config.ts'],
  },
  {
    build: async () => (await import('./build-programs.ts')).buildPrograms(),
    stamp: '.programs',
    sources: ['desktop/**/*.ts', 'server/**/*.ts', 'local-backend/**/*.ts', 'config/**/*'],
  },
];

function stateOf(sources: readonly string[]): string {
  // The programs know where their sources lie.
  const hash = createHash('sha256').update(`${root}\n`);
  for (const file of globSync(['scripts/build-*.ts', 'package-lock.json', ...sources], {
    cwd: root,
  }).sort()) {
    const { mtimeMs, size } = statSync(join(root, file));
    hash.update(`${file}:${mtimeMs}:${size}\n`);
  }
  return hash.digest('hex');
}

export async function buildApplication(): Promise<void> {
  for (const { build, stamp, sources } of PARTS) {
    const state = stateOf(sources);
    const path = join(root, 'dist', stamp);
    if (existsSync(path) && readFileSync(path, 'utf8') === state) continue;
    await build();
    writeFileSync(path, state);
  }
}

if (import.meta.main) await buildApplication();
