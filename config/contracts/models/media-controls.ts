// The generation settings that an image, video or 3D model accepts. What a declaration leaves out it does not restrict,
// except for controls: their values are accepted only where the control is declared.
import {
  equalJson,
  hasControlCharacter,
  hasOnly,
  isNonBlank,
  isObject,
  isTextUpTo,
  type JsonObject,
  withoutAbsent,
} from '../json-values.ts';
import { audioControlInputIssue, validateAudioCapabilities } from './audio-controls.ts';
import {
  type AudioControlDefinition,
  type AudioControlRange,
  audioControlValueValid,
} from './declared-controls.ts';

export type MediaControlKind = 'image' | 'video' | '3d';

export interface MediaControlCapabilities {
  /** The declaration is provisional: the running model reports its own. */
  readonly discovery?: 'metadata';
  /** "16:9"; the first is the default. */
  readonly ratios?: readonly string[];
  /**
   * A request may leave its resolution out; unlike a ratio, none is filled in for it.
   */
  readonly resolutions?: readonly string[];
  readonly referenceModes?: readonly ('omni' | 'first-last')[];
  /**
   * May be declared for video models only, as may the reference modes.
   */
  readonly enableAudio?: boolean;
  /** In seconds. */
  readonly duration?: false | AudioControlRange;
  readonly controls?: readonly AudioControlDefinition[];
  readonly dimensions?: MediaDimensions;
  readonly seed?: MediaSeedRange;
  /** With it, a prompt is required. */
  readonly promptMaxLength?: number;
  readonly conditionedDenoising?: ConditionedDenoising;
}

export interface MediaDimensions {
  readonly minimum: number;
  readonly maximum: number;
  /**
   * The minimum, the maximum and the default longest edge must be multiples of it.
   */
  readonly multipleOf: number;
  readonly defaultLongestEdge: number;
  readonly minimumPixels?: number;
  readonly maximumPixels?: number;
}

/** 0 stands for a random seed where the range starts at 0. */
export interface MediaSeedRange {
  readonly minimum: number;
  readonly maximum: number;
  readonly step: number;
  readonly unit?: string;
  readonly integer: true;
  readonly presentation?: 'primary' | 'advanced';
  readonly default: number;
}

/** The steps that are left of an edit: the controls named here, multiplied, reach at least the minimum. */
export interface ConditionedDenoising {
  readonly steps: string;
  readonly strength: string;
  readonly minimum: number;
}

const LISTS = ['ratios', 'resolutions', 'referenceModes'] as const;
const FIELDS = [
  'discovery',
  ...LISTS,
  'enableAudio',
  'duration',
  'controls',
  'dimensions',
  'seed',
  'promptMaxLength',
  'conditionedDenoising',
];
/**
 * Only the form is tested here: "0:1" matches, and is refused later because both parts must be
 * above 0.
 */
const RATIO = /^\d{1,3}:\d{1,3}$/;

/**
 * The declaration in its normal form, sharing nothing with what was given. With ceilings it may narrow what its executor
 * offers and never widen it; what it leaves out is the executor's.
 */
export function validateMediaCapabilities(
  value: unknown,
  kind: MediaControlKind,
  ceilings?: unknown,
): MediaControlCapabilities | undefined {
  // The constraining path calls back into this function without ceilings, for the ceilings and
  // again for the merged result, so both pass the same checks and the recursion stops there.
  if (ceilings !== undefined) return constrainMediaCapabilities(value, kind, ceilings);
  if (value === undefined) return undefined;
  ensure(['image', 'video', '3d'].includes(kind) && hasOnly(value, FIELDS));
  const { discovery, enableAudio, promptMaxLength } = value;
  ensure(discovery === undefined || discovery === 'metadata');
  const lists = Object.fromEntries(LISTS.map((name) => [name, textList(name, value[name], kind)]));
  ensure(enableAudio === undefined || (kind === 'video' && typeof enableAudio === 'boolean'));
  // These two fields follow the audio rules, so faults in them carry the audio error code instead
  // of the one from ensure.
  const { duration, controls } = validateAudioCapabilities(
    withoutAbsent({ duration: value.duration, controls: value.controls }),
  )!;
  const dimensions = value.dimensions === undefined ? undefined : checkedDimensions(value.dimensions);
  // Ratios can be tested only once the dimensions are known to be sound, as the size computation
  // divides by multipleOf. Without dimensions, a ratio has no size to hold it to.
  for (const ratio of dimensions ? (lists.ratios ?? []) : []) ensure(fits(ratio, dimensions!));
  const seed = value.seed === undefined ? undefined : checkedSeed(value.seed);
  ensure(promptMaxLength === undefined || isWholeFrom(1, promptMaxLength, 65536));
  // Needs the controls in their normal form, because the names it is given must point at declared
  // number controls.
  const conditionedDenoising = checkedDenoising(value.conditionedDenoising, controls ?? []);
  return withoutAbsent<MediaControlCapabilities>({
    discovery,
    ...lists,
    enableAudio,
    duration,
    controls,
    dimensions,
    seed,
    promptMaxLength,
    conditionedDenoising,
  });
}

