// What may be changed about a recorded or generated voice.
import { hasOnly, isFiniteNumber, type JsonObject } from '../json-values.ts';

export interface VoiceAdjustment {
  speed: number;
  /** In semitones. */
  pitch: number;
  /** Above 0 lifts the treble and lowers the bass. */
  brightness: number;
  /**
   * From 0 to 100, so unlike the brightness it has no negative side.
   */
  roughness: number;
}

interface Range {
  readonly minimum: number;
  readonly maximum: number;
  /** For sliders; values between the steps are fine. */
  readonly step: number;
}

const range = (minimum: number, maximum: number, step: number): Range =>
  Object.freeze({ minimum, maximum, step });

export const voiceAdjustmentRanges: Readonly<Record<keyof VoiceAdjustment, Range>> = Object.freeze({
  speed: range(0.5, 2, 0.05),
  pitch: range(-24, 24, 1),
  brightness: range(-100, 100, 1),
  roughness: range(0, 100, 1),
});

const NEUTRAL: VoiceAdjustment = { speed: 1, pitch: 0, brightness: 0, roughness: 0 };
/**
 * Serves as the list of allowed keys and as the order of checking, so a new setting needs a
 * neutral value above and a range.
 */
const FIELDS = Object.keys(NEUTRAL) as (keyof VoiceAdjustment)[];
/**
 * Stands alone when the keys are wrong; a bad value adds its field, as in
 * AUDIO_VOICE_ADJUSTMENT_INVALID:speed.
 */
const INVALID = 'AUDIO_VOICE_ADJUSTMENT_INVALID';

export function audioVoiceAdjustment(given: unknown = {}): VoiceAdjustment & JsonObject {
  if (!hasOnly(given, FIELDS)) throw new Error(INVALID);
  const adjustment: VoiceAdjustment = { ...NEUTRAL };
  for (const field of FIELDS) {
    // Only undefined takes the neutral value; anything else has to pass the check.
    const value = given[field] === undefined ? NEUTRAL[field] : given[field];
    const { minimum, maximum } = voiceAdjustmentRanges[field];
    // Out of range is refused, not clamped: a speed of 2 passes, 2.01 throws.
    if (!isFiniteNumber(value) || value < minimum || value > maximum) throw new Error(`${INVALID}:${field}`);
    adjustment[field] = value;
  }
  return { ...adjustment };
}

/**
 * Throws on invalid input as well. A speed of 1 gives false, 1.05 gives true.
 */
export function hasAudioVoiceAdjustment(given?: unknown): boolean {
  const adjustment = audioVoiceAdjustment(given);
  return FIELDS.some((field) => adjustment[field] !== NEUTRAL[field]);
}
