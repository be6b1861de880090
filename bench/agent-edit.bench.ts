// An agent changes fifty cards of a large canvas at once. Floor: the bare patch of the same cards.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { canvasPatch } from '../config/canvas-model/merge/canvas-patch.ts';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { createWorkerProjectStoreManager } from '../local-backend/repositories/manager/worker-manager.ts';
import { CANVAS_METHODS } from '../renderer/agent/methods/canvas/canvas-methods.ts';
import { testBackend } from '../renderer/backend/test-backend.ts';
import { gridDocument } from './canvas-page/documents.ts';

const CARDS = 3000;
const CHANGED = 50;
const ROUNDS = 15;
const folder = mkdtempSync(join(tmpdir(), 'fabrio-agent-edit-'));
/**
 * Sorts in place, which is harmless here because the order of the rounds is not used again. With
 * 15 times it takes index 7.
 */
const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;

const manager = createWorkerProjectStoreManager(folder);
try {
  // `gridDocument` names its canvas `canvas`, while every call below addresses the canvas `film`.
  // The id is therefore left out of what the project is created from.
  const { canonicalCanvasId: _, ...document } = gridDocument(CARDS);
  await manager.createProject('film', { ...document, title: 'film' });
  const open = () => manager.openProject('film', { canvasId: 'film' });
  // The agent's edit reaches the same manager as the bare patch, so the difference between the two
  // times is what the edit adds around the store.
  const backend = testBackend({
    projectOpen: open,
    projectCanonicalPatch: (request: never) => manager.canonicalPatch('film', request),
  });
  const edit = CANVAS_METHODS.find(({ declaration }) => declaration.method === 'canvas.edit')!;
  const { signal } = new AbortController();
  const place = { projectId: 'film', canvasId: 'film', threadKey: 'chat', requestId: 'r', provider: 'p' };

  const timed = async (work: () => Promise<unknown>) => {
    const started = performance.now();
    await work();
    return performance.now() - started;
  };
  // Moves every 60th card (3000 / 50), which makes 50. The other cards stay the same objects, and
  // the filter that builds the operations depends on that: it finds the moved cards by identity.
  const moved = (cards: CanvasDocument, by: number): CanvasDocument => ({
    ...cards,
    nodes: cards.nodes.map((node, index) =>
      index % (CARDS / CHANGED) === 0
        ? { ...node, position: { x: node.position.x + by, y: node.position.y } }
        : node,
    ),
  });

  const [edits, patches]: [number[], number[]] = [[], []];
  // Counts from 1 because the round is also the distance: a move by 0 would change no position.
  for (let round = 1; round <= ROUNDS; round += 1) {
    const before = await open();
    // The patch is worked out before the clock starts, so the floor holds the write alone. It
    // carries the revision it was made from.
    const patch = canvasPatch(before.document, moved(before.document, round));
    patches.push(
      await timed(() =>
        manager.canonicalPatch('film', {
          canvasId: 'film',
          expectedRevision: before.revision,
          patch,
        } as never),
      ),
    );
    // Opened again because the patch has just moved the same cards. The edit then moves them by
    // `round` once more from where they now are.
    const { document: now } = await open();
    // One `moveNode` for each card that differs, with its target position and not a distance.
    // Building the list is not timed.
    const operations = moved(now, round)
      .nodes.filter((node, index) => node !== now.nodes[index])
      .map(({ id, position }) => ({ op: 'moveNode', nodeId: id, position }));
    // Times the whole method, including what it reads and writes through `backend`. Each round has
    // an action id of its own, so no edit carries the id of an earlier one.
    edits.push(
      await timed(() => edit.execute({ operations }, { place, actionId: `a${round}`, signal, backend })),
    );
  }
  const [own, floor] = [median(edits), median(patches)];
  console.log(
    `${CHANGED} operations on ${CARDS} cards: ${own.toFixed(1)} ms, a bare patch: ${floor.toFixed(1)} ms`,
  );
  console.log(`ratio ${(own / floor).toFixed(2)} (aim 2)`);
} finally {
  // The manager is closed and awaited before its folder is deleted, also when a round has thrown.
  await manager.close();
  rmSync(folder, { recursive: true });
}
