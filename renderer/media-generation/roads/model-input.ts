// What a node's settings say to a model that isn't run by a workflow. Only what the user has set is sent: models refuse
// what they don't know.
import {
  isFiniteNumber,
  isNonEmptyText,
  type JsonObject,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { ratioAskedFor } from '../../../config/contracts/values/aspect-ratio.ts';
import { wishedLength } from '../../model-routes/capabilities/wished-length.ts';
import { generationPrompt } from '../executor/generation-prompt.ts';

const TEXTS = ['negativePrompt', 'resolution', 'emotion', 'language', 'lyrics', 'quality'] as const;
const NUMBERS = ['width', 'height', 'seed', 'speed', 'pitch'] as const;

export function modelInput(data: NodeData, kind: string): JsonObject {
  const controls = (kind === 'audio' ? data.audioControls : data.mediaControls) ?? {};
  return withoutAbsent({
    prompt: generationPrompt(data, kind),
    ...picked(data, TEXTS, isNonEmptyText),
    ...picked(data, NUMBERS, isFiniteNumber),
    aspectRatio: (kind !== 'audio' && ratioAskedFor(data)) || undefined,
    duration: durationAskedFor(data) || undefined,
    controls: Object.keys(controls).length > 0 ? controls : undefined,
  });
}

/** A film of ten seconds measures 10.04, and that has taken the place of what was asked for. */
function durationAskedFor(data: NodeData): number {
  const seconds = wishedLength(data);
  if (!isFiniteNumber(seconds) || seconds <= 0) return 0;
  const isMeasured = Boolean(data.assetId) && !Number.isInteger(seconds * 10);
  return isMeasured ? Math.round(seconds) : seconds;
}

const picked = (
  data: NodeData,
  names: readonly (keyof NodeData)[],
  isSet: (value: unknown) => boolean,
): JsonObject =>
  Object.fromEntries(names.filter((name) => isSet(data[name])).map((name) => [name, data[name]]));
