// An agent edits a long timeline, fifty edits at once and a hundred times in a row.
import type { JsonObject } from '../config/contracts/json-values.ts';
import {
  type DezuDezuruTimeline,
  defaultClipState,
} from '../config/contracts/plugins/clip-project/clip-timeline.ts';
import { runClipEditBatch } from '../renderer/agent/methods/clip-studio/edit-batch.ts';

const CLIPS = 500;
const ROUNDS = 15;
const BATCHES = 100;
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
const timeline: DezuDezuruTimeline = { ...defaultClipState(), tracks: { v1, a1: [], t1: [] } };
const edits = (count: number, volume = 0.5) =>
  Array.from({ length: count }, (_, index) => ({ op: 'set_volume', clipId: `clip_${index * 10}`, volume }));
const run = (state: JsonObject, operations: JsonObject[], seed: string) => {
  const { state: next } = runClipEditBatch(state, operations, [], { appliedAt: 1, seed });
  if (!next) throw new Error('refused');
  return next;
};

const timed = (count: number): number => {
  const times = Array.from({ length: ROUNDS }, () => {
    const started = performance.now();
    run(timeline, edits(count), 'a');
    return performance.now() - started;
  });
  return times.sort((one, other) => one - other)[ROUNDS >> 1]!;
};
timed(25);
const [few, many] = [timed(25), timed(50)];
let state: JsonObject = timeline;
for (let batch = 0; batch < BATCHES; batch += 1) state = run(state, edits(1, batch / BATCHES), `b${batch}`);
const mebibytes = JSON.stringify(state.timelineHistory).length / 2 ** 20;
console.log(
  `25 edits of ${CLIPS} clips ${few.toFixed(1)} ms, 50 edits ${many.toFixed(1)} ms, ratio ${(many / few).toFixed(2)}, aim 2.5`,
);
console.log(`history after ${BATCHES} batches ${mebibytes.toFixed(1)} MiB, aim 4`);