/** The size of a ratio at the model's usual long edge. */
export function mediaDimensionsForRatio(
  { dimensions, ratios }: MediaControlCapabilities,
  ratio?: string,
): { width: number; height: number } | undefined {
  const parts = partsOf(ratio ?? ratios?.[0] ?? '1:1');
  if (!dimensions || !parts) return undefined;
  // The longer side becomes the default longest edge, the other is rounded to the nearest grid
  // step and then raised to the minimum if it falls below. With an edge of 1024, a step of 64 and
  // a minimum of 256, 16:9 gives 1024 by 576, while 5:1 gives 1024 by 256 instead of 192.
  const [width, height] = parts.map((part) =>
    Math.max(dimensions.minimum, sideOf(part, Math.max(...parts), dimensions)),
  );
  return { width: width!, height: height! };
}

/** What keeps this request from running, as the sentence that people read. */
export function mediaControlInputIssue(
  request: JsonObject,
  capabilities: MediaControlCapabilities = {},
  { operation }: { readonly operation?: string } = {},
): string | undefined {
  // Absent controls are fine, but null is not; the later steps rely on an object or undefined.
  if (request.controls !== undefined && !isObject(request.controls)) return '当前模型参数无效。';
  const controls = controlValuesOf(request, capabilities);
  // The order of the checks decides which message is heard when several things are wrong: controls
  // come first, size and denoising last.
  const controlIssue = audioControlInputIssue(
    { controls },
    withoutAbsent({ controls: capabilities.controls }),
  );
  if (controlIssue) return controlIssue;

  const { ratios, resolutions, duration, promptMaxLength, seed } = capabilities;
  // The aspectRatio field wins over ratio, and the first declared ratio stands in when both are
  // absent or null.
  const ratio = request.aspectRatio ?? request.ratio ?? ratios?.[0];
  if (ratios && !ratios.some((offered) => offered === ratio)) return '当前模型不支持已选比例。';
  const { resolution, prompt } = request;
  // Null counts as not chosen, the same as undefined.
  if (resolutions && (resolution ?? undefined) !== undefined) {
    if (!resolutions.some((offered) => offered === resolution)) return '当前模型不支持已选清晰度。';
  }
  const length = request.durationSeconds ?? request.duration ?? undefined;
  // A duration of false or an absent one skips this check, so a length in the request is then not
  // refused here.
  if (duration && length !== undefined && !isWithin(duration, length)) {
    return '时长不在当前模型支持的范围内。';
  }
  if (promptMaxLength !== undefined && !(isNonBlank(prompt) && prompt.length <= promptMaxLength)) {
    return '当前模型文本长度或内容无效。';
  }
  if (seed && !audioControlValueValid(seedControl(seed), request.seed ?? seed.default)) {
    return '当前模型随机种子无效。';
  }
  // The denoising minimum applies to edits and to requests that bring conditioning; other runs are
  // not held to it.
  const isConditioned =
    operation === 'edit' || (Array.isArray(request.conditioning) && request.conditioning.length > 0);
  return (
    sizeIssue(request, capabilities, ratio) ??
    (isConditioned ? denoisingIssue(controls, capabilities) : undefined)
  );
}

/**
 * The seed that a run uses. A 0 draws one, once for each new request; whatever follows uses what was drawn. The source
 * answers a number from 0 up to, but not including, 1.
 */
