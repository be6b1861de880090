// The short sounds of a drawing, made from numbers: every machine hears the same.
import type { DrawingScene } from './drawing-scene.ts';

export const DRAWING_CUE_KINDS = Object.freeze([
  'scrape',
  'spark',
  'jump',
  'land',
  'burst',
  'chime',
] as const);
export type DrawingCueKind = (typeof DRAWING_CUE_KINDS)[number];

/** Samples in a second. */
export const DRAWING_SOUND_RATE = 24_000;

/** The sound of the whole drawing, or nothing when it is silent. */
export function drawingSoundPcm(_scene: DrawingScene): Float32Array<ArrayBuffer> | undefined {
  return undefined;
}
