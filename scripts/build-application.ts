// Builds what the application starts from, each part when its sources changed since the last time.
import { createHash } from 'node:crypto';
import { existsSync, globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const dist = join(root, 'dist');

/** Most starts find everything built, so what builds it is only loaded then. */
const PARTS = [
  {
    build: async () => (await import('./build-page.ts')).buildPage(),
    folder: 'page',
    sources: ['renderer/**/*', 'window-bridge/**/*', 'config/**/*', 'motion-runtime/**/*', 'vite.config.ts'],
  },
  {
    build: async () => (await import('./build-clip-editor.ts')).buildClipEditor(),
    folder: 'clip-editor',
    sources: ['renderer/{clip-editor,i18n,styles,ui}/**/*', 'config/**/*', 'vite.config.ts'],
  },
  {
    build: async () => (await import('./build-programs.ts')).buildPrograms(),
    folder: 'programs',
    sources: ['desktop/**/*.ts', 'server/**/*.ts', 'local-backend/**/*.ts', 'config/**/*'],
  },
];

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/** An application that still runs from an earlier build loads more of it when somebody needs it. */
function removeOldFiles(folder: string): void {
  for (const file of globSync(`${folder}/**/*.*`, { cwd: dist })) {
    const path = join(dist, file);
    if (statSync(path).mtimeMs < Date.now() - WEEK_MS) rmSync(path, { force: true, recursive: true });
  }
}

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

/** Set once all is built: whoever is started then needn't look at some thousand sources again. */
const BUILT = 'FABRIO_BUILT';

export async function buildApplication(): Promise<void> {
  if (process.env[BUILT] === root) return;
  let isTold = false;
  for (const { build, folder, sources } of PARTS) {
    const state = stateOf(sources);
    const stamp = join(dist, `.${folder}`);
    if (existsSync(stamp) && readFileSync(stamp, 'utf8') === state) continue;
    if (!isTold) console.log('Building the application, which takes half a minute…');
    isTold = true;
    removeOldFiles(folder);
    await build();
    writeFileSync(stamp, state);
  }
  process.env[BUILT] = root;
}

if (import.meta.main) await buildApplication();
