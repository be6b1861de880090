import type { DrawingScene } from './drawing-scene.ts';

export function normalizeDrawingScene(_raw: unknown): DrawingScene {
  throw new Error('not written yet');
}
