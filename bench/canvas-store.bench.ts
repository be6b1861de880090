// One change on a large canvas, as the page pays for it: the edit with its check, the write, the answer, and the
// same change seen from another window. Runs in Node, on the engine that the page runs on. The aim is a frame: 16 ms.

import { performance } from 'node:perf_hooks';
import { portableProjectDocument } from '../config/canvas-model/document/canonical-document.ts';
import { applyCanonicalPatch } from '../config/canvas-model/document/canonical-patch.ts';
import { moveCanvasNodes } from '../config/canvas-model/edits/change-lists.ts';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { thrown } from '../config/contracts/failure.ts';
import type { CanonicalPatchRequest, ProjectChangeEvent } from '../config/contracts/project-answers.ts';
import { testBackend } from '../renderer/backend/test-backend.ts';
import { createCanvasStore } from '../renderer/model/canvas-store.ts';
import { gridDocument } from './canvas-page/documents.ts';

const ROUNDS = 40;
const PROJECT = 'bench';

/** Keeps the canvas as text. What it does is not the page's time, and neither is the parsing of its answers. */
function memoryService(first: CanvasDocument) {
  // Holding text means that every `read` parses a fresh copy, so the store and the service never
  // share an object that one of them could change for the other.
  let text = JSON.stringify(portableProjectDocument({ ...first, canonicalCanvasId: PROJECT }));
  let revision = 1;
  const service = {
    elsewhere: 0,
    sentBytes: 0,
    tell: (_event: ProjectChangeEvent) => {},
    change(document: CanvasDocument) {
      text = JSON.stringify(document);
      revision += 1;
      return { ok: true as const, projectId: PROJECT, revision, updatedAt: 0, document: JSON.parse(text) };
    },
    read: () => JSON.parse(text) as CanvasDocument,
  };
  const backend = testBackend({
    projectOpen: async () => ({ projectId: PROJECT, revision, updatedAt: 0, document: service.read() }),
    async projectCanonicalPatch({ patch }: CanonicalPatchRequest) {
      // Everything from here to the answer is the service's work, parsing included. It is added to
      // `elsewhere`, which `measure` subtracts from the time of the write.
      const start = performance.now();
      // Overwritten by each patch, so the result reports the last one sent.
      service.sentBytes = JSON.stringify(patch).length;
      const answer = service.change(applyCanonicalPatch(service.read(), patch));
      service.elsewhere += performance.now() - start;
      return answer;
    },
    // The listener is only kept. `measure` hands changes to `applyProjectChange` itself, so that
    // it can time the call.
    onProjectChanged(listener: typeof service.tell) {
      service.tell = listener;
      return () => {};
    },
  });
  return { service, backend };
}

/**
 * With 40 rounds this takes index 20 of the sorted times, the upper of the two in the middle.
 */
const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

async function measure(count: number) {
  const { service, backend } = memoryService(gridDocument(count, 20));
  const store = createCanvasStore({ projectId: PROJECT, backend });
  await store.open();
  const times: Record<'edit' | 'write' | 'incoming' | 'merge', number[]> = {
    edit: [],
    write: [],
    incoming: [],
    merge: [],
  };
  // Only for synchronous work: a promise would not be awaited, and just the time until it was
  // returned would count.
  const timed = (name: keyof typeof times, work: () => void) => {
    const start = performance.now();
    work();
    times[name].push(performance.now() - start);
  };
  const move = (id: string) =>
    store.updateCanvas((document) => moveCanvasNodes(document, [id], 1, 0), { action: 'move', summary: '' });
  // Changes the service's text and revision without telling the store, then returns the answer in
  // the form of a change event. `ok` is taken out because it belongs to an answer, not to an
  // event.
  const movedElsewhere = (id: string) => {
    const { ok: _, ...answer } = service.change(moveCanvasNodes(service.read(), [id], 1, 1));
    return { ...answer, kind: 'document', canvasId: PROJECT };
  };

  // The order within a round matters. The first move leaves a pending edit for the flush to write.
  // After that flush nothing is pending, so the first change from elsewhere is simply adopted. The
  // second meets a new edit that is not yet written, so it has to be merged.
  for (let round = 0; round < ROUNDS; round += 1) {
    timed('edit', () => move('node-7'));
    // Set back to zero because the flush at the end of the previous round has added to it.
    service.elsewhere = 0;
    // Processor time: the digest is made on another thread, and waiting for it costs the page nothing.
    const start = performance.now();
    const idle = performance.eventLoopUtilization();
    await store.flushPendingChanges();
    const { idle: waited } = performance.eventLoopUtilization(idle);
    // What remains is the page's own work: of 20 ms passed, with 6 ms idle and 5 ms in the
    // service, 9 ms count.
    times.write.push(performance.now() - start - waited - service.elsewhere);

    const change = movedElsewhere('node-9');
    timed('incoming', () => store.applyProjectChange(change));
    // Left unwritten on purpose, and outside the timing: this is the own edit that the next change
    // is merged with. The two touch different nodes, 7 and 11.
    move('node-7');
    const other = movedElsewhere('node-11');
    timed('merge', () => store.applyProjectChange(other));
    // Writes the merged edit, so that the next round starts with nothing pending.
    await store.flushPendingChanges();
  }
  store.dispose();
  // A failure shows in the store's state and may not have thrown above. Without this check the
  // bench could print times for work that was not done.
  const { status, failure } = store.getState();
  if (status !== 'ready') throw thrown(failure?.reason);
  return { ...mapped(times), sentBytes: service.sentBytes };
}

const mapped = (times: Record<'edit' | 'write' | 'incoming' | 'merge', number[]>) => ({
  edit: median(times.edit),
  write: median(times.write),
  incoming: median(times.incoming),
  merge: median(times.merge),
});

// `measure` uses `mapped`, a constant declared below it, so this loop has to stay after both.
for (const count of [1000, 5000]) {
  const { edit, write, incoming, merge, sentBytes } = await measure(count);
  const ms = (time: number) => `${time.toFixed(1)} ms`;
  console.log(
    `${count} nodes, one moved: edit and check ${ms(edit)}, write and answer ${ms(write)} (${sentBytes} bytes);` +
      ` together ${ms(edit + write)} (aim: under 16 ms)`,
  );
  console.log(
    `  a change from elsewhere: check and adopt ${ms(incoming)}, check and merge with an own edit ${ms(merge)}`,
  );
}
