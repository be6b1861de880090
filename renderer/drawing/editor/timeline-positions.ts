// Where the timeline can stand: position k is the time k / fps, and people read it as k + 1.
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';

type Timing = Pick<DrawingScene, 'duration' | 'fps'>;

const MOST_LABELS = 4;

/** Sums of frame times may end a trace below the duration. */
export const lastPosition = ({ duration, fps }: Timing): number => Math.floor(duration * fps + 1e-8);

export const positionAt = (timing: Timing, time: number): number =>
  Math.min(lastPosition(timing), Math.round(time * timing.fps));

export const timeOfPosition = (timing: Timing, position: number): number =>
  Math.min(Math.max(position, 0), lastPosition(timing)) / timing.fps;

/** The positions that the ruler names; more of them as it is drawn larger. */
export function labelledPositions(timing: Timing, zoom: number): number[] {
  const last = lastPosition(timing);
  const step = Math.max(1, Math.ceil(last / (MOST_LABELS * zoom)));
  return Array.from({ length: Math.floor(last / step) + 1 }, (_, index) => index * step);
}

/** What was typed into the frame field, as a position and as the number that the field shows then. */
export function typedPosition(timing: Timing, text: string): { position: number; shown: number } | null {
  const typed = text.trim() === '' ? Number.NaN : Number(text);
  if (!Number.isFinite(typed)) return null;
  const shown = Math.min(lastPosition(timing) + 1, Math.max(1, Math.round(typed)));
  return { position: shown - 1, shown };
}
