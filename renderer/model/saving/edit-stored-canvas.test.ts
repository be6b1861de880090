/*
 * Runs editStoredCanvas against a real test manager while somebody else keeps changing the same
 * project. The backend in between slips a rival change in after each read and notes the paths of
 * each patch. The tests then compare what is stored in the end with how many patches it took.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager, type TestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { editStoredCanvas } from './edit-stored-canvas.ts';

const intent = { action: 'test.edit', summary: 'an edit' };

/** A stored project, in which `meanwhile` is done whenever somebody has just read it. */
async function contestedProject(
  context: TestContext,
  meanwhile: (manager: TestManager, reads: number) => Promise<unknown>,
) {
  const { manager } = openTestManager(context);
  await manager.createProject('film', canvas(textNode('a'), textNode('b')));
  let reads = 0;
  const sent: unknown[] = [];
  const backend = testBackend({
    async projectOpen({ canvasId }: { canvasId: string }) {
      const snapshot = await manager.openProject('film', { canvasId });
      reads += 1;
      // Done after the snapshot is taken but before it is handed over, so the caller starts from a
      // revision that may already be outdated.
      await meanwhile(manager, reads);
      return snapshot;
    },
    projectCanonicalPatch(request: { patch: { path: string }[] }) {
      // Noted before the manager answers, so refused patches count as well.
      sent.push(request.patch.map(({ path }) => path));
      return manager.canonicalPatch('film', request as never);
    },
  });
  // Asks the manager directly: going through the backend would count as a read and set off another
  // rival change.
  const dataOf = async () => (await manager.openProject('film')).document.nodes.map(({ data }) => data.text);
  return { place: { projectId: 'film', canvasId: 'film', backend }, sent, dataOf };
}

/**
 * Returns a function of the document, so the same edit can be made again on a newer one.
 */
const write = (id: string, text: string) => (document: CanvasDocument) =>
  withNodeData(document, id, { text });

test('an edit keeps what others write to the same canvas at the same moment', async (context) => {
  const { place, sent, dataOf } = await contestedProject(context, async (manager, reads) => {
    if (reads > 5) return;
    const { revision, document } = await manager.openProject('film');
    const theirs = write('a', `theirs ${reads}`)(document);
    await manager.transact('film', { ...intent, expectedRevision: revision, document: theirs });
  });
  const { document } = await editStoredCanvas(place, write('b', 'mine'), intent);
  assert.deepEqual(await dataOf(), ['theirs 5', 'mine']);
  assert.equal(document.nodes[0]!.data.text, 'theirs 5');
  // Five reads are followed by a rival write, so the sixth patch is the one that gets through. It
  // names node 1 alone, which leaves their text in node 0 as it is.
  assert.deepEqual([sent.length, sent.at(-1)], [6, ['/lastModified', '/nodes/1']]);
  // The text is already stored, so the same edit sends no seventh patch.
  await editStoredCanvas(place, write('b', 'mine'), intent);
  assert.equal(sent.length, 6);
});

test('an agent that notes its steps without a pause keeps nobody from a canvas', async (context) => {
  // Here the rival changes have no end, so an edit that needed one undisturbed read would never
  // finish. The second patch is already the last.
  const { place, sent, dataOf } = await contestedProject(context, async (manager, reads) => {
    const { revision } = await manager.openProject('film');
    const run = { requestId: `run-${reads}`, status: 'running' };
    await manager.upsertAgentRun('film', { run: run as never, expectedRevision: revision });
  });
  await editStoredCanvas(place, write('b', 'mine'), intent);
  assert.deepEqual([await dataOf(), sent.length], [['', 'mine'], 2]);
});
