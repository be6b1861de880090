// A story is worked out anew for each state of the canvas: with ten times the shots it may take little more than ten times as long.
import { buildStoryTimelineProjection } from '../config/canvas-model/story/story-timeline.ts';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import { defaultClipState } from '../config/contracts/plugins/clip-project/clip-timeline.ts';

const ROUNDS = 41;
const box = { position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };

/** Each shot stands on the canvas and on the timeline of the clip editor. */
function story(count: number): CanvasDocument {
  const shots = Array.from({ length: count }, (_, index) => ({
    id: `shot-${index}`,
    startTime: index * 2,
    duration: 2,
  }));
  const cards = shots.map(
    ({ id, ...times }): CanvasNode => ({
      ...box,
      id,
      type: 'video',
      data: { ...times, clipTitle: id, assetId: `asset:${id}` },
    }),
  );
  const state = {
    ...defaultClipState(),
    tracks: { v1: shots.map((shot) => ({ ...shot, id: `clip-${shot.id}`, mediaId: shot.id })) },
    mediaLibrary: shots.map(({ id }) => ({ id, type: 'video', assetId: `asset:${id}` })),
  };
  const data = { pluginId: 'clip-studio', model: 'plugin', legacyPluginState: state };
  return { version: 1, nodes: [...cards, { ...box, id: 'cut', type: 'file', data }], edges: [] };
}

function timed(count: number): number {
  const document = story(count);
  const times = Array.from({ length: ROUNDS }, () => {
    // Another state of the canvas each time.
    const next = { ...document };
    const started = performance.now();
    buildStoryTimelineProjection(next);
    return performance.now() - started;
  });
  return times.sort((one, other) => one - other)[ROUNDS >> 1]!;
}

timed(1000);
const [few, many] = [timed(100), timed(1000)];
console.log(
  `100 shots ${few.toFixed(2)} ms, 1000 shots ${many.toFixed(2)} ms, ratio ${(many / few).toFixed(1)}, aim 12`,
);
