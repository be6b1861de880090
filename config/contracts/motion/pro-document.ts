// What a Pro motion project keeps of its composition: the values, keyframes and times of each component.
import { failure } from '../failure.ts';
import {
  isAbsentOr,
  isCount,
  isFiniteNumber,
  isObject,
  isTextUpTo,
  type JsonObject,
} from '../json-values.ts';
import { utf8Length } from '../values/utf8-length.ts';
import { type MotionFiles, maxExtractedBytes } from './motion-archive.ts';

export const documentPath = 'work/document.json';

export interface MotionKeyframe extends JsonObject {
  id: string;
  time: number;
}

/**
 * One component in the composition. `tracks` has a list of keyframes for each name, and a
 * `timeRemap` of null passes like an absent one.
 */
export interface MotionInstance extends JsonObject {
  componentId: string;
  values: JsonObject;
  tracks: Record<string, { keyframes: MotionKeyframe[] }>;
  timing: { start: number; offset?: number; duration?: number };
  timeRemap?: { keyframes: (MotionKeyframe & { value: number })[] } | null;
  visible?: boolean;
}

export interface MotionProDocument extends JsonObject {
  version: 1 | 2;
  /**
   * Must be one of the keys of `instances`.
   */
  rootInstanceId: string;
  compositionId: string;
  revision: number;
  settings: { width: number; height: number; fps: number; duration: number };
  instances: Record<string, MotionInstance>;
}

const MAX_ID_LENGTH = 200;
/**
 * Ids serve as keys of plain objects, where these names have a meaning of their own: assigning to
 * `__proto__`, for instance, sets the prototype instead of adding an entry.
 */
const RESERVED = ['__proto__', 'constructor', 'prototype'];
const GEOMETRY = ['width', 'height', 'fps', 'duration'];

/**
 * The controls use this wider rule, too, which does not exclude the reserved names.
 */
export const isMotionIdentifier = (value: unknown): value is string =>
  isTextUpTo(value, MAX_ID_LENGTH) && value !== '';

const isDocumentId = (value: unknown): value is string =>
  isMotionIdentifier(value) && !RESERVED.includes(value);
const isAboveZero = (value: unknown): value is number => isFiniteNumber(value) && value > 0;

/**
 * Returns the very object it was given, not a copy, so fields unknown here stay in it. The size is
 * that of its JSON in UTF-8 and is measured only once the shape is right.
 */
export function validateProDocument(document: unknown): MotionProDocument {
  if (!isProDocument(document) || utf8Length(JSON.stringify(document)) > maxExtractedBytes) {
    throw failure('motion_document_invalid');
  }
  return document;
}

/**
 * Undefined means that the package has no such member. The size is tested before decoding and
 * again on the JSON written anew, which can be longer: `1e20` is written out as 21 digits.
 */
export function readProDocument(files: MotionFiles): MotionProDocument | undefined {
  const written = files.get(documentPath);
  if (!written) return undefined;
  if (written.length > maxExtractedBytes) throw failure('motion_document_invalid');
  return validateProDocument(JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(written)));
}

function isProDocument(document: unknown): document is MotionProDocument {
  if (!isObject(document)) return false;
  const { version, rootInstanceId, compositionId, revision, settings, instances } = document;
  // The order matters: `settings` and `instances` are known to be objects before their fields are
  // read. The root must be an own key, so an inherited name such as `toString` does not pass for
  // an instance.
  return (
    (version === 1 || version === 2) &&
    isDocumentId(rootInstanceId) &&
    isDocumentId(compositionId) &&
    isCount(revision) &&
    isObject(settings) &&
    GEOMETRY.every((name) => isAboveZero(settings[name])) &&
    isObject(instances) &&
    Object.hasOwn(instances, rootInstanceId) &&
    Object.entries(instances).every(([id, instance]) => isDocumentId(id) && isInstance(instance))
  );
}

/**
 * Requires `values` to be an object but does not look at what is in it, as this depends on the
 * component.
 */
function isInstance(value: unknown): boolean {
  if (!isObject(value)) return false;
  const { componentId, values, tracks, timing, timeRemap } = value;
  // An offset may be negative, while a duration, where given, must be above zero. The keyframes of
  // a time remap need numbers as values; those of ordinary tracks may hold anything.
  return (
    isDocumentId(componentId) &&
    isObject(values) &&
    isObject(tracks) &&
    isObject(timing) &&
    isFiniteNumber(timing.start) &&
    isAbsentOr(timing.offset, isFiniteNumber) &&
    isAbsentOr(timing.duration, isAboveZero) &&
    Object.values(tracks).every((track) => isObject(track) && areKeyframes(track.keyframes)) &&
    (timeRemap === undefined ||
      timeRemap === null ||
      (isObject(timeRemap) &&
        areKeyframes(timeRemap.keyframes) &&
        timeRemap.keyframes.every((keyframe) => isFiniteNumber(keyframe.value))))
  );
}

/** Each later than the one before, and none named twice. */
function areKeyframes(value: unknown): value is MotionKeyframe[] {
  if (!Array.isArray(value)) return false;
  // New for each list, so an id may occur again in another track.
  const ids = new Set<string>();
  // Lets the first keyframe have any finite time, even a negative one, unlike the keys of the
  // controls.
  let last = Number.NEGATIVE_INFINITY;
  for (const keyframe of value) {
    if (!isObject(keyframe) || !isDocumentId(keyframe.id) || ids.has(keyframe.id)) return false;
    // Equal times are refused: 0, 1, 1 fails at the third keyframe.
    if (!isFiniteNumber(keyframe.time) || keyframe.time <= last) return false;
    ids.add(keyframe.id);
    last = keyframe.time;
  }
  return true;
}
