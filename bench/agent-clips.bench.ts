// An agent edits a long timeline, fifty edits at once and a hundred times in a row. Each edit is made, and made once more to see
// that it is what was told.
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import type { JsonObject } from '../config/contracts/json-values.ts';
import { defaultClipState } from '../config/contracts/plugins/clip-project/clip-timeline.ts';
import { verifySilenceEvidence } from '../renderer/agent/methods/clip-studio/edit-acknowledgement.ts';
import { runClipEditBatch } from '../renderer/agent/methods/clip-studio/edit-batch.ts';
import { timelineIn } from '../renderer/agent/methods/clip-studio/timeline-edit.ts';

const CLIPS = 500;
const ROUNDS = 15;
const BATCHES = 100;
/**
 * Clips lie end to end without gaps: clip 3 starts at 6 and ends at 8, where clip 4 starts.
 */
const clip = (index: number): JsonObject => ({
  id: `clip_${index}`,
  title: `Clip ${index}`,
  startTime: index * 2,
  duration: 2,
  cropStart: 0,
  cropEnd: 2,
  speed: 1,
  mediaId: 'film',
});
const v1 = Array.from({ length: CLIPS }, (_, index) => clip(index));
const data = { ...defaultClipState(), tracks: { v1, a1: [], t1: [] } };
const place = { position: { x: 0, y: 0 }, size: { width: 350, height: 400 } };
const card: CanvasNode = { id: 'cut', type: 'clip_studio', ...place, data };
const canvas: CanvasDocument = { nodes: [card], edges: [] };
/**
 * Takes every tenth clip, so the edits are spread over the track. 50 edits reach `clip_490`; a
 * higher count would name clips that the 500 don't include.
 */
const edits = (count: number, volume = 0.5) =>
  Array.from({ length: count }, (_, index) => ({ type: 'set_volume', clipId: `clip_${index * 10}`, volume }));
/**
 * Makes one batch and checks it, and both count in the measured time. A refused batch throws, so a
 * quick failure can't pass for a fast edit.
 */
const run = (document: CanvasDocument, operations: JsonObject[], identitySeed: string) => {
  const { document: edited, result } = runClipEditBatch(document, operations, { identitySeed });
  if (!result.ok) throw new Error(result.note);
  // The check gets the document from before the edit, with the same operations and the same seed
  // as the batch itself. Passing `edited` here would repeat the edits on top of themselves.
  verifySilenceEvidence(document, 'cut', operations, [], identitySeed);
  return edited;
};

/**
 * Each round starts from the same `canvas`, so the rounds do equal work and no history builds up
 * between them. The middle of 15 sorted times is index 7.
 */
const timed = (count: number): number => {
  const times = Array.from({ length: ROUNDS }, () => {
    const started = performance.now();
    run(canvas, edits(count), 'a');
    return performance.now() - started;
  });
  return times.sort((one, other) => one - other)[ROUNDS >> 1]!;
};
// The result is dropped: this run warms up the code, so that the first measured count does not pay
// for compiling it.
timed(25);
/**
 * Twice the edits at a steady cost per edit would give a ratio of 2. A ratio well above that means
 * the cost of an edit grows with the batch.
 */
const [few, many] = [timed(25), timed(50)];
let document = canvas;
// Here each batch builds on the result of the one before, so the history can grow. The volume goes
// from 0 to 0.99 in steps of 0.01 on `clip_0`, so no batch repeats the value before it.
for (let batch = 0; batch < BATCHES; batch += 1) {
  document = run(document, edits(1, batch / BATCHES), `b${batch}`);
}
/**
 * Counts the UTF-8 bytes of the history written as JSON, not the memory it takes as objects.
 */
const mebibytes = Buffer.byteLength(JSON.stringify(timelineIn(document).timelineHistory)) / 2 ** 20;
console.log(
  `25 edits of ${CLIPS} clips ${few.toFixed(1)} ms, 50 edits ${many.toFixed(1)} ms, ratio ${(many / few).toFixed(2)}, aim 2.5`,
);
console.log(`history after ${BATCHES} batches ${mebibytes.toFixed(1)} MiB, aim 4`);
