// Places on a drawing that ask for a change. They stand on the frames that the film will have: one fewer than the positions
// of the timeline when the drawing ends with a whole frame.
import type { Point } from '../../../config/contracts/canvas-document.ts';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';

export interface DrawingMarkDraft {
  time: number;
  frame: number;
  /** In pixels of the scene. A point has both in one place. */
  start: Point;
  end: Point;
}

export interface DrawingRevisionMark extends DrawingMarkDraft {
  layerId?: string;
  note: string;
}

export function markFrame({ duration, fps }: Pick<DrawingScene, 'duration' | 'fps'>, time: number) {
  const frame = Math.min(Math.ceil(duration * fps) - 1, Math.round(time * fps));
  return { frame, time: frame / fps };
}

/** A mark means nothing on a drawing of another size or pace, nor beyond its end. */
export function keepsMark(before: DrawingScene, after: DrawingScene, { time }: DrawingMarkDraft): boolean {
  const isSameStage =
    before.width === after.width && before.height === after.height && before.fps === after.fps;
  return isSameStage && (after.duration >= before.duration || time < after.duration);
}