export function resolveGenerationSeed(
  requested: unknown,
  range: { readonly minimum?: number; readonly maximum?: number; readonly step?: number } = {},
  random?: () => number,
): number {
  const { minimum = 0, maximum = 2 ** 32 - 1, step = 1 } = range;
  const isRange = isWholeFrom(0, minimum) && isWholeFrom(minimum, maximum) && isWholeFrom(1, step);
  // A requested 0 must itself lie in the range, so with a minimum of 1 it throws instead of
  // drawing a seed. Steps are counted from the minimum.
  if (!isRange || !isWholeFrom(minimum, requested, maximum) || (requested - minimum) % step !== 0) {
    throw new Error('GENERATION_SEED_INVALID');
  }
  if (requested !== 0) return requested;
  // The first grid value above 0. Zero is left out of the draw because it would again mean "pick
  // one". With minimum 0 and step 2, this is 2.
  const first = minimum + Math.max(0, Math.ceil((1 - minimum) / step)) * step;
  // With first 2, maximum 10 and step 2 there are 5 values; with maximum 0 and step 1 the count is
  // 0, and the next line throws.
  const count = Math.floor((maximum - first) / step) + 1;
  if (count < 1 || !random) throw new Error('GENERATION_SEED_RANDOM_SOURCE_REQUIRED');
  const drawn = random();
  // Written as a negation so that NaN is refused too.
  if (!(drawn >= 0 && drawn < 1)) throw new Error('GENERATION_SEED_RANDOM_SOURCE_INVALID');
  // The index is capped at the last grid value, so the result cannot pass the maximum. A draw of
  // 0.9 from the 5 values above gives floor(4.5) = 4, hence 10.
  return first + Math.min(count - 1, Math.floor(drawn * count)) * step;
}

/**
 * Gathers the control values of a request from its controls object and from fields placed directly
 * on the request. Direct fields count only for declared keys, and only where the controls object
 * has no value for that key; other direct fields are ignored.
 */
function controlValuesOf(request: JsonObject, { controls = [] }: MediaControlCapabilities): JsonObject {
  const given = request.controls as JsonObject | undefined;
  const beside = controls.filter(
    ({ key }) =>
      !(given && Object.hasOwn(given, key) && given[key] !== undefined) && Object.hasOwn(request, key),
  );
  return { ...given, ...withoutAbsent(Object.fromEntries(beside.map(({ key }) => [key, request[key]]))) };
}

function sizeIssue(
  request: JsonObject,
  capabilities: MediaControlCapabilities,
  ratio: unknown,
): string | undefined {
  const { dimensions } = capabilities;
  if (!dimensions) return undefined;
  // The usual size fills in whichever side is missing, without scaling it to the side that was
  // given: a width of 2048 at 16:9 keeps the usual height.
  const usual = mediaDimensionsForRatio(capabilities, String(ratio ?? '1:1'));
  const width = request.width ?? usual?.width;
  const height = request.height ?? usual?.height;
  // A ratio that cannot be read into two positive parts is refused here even when both sides are
  // given.
  if (!usual || !isOnPixelGrid(width, dimensions) || !isOnPixelGrid(height, dimensions)) {
    return '当前模型尺寸不在已声明范围或像素网格内。';
  }
  const { minimumPixels = 0, maximumPixels = Infinity } = dimensions;
  const pixels = width * height;
  return pixels < minimumPixels || pixels > maximumPixels
    ? '当前模型尺寸的总像素数超出已声明范围。'
    : undefined;
}

function denoisingIssue(
  values: JsonObject,
  { controls, conditionedDenoising }: MediaControlCapabilities,
): string | undefined {
  if (!conditionedDenoising) return undefined;
  // The value from the request, or else the declared default, so a request that names neither
  // control is still judged.
  const chosen = (key: string) =>
    Object.hasOwn(values, key) ? values[key] : controls?.find((control) => control.key === key)?.default;
  const steps = chosen(conditionedDenoising.steps);
  const strength = chosen(conditionedDenoising.strength);
  if (steps === undefined || strength === undefined) return undefined;
  // Steps are rounded down: 8 steps at strength 0.3 leave 2, at 0.4 they leave 3.
  return Math.floor(Number(steps) * Number(strength)) < conditionedDenoising.minimum
    ? '当前重绘参数没有足够的有效去噪步数。'
    : undefined;
}

/**
 * Dressing the range up as a number control lets seeds use the same value check as other controls.
 * The spread comes first so that the fixed key, label and type win.
 */
const seedControl = (seed: MediaSeedRange): AudioControlDefinition => ({
  ...seed,
  key: 'seed',
  label: 'seed',
  type: 'number',
});

const isWithin = ({ minimum, maximum }: AudioControlRange, value: unknown): boolean =>
  typeof value === 'number' && value >= minimum && value <= maximum;

/**
 * Strings, fractions, NaN and integers beyond the safe range all fail, so callers may pass
 * unchecked values.
 */
const isWholeFrom = (minimum: number, value: unknown, maximum = Infinity): value is number =>
  Number.isSafeInteger(value) && Number(value) >= minimum && Number(value) <= maximum;

/**
 * Multiples are counted from 0. The minimum is a multiple itself, so it lies on the grid.
 */
const isOnPixelGrid = (value: unknown, { minimum, maximum, multipleOf }: MediaDimensions): value is number =>
  isWholeFrom(minimum, value, maximum) && value % multipleOf === 0;

