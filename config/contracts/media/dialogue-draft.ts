// The script of a dialogue of several voices: who speaks which line, how, with which voice, and where on the tracks.
import {
  hasOnly,
  isAbsentOr,
  isBoolean,
  isCount,
  isFiniteNumber,
  isNonBlank,
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../json-values.ts';
import { audioControlValuesWellFormed } from '../models/declared-controls.ts';
import type { ControlValues } from '../models/model-controls.ts';
import { audioVoiceAdjustment, type VoiceAdjustment } from './voice-adjustment.ts';

export interface AudioDialogueDraft {
  /** Empty while no speech model is chosen. */
  readonly modelId: string;
  readonly roles: readonly AudioDialogueRole[];
  /** In the order of the script. */
  readonly lines: readonly AudioDialogueLine[];
  /** Without it there is one track, `track-a`. */
  readonly tracks?: readonly AudioDialogueTrack[];
  /** The colours that lines get by themselves, in their order. */
  readonly palette?: readonly string[];
  /** The prose around the lines. */
  readonly monitorText?: string;
}

export interface AudioDialogueRole {
  readonly id: string;
  readonly name: string;
  /** Of a voice choice; empty when none was made. */
  readonly voiceId: string;
  readonly color?: string;
  readonly avatarAssetId?: string;
}

export interface AudioDialogueTrack {
  readonly id: string;
  readonly label: string;
  /** Of its row, in pixels. */
  readonly height: number;
  /** The user chose the height. */
  readonly manualHeight?: boolean;
}

export interface AudioDialogueLine {
  readonly id: string;
  /** Empty for a line that nobody in particular speaks. */
  readonly roleId: string;
  readonly text: string;
  /** The tone of the whole line. */
  readonly direction: string;
  /** Silence after it, on its track. */
  readonly pauseMs: number;
  readonly trackId?: string;
  readonly startMs?: number;
  /** What it is taken to last before it was spoken. */
  readonly provisionalMs?: number;
  /** The part of its sound that is heard. */
  readonly trim?: TimeSpan;
  readonly gainDb?: number;
  readonly fadeInMs?: number;
  readonly fadeOutMs?: number;
  readonly color?: string;
  /** Voices of its own, in place of that of its role. */
  readonly referenceVoiceIds?: readonly string[];
  /** A sound of the project that is heard in place of a spoken one. */
  readonly audioAssetId?: string;
  /** The text is what that sound says. */
  readonly audioAssetHasScript?: true;
  readonly scriptContinuation?: true;
  /** Where it stands in the prose. */
  readonly monitorOffset?: number;
  readonly delivery?: DialogueDelivery;
  /** Tones of single sentences, by their index. */
  readonly cues?: Readonly<Record<string, string>>;
  /** The words that a tone points at, from the start of its sentence. */
  readonly cueRanges?: Readonly<Record<string, TextSpan>>;
}

export interface TimeSpan {
  readonly startMs: number;
  readonly endMs: number;
}

export interface TextSpan {
  readonly start: number;
  readonly end: number;
}

export interface DialogueDelivery {
  readonly speed?: number;
  readonly pitch?: number;
  readonly duration?: number;
  readonly emotion?: string;
  readonly audioControls?: ControlValues;
  readonly voiceAdjustment?: Partial<VoiceAdjustment>;
}

export interface DialogueSentence extends TextSpan {
  readonly text: string;
}

export const AUDIO_DIALOGUE_MAX_ROLES = 16;
export const AUDIO_DIALOGUE_MAX_LINES = 80;
export const AUDIO_DIALOGUE_MAX_MONITOR_TEXT = 160_000;
export const AUDIO_DIALOGUE_MAX_PAUSE_MS = 10_000;
/** The latest start of a line, and the longest one. */
export const AUDIO_DIALOGUE_LONGEST_MS = 600_000;
/** Of one line. */
export const AUDIO_DIALOGUE_MAX_CUES = 32;
export const AUDIO_DIALOGUE_DEFAULT_TRACK = 'track-a';

export const DIALOGUE_ID = /^[a-zA-Z0-9_-]{1,80}$/;
const COLOR = /^#[0-9a-f]{6}$/i;
export const DIALOGUE_AVATAR_ID = /^asset:[a-zA-Z0-9_-]{1,180}$/;
const SOUND = /^asset:[\w.:-]{1,240}$/;
const REFERENCE = /^(?:connected|library:.{1,248})$/;
const MAX_CUE = 300;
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
  id: matches(DIALOGUE_ID),
  name: textUpTo(32),
  voiceId: textUpTo(256),
  color: optional(matches(COLOR)),
  avatarAssetId: optional(matches(DIALOGUE_AVATAR_ID)),
};
const TRACK = {
  id: matches(DIALOGUE_ID),
  label: textUpTo(32),
  height: within(36, 420),
  manualHeight: optional(isBoolean),
};
const LINE = {
  id: matches(DIALOGUE_ID),
  text: textUpTo(AUDIO_DIALOGUE_MAX_MONITOR_TEXT),
  direction: textUpTo(300),
  pauseMs: within(0, AUDIO_DIALOGUE_MAX_PAUSE_MS),
  startMs: optional(within(0, AUDIO_DIALOGUE_LONGEST_MS)),
  provisionalMs: optional(within(100, AUDIO_DIALOGUE_LONGEST_MS)),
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
  fadeInMs: optional(within(0, AUDIO_DIALOGUE_LONGEST_MS)),
  fadeOutMs: optional(within(0, AUDIO_DIALOGUE_LONGEST_MS)),
  trim: optional((trim) => {
    const { startMs, endMs } = objectOf(trim);
    return isCount(startMs) && isCount(endMs) && endMs > startMs;
  }),
};

export function validAudioDialogueDraft(value: unknown): value is AudioDialogueDraft {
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
    hasTracks ? listOf(tracks).map((track) => objectOf(track).id) : [AUDIO_DIALOGUE_DEFAULT_TRACK],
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
      Object.keys(map).length <= AUDIO_DIALOGUE_MAX_CUES &&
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

/** Whether the line has a place in the finished sound. */
export const isHeardLine = ({ text, audioAssetId }: { text?: unknown; audioAssetId?: unknown }): boolean =>
  audioAssetId !== undefined || isNonBlank(text);

export function dialogueSentenceRanges(text: string): DialogueSentence[] {
  return [...text.matchAll(SENTENCE)].flatMap((match) => {
    const sentence = match[0].trim();
    if (sentence === '') return [];
    const start = match.index + match[0].indexOf(sentence);
    return [{ text: sentence, start, end: start + sentence.length }];
  });
}
