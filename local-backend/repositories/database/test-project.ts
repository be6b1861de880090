// A project in a folder of its own, for tests of the store.
import fs, { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { updateCanvasDirectoryIndex } from '../canvases/canvas-directory.ts';
import { canvasSnapshotLifecycle } from '../canvases/canvas-lifecycle.ts';
import { scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import { bootstrap } from '../projects/project-metadata.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { closeProjectStore, openProjectStore } from './open-store.ts';

export function textNode(id: string, data: Record<string, unknown> = {}): CanvasNode {
  const content = { title: id, text: '', ...data };
  return { id, type: 'text', position: { x: 0, y: 0 }, size: { width: 200, height: 100 }, data: content };
}

export function canvas(...nodes: CanvasNode[]): CanvasDocument {
  return { version: 10, title: '片场', nodes, edges: [] };
}

/** A project without a first document. The folder goes when the test ends. */
export function openEmptyProject(test: TestContext): ProjectStore {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-store-'));
  const store = openProjectStore(root, 'film');
  test.after(() => {
    closeProjectStore(store);
    rmSync(root, { recursive: true, force: true });
  });
  return store;
}

/** A project whose first document is stored, at revision 1. */
export function openTestProject(
  test: TestContext,
  document = canvas(textNode('a'), textNode('b')),
): ProjectStore {
  const store = openEmptyProject(test);
  bootstrap(store, document);
  return store;
}

/** A second canvas, empty and in the background. */
export function addCanvas(store: ProjectStore, canvasId: string): ProjectStore {
  const expectedRevision = readSnapshot(store)?.revision;
  canvasSnapshotLifecycle(store, { action: 'create', canvasId, document: canvas(), expectedRevision });
  updateCanvasDirectoryIndex(store.projectsRoot, store.projectId, 'create', {
    canvas: { canvasId, displayName: canvasId },
  });
  return scopedCanvasStore(store, canvasId);
}

/** The same project as another process sees it. */
export function openAgain(test: TestContext, store: ProjectStore): ProjectStore {
  const other = openProjectStore(store.projectsRoot, store.projectId);
  test.after(() => closeProjectStore(other));
  return other;
}

/** Everything that a failed write must leave as it was. */
export function contentsOf(store: ProjectStore): Record<string, unknown> {
  const tables = store.image.db
    .all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'")
    .map(({ name }) => [name, store.image.db.all(`SELECT * FROM "${name}"`)]);
  return { ...Object.fromEntries(tables), file: readFileSync(store.databasePath).toString('base64') };
}

/** Runs work whose nth call into the file system fails, as on a full disk if nothing else is said. Answers whether it came to that call. */
export function withFailingDisk(nth: number, work: () => void, code = 'ENOSPC'): boolean {
  const names = [
    'mkdirSync',
    'openSync',
    'writeFileSync',
    'writeSync',
    'fsyncSync',
    'renameSync',
    'utimesSync',
  ] as const;
  const originals = names.map((name) => [name, fs[name]] as const);
  const table = fs as unknown as Record<string, unknown>;
  let calls = 0;
  for (const [name, original] of originals) {
    table[name] = (...args: unknown[]) => {
      calls += 1;
      if (calls === nth) throw Object.assign(new Error(code), { code, syscall: name });
      return (original as (...args: unknown[]) => unknown)(...args);
    };
  }
  syncBuiltinESMExports();
  try {
    work();
  } finally {
    for (const [name, original] of originals) table[name] = original;
    syncBuiltinESMExports();
  }
  return calls >= nth;
}
