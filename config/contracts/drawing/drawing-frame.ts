// Where every layer of a drawing stands at a moment: the same for the stage, the card and the exported film.
import type { DrawingKeyframe, DrawingLayer, DrawingPose, DrawingScene } from './drawing-scene.ts';
import { sampleDrawingEasing } from './drawingEasing.ts';

export type DrawingFrameLayer = DrawingLayer & DrawingPose;

/** Expects a normalised scene: its keyframes are sorted and begin at 0. */
export function drawingFrame(scene: DrawingScene, time: number): DrawingFrameLayer[] {
  const moment = Math.min(Math.max(time, 0), scene.duration);
  return scene.layers.map((layer) => ({ ...layer, ...poseAt(layer.keyframes, moment) }));
}

function poseAt(keyframes: readonly DrawingKeyframe[], time: number): DrawingPose {
  let from = keyframes[0]!;
  let to = from;
  for (let index = 1; index < keyframes.length; index += 1) {
    to = keyframes[index]!;
    if (to.time > time) break;
    from = to;
  }
  const progress =
    from === to ? 0 : sampleDrawingEasing(from.easing, (time - from.time) / (to.time - from.time));
  return {
    x: between(from.x, to.x, progress),
    y: between(from.y, to.y, progress),
    rotation: between(from.rotation, to.rotation, progress),
    // Some easings go beyond their end.
    scale: Math.min(Math.max(between(from.scale, to.scale, progress), 0.05), 4),
    opacity: Math.min(Math.max(between(from.opacity, to.opacity, progress), 0), 1),
  };
}

const between = (from: number, to: number, progress: number): number => from + (to - from) * progress;
