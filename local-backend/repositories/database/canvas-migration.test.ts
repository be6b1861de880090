/*
 * Opens projects in the form of schema version 10 and checks what becomes of them. `oldProject`
 * sets an empty project back to that form and saves it to its file. `openAgain` then opens it, and
 * the tests look at the canvases, their undo steps and the folder ".migration".
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { canvasHistoryState } from '../canvases/canvas-history.ts';
import { currentCanvasId, scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { readSnapshot, requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { canvas, openAgain, openEmptyProject, textNode } from './test-project.ts';

/**
 * A body can stand in `rawScript` and in `text`; giving `text` as well, with other words, makes
 * the conflict of the last test.
 */
const script = (rawScript: string, data = {}): CanvasNode => ({
  ...textNode('s'),
  type: 'script',
  data: { rawScript, ...data },
});

/** Puts a project of version 10 in place: one inline canvas, its undo steps, and what lies in the folder "canvases". */
function oldProject(
  t: TestContext,
  { document = canvas(textNode('a')), past = [] as unknown[], files = {} as Record<string, unknown> },
): ProjectStore {
  const store = openEmptyProject(t);
  const { db } = store.image;
  db.exec(`UPDATE meta SET value = '10' WHERE key = 'schema_version';
    DELETE FROM meta WHERE key = 'file_payloads_version'`);
  // Revision 7, with the document inline in the row. Migration must keep that number.
  db.run('INSERT INTO snapshots VALUES (1, 7, ?, 1)', JSON.stringify(document));
  db.run('UPDATE canvas_history SET past_json = ?', JSON.stringify(past));
  // Until here the changes are only in memory; the file needs them before the project is opened
  // again.
  writeFileSync(store.databasePath, db.serialize());
  const folder = join(store.projectDirectory, 'canvases');
  mkdirSync(folder);
  for (const [name, content] of Object.entries(files)) {
    // A text is written as it stands, so that a test can leave JSON that breaks off.
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return store;
}

const listed = (...canvasIds: string[]) => ({
  canvases: canvasIds.map((canvasId) => ({ canvasId, displayName: canvasId })),
});

test('the one stored canvas goes to the canvas that was last open, with its undo steps', (t) => {
  // "second" is listed but has no file, "film" has a file but isn't listed, and the file of
  // "third" breaks off.
  const files = {
    'index.json': { ...listed('second', 'third'), currentCanvasId: 'second' },
    'film.json': canvas(textNode('in-film')),
    'third.json': '{"nodes":',
  };
  // A step back to a canvas that is no valid one must not keep the project shut.
  const invalid = { ...canvas(), edges: [{ id: 'e', sourceNodeId: 'gone', targetNodeId: 'gone' }] };
  const store = openAgain(t, oldProject(t, { past: [canvas(), invalid], files }));
  assert.equal(currentCanvasId(store), 'second');
  // Both steps count, the invalid one too.
  assert.equal(canvasHistoryState(store).pastCount, 2);
  const nodesOf = (canvasId: string) =>
    requireSnapshot(scopedCanvasStore(store, canvasId)).document.nodes.map(({ id }) => id);
  assert.deepEqual([nodesOf('second'), nodesOf('film')], [['a'], ['in-film']]);
  assert.equal(canvasHistoryState(scopedCanvasStore(store, 'film')).pastCount, 0);
  // A damaged file doesn't stop the project from opening; the error comes when that canvas is
  // read.
  assert.throws(() => nodesOf('third'), { message: 'canvas_document_corrupt' });
});

test('a copy that an earlier attempt left of another image stays, and the project opens', (t) => {
  const old = oldProject(t, { document: canvas(script('第一幕')) });
  const folder = join(old.projectDirectory, '.migration/legacy-script-v1');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'project.sqlite'), 'another image');
  const store = openAgain(t, old);
  assert.equal(readSnapshot(store)?.document.nodes[0]?.data.text, '第一幕');
  assert.equal(readSnapshot(store)?.revision, 7);
  // The file from before and one more: the new copy went beside it, not over it.
  assert.equal(readdirSync(folder).length, 2);
});

test('a script with two different bodies is refused before anything changes', (t) => {
  const old = oldProject(t, { document: canvas(script('one', { text: 'two' })) });
  assert.throws(() => openAgain(t, old), {
    message: 'legacy_script_node_conflict:s:dual_live_body_conflict',
  });
  // Without that folder, the refusal came before any copy was made there.
  assert.equal(readdirSync(old.projectDirectory).includes('.migration'), false);
});
