// A picture comes when 2048 writes have been made since it was ordered: how long it takes to find out that it still fits. The
// floor is reading the same entries of the ledger.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import {
  currentCanvasId,
  scopedCanvasStore,
} from '../local-backend/repositories/canvases/canvas-snapshots.ts';
import { readSnapshot } from '../local-backend/repositories/canvases/snapshots.ts';
import { closeProjectStore, openProjectStore } from '../local-backend/repositories/database/open-store.ts';
import { addCanvas } from '../local-backend/repositories/database/test-project.ts';
import {
  basisHolds,
  basisRecord,
  captureGeneratedOutputBasis,
} from '../local-backend/repositories/generations/generated-output-basis.ts';
import { bootstrap } from '../local-backend/repositories/projects/project-metadata.ts';
import type { ProjectStore } from '../local-backend/repositories/projects/project-store.ts';
import { canonicalPatch } from '../local-backend/repositories/writes/transact.ts';

/**
 * Each call of measure builds a throwaway project with two canvases, records what a picture was
 * ordered from, and then lets its edit function make 2048 writes. Only after that are two things
 * timed: a plain query of the ledger entries since the recorded revision, and basisHolds over the
 * same span. The two calls at the end of the module run one after the other, each with its own
 * folder and store. The ratio is printed and not enforced, but a refused write or a refused result
 * throws.
 */
const WRITES = 2048;
const ROUNDS = 15;

const node = (id: string, type: string): CanvasNode => ({
  id,
  type,
  position: { x: 0, y: 0 },
  size: { width: 320, height: 240 },
  data: { title: id, text: '', status: 'idle', slots: [] },
});

function write(store: ProjectStore, path: string, value: unknown): void {
  const patch = [{ op: 'add' as const, path, value }];
  // Read afresh for each write, because the write before it may have moved the revision on.
  const { revision: expectedRevision } = readSnapshot(store)!;
  // Both kinds of edit carry this payload, so a title of the other canvas is also written with the
  // picture's id.
  const payload = { nodeId: 'picture' };
  const answer = canonicalPatch(store, { expectedRevision, patch, action: 'canvas.node.update', payload });
  // A refused write has to stop the run, or fewer than 2048 writes would be measured under that
  // number.
  if (!answer.ok) throw new Error(answer.error);
}

function fastest(work: () => void): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  // The minimum, since other work on the machine can only add time to a round.
  return Math.min(...times);
}

/** The content of an entry is only needed where it decides. */
function measure(
  name: string,
  needsContent: boolean,
  edit: (own: ProjectStore, other: ProjectStore, step: number) => void,
): void {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-bench-'));
  const project = openProjectStore(root, 'film');
  const nodes = [node('picture', 'image'), ...Array.from({ length: 100 }, (_, at) => node(`n${at}`, 'text'))];
  bootstrap(project, { version: 10, title: 'bench', nodes, edges: [] });
  const other = addCanvas(project, 'other');
  const own = scopedCanvasStore(project, currentCanvasId(project));
  // Must come before the writes: its revision is the lower bound of the query below, so the
  // entries read are those made after the order.
  const record = basisRecord(captureGeneratedOutputBasis(own, undefined, 'picture'))!;
  for (let step = 0; step < WRITES; step += 1) edit(own, other, step);

  // Read once, outside the clock, so basisHolds is timed without the cost of reading the canvas.
  const snapshot = readSnapshot(own)!;
  const read = fastest(() => {
    const rows = own.image.db.all<{ column: string }>(
      'SELECT revision, action, payload_json AS column FROM ledger WHERE revision > ?',
      record.revision,
    );
    // Reading the payloads belongs to the floor only where the check needs them too.
    if (needsContent) for (const { column } of rows) own.payloadFiles.read(column);
  });
  const checked = fastest(() => {
    // A quick refusal would otherwise look like a good time.
    if (!basisHolds(own, record, snapshot)) throw new Error('The result was refused.');
  });
  console.log(
    `${WRITES} ${name}: checked in ${checked.toFixed(1)} ms, ${(checked / read).toFixed(2)} × reading them`,
  );
  // The store has its files in this folder, so it is closed before the folder goes.
  closeProjectStore(project);
  rmSync(root, { recursive: true, force: true });
}

measure('edits of another canvas', false, (_, other, step) => write(other, '/title', `title ${step}`));
// Node 0 is the picture, the first in the list given to bootstrap. Progress runs from 0 to 99 and
// starts again, so step 2047 writes 47.
measure('steps of its own progress', true, (own, _, step) =>
  write(own, '/nodes/0/data/progress', step % 100),
);
