// How long a film is to be. Its card notes what the film measures in `duration`, where a wish would be lost.
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';

export const wishedLengthPatch = (seconds: unknown): Stored<NodeData> => ({
  duration: seconds,
  durationSeconds: seconds,
});

/** A shot has its length from its script until somebody chooses another. */
export function wishedLength({ durationSeconds, duration, startTime, endTime }: NodeData): unknown {
  const planned = isFiniteNumber(startTime) && isFiniteNumber(endTime) ? endTime - startTime : 0;
  return durationSeconds ?? (planned > 0 ? planned : duration);
}
