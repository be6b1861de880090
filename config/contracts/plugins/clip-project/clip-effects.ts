// The effects of a clip that exported films show.
import { isObject, type JsonObject, listOf, pick } from '../../json-values.ts';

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

export const EFFECT_KINDS: readonly string[] = [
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

/** Of music that makes room: it is quieter while the others are heard. */
const QUIETED = 'quieted';

/** How much room it makes: above the threshold only a part of what the others are louder is left to it. */
export const MAKING_ROOM = Object.freeze({ threshold: 0.025, ratio: 4, attackMs: 80, releaseMs: 800 });

export const isQuieted = (effects: unknown): boolean =>
  listOf(effects).some((each) => isObject(each) && each.type === QUIETED && each.enabled !== false);

export const withQuieting = (effects: unknown, enabled: boolean): JsonObject[] =>
  withEffect(effects, { type: QUIETED, enabled, params: {} });

/** One of each kind, where it stood. */
export function withEffect(effects: unknown, effect: ClipEffect): JsonObject[] {
  const before = listOf(effects).filter(isObject);
  const place = before.findIndex(({ type }) => type === effect.type);
  return place < 0 ? [...before, effect] : before.with(place, { ...pick(before[place]!, ['id']), ...effect });
}

export const withColours = (effects: unknown, grading: JsonObject): JsonObject[] =>
  Object.entries(grading).reduce<JsonObject[]>((list, [type, value]) => {
    const params = { [COLOUR_EFFECTS[type]!]: value };
    return withEffect(list, { type, enabled: true, params });
  }, listOf(effects).filter(isObject));
