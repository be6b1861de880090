// How long a film is to be. Its card notes what the film measures in `duration`, where a wish would be lost.
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';

export const wishedLengthPatch = (seconds: unknown): Stored<NodeData> => ({
  duration: seconds,
  durationSeconds: seconds,
});

export const wishedLength = ({ durationSeconds, duration }: NodeData): unknown => durationSeconds ?? duration;
