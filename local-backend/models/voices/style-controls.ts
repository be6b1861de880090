// How a sentence is to sound, in the words that CosyVoice understands.
import {
  hasOnly,
  isTextUpTo,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  type AudioControlCapabilities,
  audioControlInputIssue,
} from '../../../config/contracts/models/audio-controls.ts';
import { isPlainText } from '../../../config/contracts/models/declared-controls.ts';
import type { CosyVoiceSettings } from './cosyvoice-settings.ts';

type Emotions = Pick<CosyVoiceSettings, 'emotionOptions'>;

const MAX_INSTRUCTION = 300;
/**
 * Each of these counts as no emotion asked for. The list holds unknown values so that an unchecked
 * emotion can be looked up in it directly.
 */
const NEUTRAL: readonly unknown[] = ['', 'neutral', 'natural'];

/** Refuses what no runtime could take. */
export function checkControlShape({ controls, emotion }: JsonObject, { emotionOptions }: Emotions): void {
  // Absent controls pass. Present ones may hold a styleInstruction and nothing else, so any
  // further key is refused, not ignored.
  if (controls !== undefined) {
    const { styleInstruction } = objectOf(controls);
    const isSound =
      hasOnly(controls, ['styleInstruction']) &&
      (styleInstruction === undefined || isInstruction(styleInstruction));
    if (!isSound) throw new Error('NATIVE_AUDIO_EXTRA_CONTROLS_UNSUPPORTED');
  }
  // Neutral words return before the configured list is consulted, so the settings need not list
  // them.
  if (emotion === undefined || NEUTRAL.includes(emotion)) return;
  if (!emotionOptions.some(({ value }) => value === emotion))
    throw new Error('COSYVOICE_EMOTION_UNSUPPORTED');
}

/** Empty when nothing is asked for. */
export function buildInstruction(
  input: JsonObject,
  capabilities: AudioControlCapabilities,
  settings: Emotions,
): string {
  // The shape is checked first, so an unknown emotion gets its own error before the capabilities
  // of the runtime are judged.
  checkControlShape(input, settings);
  if (audioControlInputIssue(input, capabilities)) {
    throw new Error('COSYVOICE_CONTROL_UNSUPPORTED_BY_RUNTIME');
  }
  const preset = settings.emotionOptions.find(({ value }) => value === input.emotion)?.instruction;
  const own = textOf(objectOf(input.controls).styleInstruction).trim();
  // The preset comes before the caller's own words. A preset "Speak softly." and an own " Slowly.
  // " give "Speak softly. Slowly."; without a preset and with blank own words the result is "".
  return [preset, own].filter(Boolean).join(' ');
}

/** The model would take its own marks for the end of the instruction. */
const isInstruction = (value: unknown): boolean =>
  isTextUpTo(value, MAX_INSTRUCTION) && isPlainText(value, MAX_INSTRUCTION) && !value.includes('<|');
