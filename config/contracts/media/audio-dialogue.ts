// A dialogue of several voices: a script of lines on tracks, and the one sound that is made of them. Whoever stores, makes or
// writes one goes by these rules.
import { failure } from '../failure.ts';
import {
  hasOnly,
  isAbsentOr,
  isBoolean,
  isCount,
  isDigest,
  isFiniteNumber,
  isNonBlank,
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../json-values.ts';
import { audioControlValuesWellFormed } from '../models/audio-controls.ts';
import { audioVoiceAdjustment } from './voice-adjustment.ts';

export interface AudioDialogueTake {
  /** Of the line. */
  readonly id: string;
  /** What the take was made from. */
  readonly signature: string;
  /** In samples, as its length. */
  readonly start: number;
  readonly frames: number;
}

export interface DialogueSentence {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

export const AUDIO_DIALOGUE_MAX_LINES = 80;
export const AUDIO_DIALOGUE_MAX_MONITOR_TEXT = 160_000;
export const AUDIO_DIALOGUE_SAMPLE_RATE = 24_000;
/** It travels within one request. */
export const AUDIO_DIALOGUE_MAX_WAV_BYTES = 11 * 1024 ** 2;
export const AUDIO_VOICE_PREVIEW_MAX_TEXT = 180;
export const AUDIO_DIALOGUE_MAX_ROLES = 16;
export const AUDIO_DIALOGUE_MAX_PAUSE_MS = 10_000;
export const AUDIO_DIALOGUE_WRITE_METHODS = Object.freeze([
  'audio.dialogue.save',
  'audio.dialogue.generate',
  'audio.dialogue.repair',
] as const);

const LONGEST_MS = 600_000;
const DEFAULT_TRACK = 'track-a';
const ID = /^[a-zA-Z0-9_-]{1,80}$/;
const COLOR = /^#[0-9a-f]{6}$/i;
const AVATAR = /^asset:[a-zA-Z0-9_-]{1,180}$/;
const SOUND = /^asset:[\w.:-]{1,240}$/;
const REFERENCE = /^(?:connected|library:.{1,248})$/;
const MAX_CUE = 300;
const MAX_DIRECTED = AUDIO_VOICE_PREVIEW_MAX_TEXT + 33 * 303;
const DIRECTION = /\[[^[\]\r\n]{1,300}\] ?/g;
const SENTENCE = /(?:[^。！？!?；;\n.]|\.(?!\s|$))+(?:[。！？!?；;]+|\.(?=\s|$))?|[。！？!?；;]+/g;

type Test = (value: unknown) => boolean;
const matches =
  (pattern: RegExp): Test =>
  (value) =>
    typeof value === 'string' && pattern.test(value);
const within =
  (least: number, most: number): Test =>
  (value) =>
    Number.isSafeInteger(value) && Number(value) >= least && Number(value) <= most;
const textUpTo =
  (most: number): Test =>
  (value) =>
    isTextUpTo(value, most);
const optional =
  (test: Test): Test =>
  (value) =>
    value === undefined || test(value);
const isMark: Test = (value) => value === true;

const holds = (record: JsonObject, rules: Readonly<Record<string, Test>>): boolean =>
  Object.entries(rules).every(([field, test]) => test(record[field]));

const ROLE = {
  ...{ id: matches(ID), name: textUpTo(32), voiceId: textUpTo(256) },
  ...{ color: optional(matches(COLOR)), avatarAssetId: optional(matches(AVATAR)) },
};
const TRACK = {
  ...{ id: matches(ID), label: textUpTo(32), height: within(36, 420) },
  manualHeight: optional(isBoolean),
};
const LINE = {
  ...{ id: matches(ID), text: textUpTo(AUDIO_DIALOGUE_MAX_MONITOR_TEXT), direction: textUpTo(300) },
  pauseMs: within(0, AUDIO_DIALOGUE_MAX_PAUSE_MS),
  startMs: optional(within(0, LONGEST_MS)),
  provisionalMs: optional(within(100, LONGEST_MS)),
  gainDb: optional((value) => isFiniteNumber(value) && value >= -24 && value <= 12),
  color: optional(matches(COLOR)),
  referenceVoiceIds: optional(
    (ids) =>
      Array.isArray(ids) &&
      ids.length >= 1 &&
      ids.length <= 8 &&
      ids.every(matches(REFERENCE)) &&
      new Set(ids).size === ids.length,
  ),
  audioAssetId: optional(matches(SOUND)),
  audioAssetHasScript: optional(isMark),
  scriptContinuation: optional(isMark),
  delivery: optional(isDelivery),
  fadeInMs: optional(within(0, LONGEST_MS)),
  fadeOutMs: optional(within(0, LONGEST_MS)),
  trim: optional((trim) => {
    const { startMs, endMs } = objectOf(trim);
    return isCount(startMs) && isCount(endMs) && endMs > startMs;
  }),
};

export function validAudioDialogueDraft(value: unknown): boolean {
  if (!isObject(value)) return false;
  const { modelId, monitorText, roles, tracks, palette, lines } = value;
  const isList = (list: unknown, least: number, most: number): list is JsonObject[] =>
    Array.isArray(list) &&
    list.length >= least &&
    list.length <= most &&
    list.every(isObject) &&
    hasOwnIds(list);
  const hasTracks = tracks !== undefined;
  if (
    !isTextUpTo(modelId, 240) ||
    !isAbsentOr(monitorText, (text): text is string => isTextUpTo(text, AUDIO_DIALOGUE_MAX_MONITOR_TEXT)) ||
    !isList(roles, 1, AUDIO_DIALOGUE_MAX_ROLES) ||
    !roles.every((role) => holds(role, ROLE)) ||
    (hasTracks && !(isList(tracks, 1, 80) && tracks.every((track) => holds(track, TRACK)))) ||
    (palette !== undefined && !isPalette(palette)) ||
    !isList(lines, 0, AUDIO_DIALOGUE_MAX_LINES)
  ) {
    return false;
  }
  const roleIds = new Set<unknown>(['', ...roles.map(({ id }) => id)]);
  const trackIds = new Set<unknown>(
    hasTracks ? listOf(tracks).map((track) => objectOf(track).id) : [DEFAULT_TRACK],
  );
  const isPlaced = within(0, textOf(monitorText).length);
  return lines.every(
    (line) =>
      holds(line, LINE) &&
      roleIds.has(line.roleId) &&
      (line.trackId === undefined || trackIds.has(line.trackId)) &&
      (line.monitorOffset === undefined || isPlaced(line.monitorOffset)) &&
      (line.audioAssetHasScript === undefined || line.audioAssetId !== undefined) &&
      hasValidCues(line),
  );
}

const hasOwnIds = (list: readonly JsonObject[]): boolean =>
  new Set(list.map(({ id }) => id)).size === list.length;

const isPalette = (value: unknown): boolean =>
  Array.isArray(value) && value.length >= 1 && value.length <= 32 && value.every(matches(COLOR));

const DELIVERY = ['speed', 'pitch', 'duration', 'emotion', 'audioControls', 'voiceAdjustment'];

function isDelivery(value: unknown): boolean {
  if (!hasOnly(value, DELIVERY)) return false;
  const { speed, pitch, duration, emotion, audioControls, voiceAdjustment } = value;
  const isPlain =
    [speed, pitch, duration].every((each) => isAbsentOr(each, isFiniteNumber)) &&
    (emotion === undefined || isTextUpTo(emotion, 80)) &&
    audioControlValuesWellFormed(audioControls);
  if (!isPlain || voiceAdjustment === undefined) return isPlain;
  try {
    audioVoiceAdjustment(voiceAdjustment);
    return true;
  } catch {
    return false;
  }
}

/** Cues hang on the sentences of their line. */
function hasValidCues({ text, cues, cueRanges }: JsonObject): boolean {
  if (cues === undefined && cueRanges === undefined) return true;
  const sentences = dialogueSentenceRanges(textOf(text));
  const isOf = (map: unknown, test: (value: unknown, sentence: DialogueSentence) => boolean) =>
    map === undefined ||
    (isObject(map) &&
      Object.entries(map).every(([key, value]) => {
        const sentence = /^\d+$/.test(key) ? sentences[Number(key)] : undefined;
        return sentence !== undefined && test(value, sentence);
      }));
  return (
    isOf(cues, textUpTo(MAX_CUE)) &&
    isOf(cueRanges, (range, sentence) => {
      const { start, end } = objectOf(range);
      return isCount(start) && isCount(end) && start < end && end <= sentence.end - sentence.start;
    })
  );
}

const HEADER_BYTES = 44;
const BYTES_PER_FRAME = 2;

/** With `allowOverlap`, takes may lie over each other. */
export function validateAudioDialogueMix(
  mix: unknown,
  bytes: Uint8Array,
  allowOverlap = false,
): { takes: AudioDialogueTake[] } {
  const refuse = (): never => {
    throw failure('AUDIO_DIALOGUE_MIX_INVALID');
  };
  if (!isDialogueWave(bytes)) refuse();
  const length = (bytes.length - HEADER_BYTES) / BYTES_PER_FRAME;
  const { takes } = objectOf(mix);
  if (!Array.isArray(takes) || takes.length < 1 || takes.length > AUDIO_DIALOGUE_MAX_LINES) refuse();
  const seen = new Set<unknown>();
  let end = 0;
  return {
    takes: listOf(takes).map((take) => {
      const { id, signature, start, frames } = objectOf(take);
      const isValid =
        matches(ID)(id) &&
        !seen.has(id) &&
        isDigest(signature) &&
        isCount(start) &&
        isCount(frames) &&
        frames >= 1 &&
        start + frames <= length &&
        (allowOverlap || start >= end);
      if (!isValid) refuse();
      seen.add(id);
      end = Number(start) + Number(frames);
      return { id, signature, start, frames } as AudioDialogueTake;
    }),
  };
}

/** One channel of whole numbers, and nothing in the file besides. */
function isDialogueWave(bytes: Uint8Array): boolean {
  const { length } = bytes;
  if (length <= HEADER_BYTES || length > AUDIO_DIALOGUE_MAX_WAV_BYTES || length % 2 !== 0) return false;
  const view = new DataView(bytes.buffer, bytes.byteOffset, length);
  const mark = (at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));
  return (
    mark(0) === 'RIFF' &&
    view.getUint32(4, true) === length - 8 &&
    mark(8) === 'WAVE' &&
    mark(12) === 'fmt ' &&
    view.getUint32(16, true) === 16 &&
    view.getUint16(20, true) === 1 &&
    view.getUint16(22, true) === 1 &&
    view.getUint32(24, true) === AUDIO_DIALOGUE_SAMPLE_RATE &&
    view.getUint16(34, true) === 16 &&
    mark(36) === 'data' &&
    view.getUint32(40, true) === length - HEADER_BYTES
  );
}

/** Directions in square brackets aren't spoken, where a model understands them. */
export function speechPreviewTextValid(prompt: unknown, takesDirections: boolean): boolean {
  if (!isNonBlank(prompt)) return false;
  if (prompt.length <= AUDIO_VOICE_PREVIEW_MAX_TEXT) return true;
  if (!takesDirections || prompt.length > MAX_DIRECTED) return false;
  const spoken = prompt.replaceAll(DIRECTION, '');
  return isNonBlank(spoken) && spoken.length <= AUDIO_VOICE_PREVIEW_MAX_TEXT;
}

export function dialogueSentenceRanges(text: string): DialogueSentence[] {
  return [...text.matchAll(SENTENCE)].flatMap((match) => {
    const sentence = match[0].trim();
    if (sentence === '') return [];
    const start = match.index + match[0].indexOf(sentence);
    return [{ text: sentence, start, end: start + sentence.length }];
  });
}

export const dialogueSentences = (text: string): string[] =>
  dialogueSentenceRanges(text).map((range) => range.text);
