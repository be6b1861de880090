// What a node's settings say to a model that isn't run by a workflow. Only what the user has set is sent: models refuse
// what they don't know.
import {
  isFiniteNumber,
  isNonEmptyText,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { ratioAskedFor } from '../../../config/contracts/values/aspect-ratio.ts';
import { generationPrompt } from '../executor/generation-prompt.ts';

const TEXTS = ['negativePrompt', 'resolution', 'emotion', 'language', 'lyrics', 'quality'];
const NUMBERS = ['width', 'height', 'seed', 'speed', 'pitch'];

export function modelInput(data: JsonObject, kind: string): JsonObject {
  const controls = objectOf(kind === 'audio' ? data.audioControls : data.mediaControls);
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
function durationAskedFor(data: JsonObject): number {
  const seconds = data.durationSeconds ?? data.duration;
  if (!isFiniteNumber(seconds) || seconds <= 0) return 0;
  const isMeasured = isNonEmptyText(data.assetId) && !Number.isInteger(seconds * 10);
  return isMeasured ? Math.round(seconds) : seconds;
}

const picked = (data: JsonObject, names: readonly string[], isSet: (value: unknown) => boolean): JsonObject =>
  Object.fromEntries(names.filter((name) => isSet(data[name])).map((name) => [name, data[name]]));