function partsOf(ratio: string): readonly number[] | undefined {
  const parts = ratio.split(':').map(Number);
  // An empty part becomes 0 through Number, so "16:" fails on the test for positive parts, and
  // "16" fails on the count.
  return parts.length === 2 && parts.every((part) => Number.isFinite(part) && part > 0) ? parts : undefined;
}

/**
 * For the larger part this gives exactly the default longest edge, which is already a multiple of
 * the step.
 */
const sideOf = (part: number, larger: number, { defaultLongestEdge, multipleOf }: MediaDimensions): number =>
  Math.round((defaultLongestEdge * part) / larger / multipleOf) * multipleOf;

// The checks of a declaration. They answer the normal form of what they are given, or throw.

function ensure(holds: boolean): asserts holds {
  if (!holds) throw new Error('MEDIA_CONTROL_CAPABILITIES_INVALID');
}

function textList(
  name: (typeof LISTS)[number],
  value: unknown,
  kind: MediaControlKind,
): string[] | undefined {
  if (value === undefined) return undefined;
  // An empty list is refused: a model that sets no limit leaves the field out instead.
  ensure(Array.isArray(value) && value.length >= 1 && value.length <= 32);
  ensure(new Set(value).size === value.length);
  for (const text of value) {
    ensure(isNonBlank(text) && isTextUpTo(text, 40) && !hasControlCharacter(text));
    if (name === 'ratios') ensure(RATIO.test(text) && partsOf(text) !== undefined);
    if (name === 'referenceModes') ensure(kind === 'video' && (text === 'omni' || text === 'first-last'));
  }
  return [...value];
}

function checkedDimensions(value: unknown): MediaDimensions {
  const sides = ['minimum', 'maximum', 'multipleOf', 'defaultLongestEdge'];
  ensure(hasOnly(value, [...sides, 'minimumPixels', 'maximumPixels']));
  const { minimum, maximum, multipleOf, defaultLongestEdge, minimumPixels, maximumPixels } = value;
  // The order matters: the minimum must be known as a whole number before it serves as the lower
  // bound of the maximum and of the default edge.
  ensure(isWholeFrom(1, multipleOf) && isWholeFrom(1, minimum) && isWholeFrom(minimum, maximum));
  ensure(isWholeFrom(minimum, defaultLongestEdge, maximum));
  ensure([minimum, maximum, defaultLongestEdge].every((side) => side % multipleOf === 0));
  ensure(minimumPixels === undefined || isWholeFrom(1, minimumPixels));
  // The upper pixel limit may equal the lower one but not fall below it; without a lower limit it
  // must be at least 1.
  ensure(maximumPixels === undefined || isWholeFrom(Number(minimumPixels ?? 1), maximumPixels));
  const bounds = withoutAbsent({ minimumPixels, maximumPixels });
  return { minimum, maximum, multipleOf, defaultLongestEdge, ...bounds };
}

function fits(ratio: string, dimensions: MediaDimensions): boolean {
  const parts = partsOf(ratio)!;
  // Tests the short side before any raising to the minimum, so a ratio whose proportions could not
  // be kept is refused in the declaration. With edge 1024, step 64 and minimum 256, 4:1 passes and
  // 5:1 does not.
  return sideOf(Math.min(...parts), Math.max(...parts), dimensions) >= dimensions.minimum;
}

function checkedSeed(value: unknown): MediaSeedRange {
  // Spreading null adds no fields, so a null seed reaches the validator as an incomplete control
  // and is refused there.
  const asControl = { ...(value as JsonObject), key: 'seed', label: 'seed', type: 'number' };
  const [control] = validateAudioCapabilities({ controls: [asControl] })!.controls!;
  // Takes off the names that were added for the check, leaving only the seed's own fields.
  const { key, label, type, ...seed } = control as AudioControlDefinition & MediaSeedRange;
  ensure(seed.integer && seed.default !== undefined && isWholeFrom(1, seed.step));
  return seed;
}

function checkedDenoising(
  value: unknown,
  controls: readonly AudioControlDefinition[],
): ConditionedDenoising | undefined {
  if (value === undefined) return undefined;
  ensure(hasOnly(value, ['steps', 'strength', 'minimum']));
  const { steps, strength, minimum } = value;
  // Finding the name among the number controls ensures that the later multiplication has numeric
  // settings to work with.
  const isNumber = (name: unknown): name is string =>
    controls.some(({ key, type }) => key === name && type === 'number');
  ensure(isWholeFrom(1, minimum) && isNumber(steps) && isNumber(strength));
  return { steps, strength, minimum };
}

