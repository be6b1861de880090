// The script of a dialogue of several voices: who speaks which line, how, with which voice, and where on the tracks.
import { isNonBlank } from '../json-values.ts';
import { audioControlValuesWellFormed } from '../models/declared-controls.ts';
import type { ControlValues } from '../models/model-controls.ts';
import {
  between,
  byName,
  closed,
  count,
  flag,
  holds,
  list,
  loose,
  number,
  type Of,
  oneOf,
  optional,
  type RecordOf,
  record,
  type Schema,
  textLike,
  textUpTo,
  where,
  wholeBetween,
} from '../schema.ts';
import { audioVoiceAdjustment, type VoiceAdjustment } from './voice-adjustment.ts';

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
export const DIALOGUE_AVATAR_ID = /^asset:[a-zA-Z0-9_-]{1,180}$/;

const ID = textLike(DIALOGUE_ID);
const COLOR = textLike(/^#[0-9a-fA-F]{6}$/);
const MILLISECONDS = optional(wholeBetween(0, AUDIO_DIALOGUE_LONGEST_MS));

const TIME_SPAN = where(record({ startMs: count, endMs: count }), ({ startMs, endMs }) => endMs > startMs);
const TEXT_SPAN = where(record({ start: count, end: count }), ({ start, end }) => end > start);
/** By the index of a sentence. */
const ofSentences = <T>(schema: Schema<T>) =>
  optional(
    where(byName(schema), (values) => Object.keys(values).length <= AUDIO_DIALOGUE_MAX_CUES, {
      maxProperties: AUDIO_DIALOGUE_MAX_CUES,
    }),
  );

function isVoiceAdjustment(value: unknown): boolean {
  try {
    audioVoiceAdjustment(value);
    return true;
  } catch {
    return false;
  }
}

const ROLE = {
  id: ID,
  name: textUpTo(32),
  /** Of a voice choice; empty when none was made. */
  voiceId: textUpTo(256),
  color: optional(COLOR),
  avatarAssetId: optional(textLike(DIALOGUE_AVATAR_ID)),
};

const TRACK = {
  id: ID,
  label: textUpTo(32),
  /** Of its row, in pixels. */
  height: wholeBetween(36, 420),
  /** The user chose the height. */
  manualHeight: optional(flag),
};

const DELIVERY = closed({
  speed: optional(number),
  pitch: optional(number),
  duration: optional(number),
  emotion: optional(textUpTo(80)),
  audioControls: optional(
    where(loose<ControlValues>(), audioControlValuesWellFormed, {
      type: 'object',
      additionalProperties: { type: ['boolean', 'number', 'string'] },
    }),
  ),
  voiceAdjustment: optional(
    where(loose<Partial<VoiceAdjustment>>(), isVoiceAdjustment, {
      type: 'object',
      description: 'Use the shared audio node voice adjustment controls. Omit unless needed.',
    }),
  ),
});

const LINE = {
  id: ID,
  /** Empty for a line that nobody in particular speaks. */
  roleId: textLike(/^[a-zA-Z0-9_-]{0,80}$/),
  text: textUpTo(AUDIO_DIALOGUE_MAX_MONITOR_TEXT),
  /** The tone of the whole line. */
  direction: textUpTo(300),
  /** Silence after it, on its track. */
  pauseMs: wholeBetween(0, AUDIO_DIALOGUE_MAX_PAUSE_MS),
  trackId: optional(ID),
  startMs: MILLISECONDS,
  /** What it is taken to last before it was spoken. */
  provisionalMs: optional(wholeBetween(100, AUDIO_DIALOGUE_LONGEST_MS)),
  /** The part of its sound that is heard. */
  trim: optional(TIME_SPAN),
  gainDb: optional(between(-24, 12)),
  fadeInMs: MILLISECONDS,
  fadeOutMs: MILLISECONDS,
  color: optional(COLOR),
  /** Voices of its own, in place of that of its role. */
  referenceVoiceIds: optional(
    where(
      list(textLike(/^(?:connected|library:.{1,248})$/), 1, 8),
      (ids) => new Set(ids).size === ids.length,
      { uniqueItems: true },
    ),
  ),
  /** A sound of the project that is heard in place of a spoken one. */
  audioAssetId: optional(textLike(/^asset:[A-Za-z0-9_.:-]{1,240}$/)),
  /** The text is what that sound says. */
  audioAssetHasScript: optional(oneOf(true)),
  scriptContinuation: optional(oneOf(true)),
  /** Where it stands in the prose. */
  monitorOffset: optional(count),
  delivery: optional(DELIVERY),
  /** Tones of single sentences. */
  cues: ofSentences(textUpTo(300)),
  /** The words that a tone points at, from the start of its sentence. */
  cueRanges: ofSentences(TEXT_SPAN),
};

/** With records that may hold more, as stored ones do, or with closed ones. */
export const dialogueScript = (of: typeof record) =>
  of({
    /** Empty while no speech model is chosen. */
    modelId: textUpTo(240),
    roles: list(of(ROLE), 1, AUDIO_DIALOGUE_MAX_ROLES),
    /** In the order of the script. */
    lines: list(of(LINE), 0, AUDIO_DIALOGUE_MAX_LINES),
    /** Without it there is one track, `track-a`. */
    tracks: optional(list(of(TRACK), 1, AUDIO_DIALOGUE_MAX_LINES)),
    /** The colours that lines get by themselves, in their order. */
    palette: optional(list(COLOR, 1, 32)),
    /** The prose around the lines. */
    monitorText: optional(textUpTo(AUDIO_DIALOGUE_MAX_MONITOR_TEXT)),
  });
const SCRIPT = dialogueScript(record);

export type AudioDialogueDraft = Of<typeof SCRIPT>;
export type AudioDialogueRole = RecordOf<typeof ROLE>;
export type AudioDialogueTrack = RecordOf<typeof TRACK>;
export type AudioDialogueLine = RecordOf<typeof LINE>;
export type DialogueDelivery = Of<typeof DELIVERY>;
export type TimeSpan = Of<typeof TIME_SPAN>;
export type TextSpan = Of<typeof TEXT_SPAN>;

export interface DialogueSentence extends TextSpan {
  readonly text: string;
}

const SENTENCE = /(?:[^。！？!?；;\n.]|\.(?!\s|$))+(?:[。！？!?；;]+|\.(?=\s|$))?|[。！？!?；;]+/g;

export function validAudioDialogueDraft(value: unknown): value is AudioDialogueDraft {
  if (!holds(SCRIPT, value)) return false;
  const { monitorText = '', roles, tracks, lines } = value;
  if (![roles, tracks ?? [], lines].every(hasOwnIds)) return false;
  const roleIds = new Set(['', ...roles.map(({ id }) => id)]);
  const trackIds = new Set(tracks?.map(({ id }) => id) ?? [AUDIO_DIALOGUE_DEFAULT_TRACK]);
  return lines.every(
    (line) =>
      roleIds.has(line.roleId) &&
      (line.trackId === undefined || trackIds.has(line.trackId)) &&
      (line.monitorOffset ?? 0) <= monitorText.length &&
      (line.audioAssetHasScript === undefined || line.audioAssetId !== undefined) &&
      hasValidCues(line),
  );
}

const hasOwnIds = (list: readonly { readonly id: string }[]): boolean =>
  new Set(list.map(({ id }) => id)).size === list.length;

/** Cues hang on the sentences of their line. */
function hasValidCues({ text, cues = {}, cueRanges = {} }: AudioDialogueLine): boolean {
  const keys = [...Object.keys(cues), ...Object.keys(cueRanges)];
  if (keys.length === 0) return true;
  const sentences = dialogueSentenceRanges(text);
  const lengthOf = (key: string): number => {
    const sentence = /^\d+$/.test(key) ? sentences[Number(key)] : undefined;
    return sentence ? sentence.end - sentence.start : -1;
  };
  return (
    keys.every((key) => lengthOf(key) >= 0) &&
    Object.entries(cueRanges).every(([key, { end }]) => end <= lengthOf(key))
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
