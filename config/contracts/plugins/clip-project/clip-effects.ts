// The effects of a clip that exported films show.
import { isObject, type JsonObject, listOf, objectOf, pick } from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';
import { within } from '../../values/number-grid.ts';

interface ClipEffect extends JsonObject {
  type: string;
  enabled: boolean;
  /** What is read where `params` don't say more. */
  amount?: number;
  params: JsonObject;
}

/** What a grading is made of, each with the name that exports read it by. */
export const COLOUR_EFFECTS: Readonly<Record<string, string>> = Object.freeze({
  brightness: 'value',
  contrast: 'value',
  saturation: 'value',
  temperature: 'value',
  tint: 'value',
  hue: 'rotation',
});

/** A clip comes out of nothing at its beginning, or goes into it at its end. */
export const FADES = ['fade-in', 'fade-out'] as const;
export type Fade = (typeof FADES)[number];

export const EFFECT_KINDS: readonly string[] = [
  ...FADES,
  ...Object.keys(COLOUR_EFFECTS),
  'blur',
  'motion-blur',
  'radial-blur',
  'sharpen',
  'vignette',
  'grain',
  'tonal',
  'chromaKey',
  'glow',
  'chromatic-aberration',
  'shadow',
];

/** Those that are switched on, in their order. */
export const activeEffects = (effects: unknown): JsonObject[] =>
  listOf(effects)
    .filter(isObject)
    .filter(({ enabled }) => enabled !== false);

/** Reads a parameter of an effect, or its general amount. */
export type EffectReader = (name: string, otherwise: number) => number;

export function effectReader({ params, amount }: JsonObject): EffectReader {
  const given = objectOf(params);
  return (name, otherwise) => finite(Object.hasOwn(given, name) ? given[name] : amount, otherwise);
}

/** How long a clip of this length fades, in seconds. */
export function fadeOf(effects: unknown, fade: Fade, length: number): number {
  const effect = activeEffects(effects).find(({ type }) => type === fade);
  return effect ? within(effectReader(effect)('seconds', 1), 0, length) : 0;
}

/** Of a temperature or a tint, from -1 to 1. */
export const warmthIn = (read: EffectReader): number => within(read('value', 0), -100, 100) / 100;

/** Of music that makes room: it is quieter while the others are heard. */
const QUIETED = 'quieted';

/** How much room it makes: above the threshold only a part of what the others are louder is left to it. */
export const MAKING_ROOM = Object.freeze({ threshold: 0.025, ratio: 4, attackMs: 80, releaseMs: 800 });

export const isQuieted = (effects: unknown): boolean =>
  activeEffects(effects).some(({ type }) => type === QUIETED);

export const withQuieting = (effects: unknown, enabled: boolean): JsonObject[] =>
  withEffect(effects, { type: QUIETED, enabled, params: {} });

/** One of each kind, where it stood. */
export function withEffect(effects: unknown, effect: ClipEffect): JsonObject[] {
  const before = listOf(effects).filter(isObject);
  const place = before.findIndex(({ type }) => type === effect.type);
  return place < 0 ? [...before, effect] : before.with(place, { ...pick(before[place]!, ['id']), ...effect });
}

export const withFade = (effects: unknown, type: Fade, seconds: number): JsonObject[] =>
  withEffect(effects, { type, enabled: seconds > 0, params: { seconds } });

/** Of a part that no longer has this end of its clip. */
export function withoutFade<Clip extends object>(clip: Clip, fade: Fade): Clip {
  const { effects } = clip as { readonly effects?: unknown };
  const hasFade = activeEffects(effects).some(({ type }) => type === fade);
  return hasFade ? { ...clip, effects: withFade(effects, fade, 0) } : clip;
}

export const withColours = (effects: unknown, grading: JsonObject): JsonObject[] =>
  Object.entries(grading).reduce<JsonObject[]>((list, [type, value]) => {
    const params = { [COLOUR_EFFECTS[type]!]: value };
    return withEffect(list, { type, enabled: true, params });
  }, listOf(effects).filter(isObject));