function constrainMediaCapabilities(
  value: unknown,
  kind: MediaControlKind,
  ceilings: unknown,
): MediaControlCapabilities {
  const bounds = validateMediaCapabilities(ceilings, kind)!;
  // No declaration means the executor's offer as it stands; null is not the same and fails the
  // next check.
  const given = value === undefined ? bounds : value;
  ensureFits(isObject(given) && bounds.controls !== undefined);
  const { controls = bounds.controls } = given as JsonObject;
  // A model may narrow a control but not drop one, so the counts must match.
  ensureFits(Array.isArray(controls) && controls.length === bounds.controls.length);
  const completed = controls.map((control: unknown) => completedControl(control, bounds.controls!));
  // The model's fields lie over the executor's, and the completed controls over both. A field such
  // as dimensions is replaced as a whole, not merged.
  const result = validateMediaCapabilities(
    { ...bounds, ...withoutAbsent(given as JsonObject), controls: completed },
    kind,
  )!;
  // A field that the executor does not declare would widen its offer. This check also has to come
  // before the next ones, which read the ratios of the bounds without testing for them.
  ensureFits(Object.keys(result).every((field) => field === 'discovery' || Object.hasOwn(bounds, field)));
  ensureFits(result.controls!.every((control) => narrows(control, boundOf(control.key, bounds.controls!)!)));
  ensureFits((result.ratios ?? []).every((ratio) => bounds.ratios!.includes(ratio)));
  ensureFits(narrowsDimensions(result.dimensions, bounds.dimensions));
  ensureFits(narrowsGrid(result.seed, bounds.seed, 'step'));
  // An absent length counts as 0 here, which cannot hide a missing ceiling because the field check
  // above has already refused that case.
  ensureFits((result.promptMaxLength ?? 0) <= (bounds.promptMaxLength ?? 0));
  // The denoising rule cannot be narrowed; it has to equal the executor's.
  ensureFits(equalJson(result.conditionedDenoising, bounds.conditionedDenoising));
  return result;
}

function ensureFits(holds: boolean): asserts holds {
  if (!holds) throw new Error('MEDIA_CONTROL_EXECUTOR_CONTRACT_MISMATCH');
}

const boundOf = (key: unknown, bounds: readonly AudioControlDefinition[]) =>
  bounds.find((bound) => bound.key === key);

function completedControl(control: unknown, bounds: readonly AudioControlDefinition[]): JsonObject {
  ensureFits(isObject(control));
  const bound = boundOf(control.key, bounds);
  // The key must be one that the executor knows, with the same type, and a model may not add a
  // condition of its own.
  ensureFits(bound !== undefined && control.type === bound.type && control.when === undefined);
  const isWhole = bound.type === 'number' && bound.integer === true;
  const initial = control.default === undefined ? bound.default : control.default;
  // Whole numbers stay whole: the flag is written over whatever the model said, while the bound's
  // default is taken only where the model gave none.
  return withoutAbsent({ ...control, ...(isWhole && { integer: true }), default: initial });
}

function narrows(control: AudioControlDefinition, bound: AudioControlDefinition): boolean {
  if (control.default === undefined) return false;
  if (control.type === 'number' && bound.type === 'number') {
    return control.minimum >= bound.minimum && control.maximum <= bound.maximum;
  }
  if (control.type === 'select' && bound.type === 'select') {
    // Options are matched by value, so a model may use fewer of them and label them differently.
    return control.options.every(({ value }) => bound.options.some((option) => option.value === value));
  }
  return control.type !== 'text' || bound.type !== 'text' || control.maxLength <= bound.maxLength;
}

function narrowsDimensions(own: MediaDimensions | undefined, bound: MediaDimensions | undefined): boolean {
  if (!own || !bound) return true;
  // Leaving out a pixel limit that the executor sets counts as widening: an absent maximum is
  // Infinity, which is above the bound.
  return (
    narrowsGrid(own, bound, 'multipleOf') &&
    (own.minimumPixels ?? 0) >= (bound.minimumPixels ?? 0) &&
    (own.maximumPixels ?? Infinity) <= (bound.maximumPixels ?? Infinity)
  );
}

/** A smaller range on a grid that lies within the other's. */
function narrowsGrid<Step extends string>(
  own: ({ readonly minimum: number; readonly maximum: number } & Readonly<Record<Step, number>>) | undefined,
  bound: typeof own,
  step: Step,
): boolean {
  if (!own || !bound) return true;
  // The own step must be a multiple of the bound's: 128 against 64 passes, while 32 against 64
  // leaves a remainder of 32 and fails.
  return own.minimum >= bound.minimum && own.maximum <= bound.maximum && own[step] % bound[step] === 0;
}
