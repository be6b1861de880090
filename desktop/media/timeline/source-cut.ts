// The part of a media file that a clip shows or plays, and how fast.
import { isFiniteNumber, type JsonObject } from '../../../config/contracts/json-values.ts';
import { plain } from '../../../local-backend/media/recipes/filter-text.ts';
import { tempoSteps } from '../../../local-backend/media/timeline/clip-sound.ts';
import type { MediaTools } from '../media-tools.ts';

/**
 * Start and length count seconds of the file, before the speed applies.
 */
export interface SourceCut {
  readonly path: string;
  /** In seconds of the file. */
  readonly start: number;
  readonly length: number;
  readonly speed: number;
  readonly reverse: boolean;
}

/**
 * An hour itself still passes the check in readCut.
 */
const LONGEST_SECONDS = 3600;
const SPEED = { slowest: 0.1, fastest: 20 };

export const finite = (value: unknown, otherwise = 0): number => (isFiniteNumber(value) ? value : otherwise);

export async function readCut(
  clip: JsonObject,
  address: unknown,
  tools: MediaTools,
  invalidLength: () => Error,
): Promise<SourceCut> {
  const path = await tools.localMediaPath(address);
  const start = Math.max(0, finite(clip.cropStart));
  const end = finite(clip.cropEnd);
  // A missing end reads as 0, so the clip's duration counts instead: start 5, end 3 and duration 4
  // give 4 seconds from second 5.
  const length = end > start ? end - start : finite(clip.duration);
  if (!(length > 0 && length <= LONGEST_SECONDS)) throw invalidLength();
  const speed = finite(clip.speed, 1);
  // A speed out of range isn't moved to the nearest limit: 25 plays at 1, not at 20.
  const isPossible = speed >= SPEED.slowest && speed <= SPEED.fastest;
  return { path, start, length, speed: isPossible ? speed : 1, reverse: clip.reverse === true };
}

/**
 * Both options stand before -i, where ffmpeg applies them to reading the file instead of to the
 * output.
 */
export const inputOf = ({ path, start, length }: SourceCut): string[] => [
  ...['-ss', plain(start), '-t', plain(length)],
  ...['-i', path],
];

export function audioTempoFilters(speed: number, reverse = false): string[] {
  const steps = tempoSteps(speed);
  // Taken off because it alone is written with six decimals; tempoSteps has to give at least one
  // step.
  const last = steps.pop() as number;
  return [
    ...(reverse ? ['areverse'] : []),
    ...steps.map((step) => `atempo=${plain(step)}`),
    `atempo=${last.toFixed(6)}`,
  ];
}
