// What one invocation asks of a model by name ("width", "aspectRatio"), carried onto the controls that its product
// declares. Nothing is inferred: a name binds to a control that says so, or is refused.
import { failure } from '../failure.ts';
import { isFiniteNumber, isObject } from '../json-values.ts';
import { mediaAspectRatio } from '../values/aspect-ratio.ts';
import {
  type ControlValue,
  type ControlValues,
  controlValue,
  type ModelControl,
  takesValue,
} from './model-controls.ts';
import type { CapabilityProfile, ExecutionProfile, ParameterPresetGroup } from './model-product.ts';

export type ModelParameterIntent = Readonly<Record<string, ControlValue>>;

export interface ModelParameterBinding {
  /** The name that was sent. */
  readonly field: string;
  /**
   * For a ratio this is the width control's id and value is the ratio text, so what was really
   * written to the controls stands in targets alone.
   */
  readonly controlId: string;
  readonly value: ControlValue;
  /** What a ratio has set, width and height among it. */
  readonly targets?: readonly ParameterTarget[];
}

export interface ParameterTarget {
  readonly controlId: string;
  readonly value: ControlValue;
}

export type PresetOption = ParameterPresetGroup['options'][number];

/**
 * Edges may be missing or not yet numbers, so they pass through Number before any arithmetic.
 */
interface Size {
  readonly width?: unknown;
  readonly height?: unknown;
}

const MAX_KEYS = 32;
const MAX_KEY_LENGTH = 160;
/**
 * Counts the characters of the whole intent as JSON text, so names, quotes and commas use it up
 * too.
 */
const MAX_INTENT_LENGTH = 65_536;
/**
 * JSON.parse can create an own key named __proto__, so parsed text needs this check as well.
 */
const RESERVED = ['__proto__', 'constructor', 'prototype'];
const RATIO_KEYS = ['ratio', 'aspectRatio'];

/**
 * A value that comes from configuration can't be set by an invocation: binding such a control is
 * refused, and onlyOne passes over it.
 */
export const isSelectable = ({ valueSource }: ModelControl): boolean => valueSource !== 'configuration';

/** Of the whole product, then of its mode. */
export function controlsOfMode(profile: CapabilityProfile, modeId: string): readonly ModelControl[] {
  // An unknown mode isn't refused here. It yields the product's own controls alone, so a caller
  // that needs the mode to exist must check that first.
  const mode = profile.modes.find(({ id }) => id === modeId);
  return [...profile.controls, ...(mode?.controls ?? [])];
}

/**
 * Returns the very object it was given, only with a narrower type. An empty intent is valid and
 * binds nothing.
 */
export function validateModelParameterIntent<Intent>(intent: Intent): Intent & ModelParameterIntent {
  const entries = isObject(intent) ? Object.entries(intent) : [];
  // The order matters: JSON.stringify runs last, when each value is known to be a text, a boolean
  // or a number, so it can't meet a cycle or a nested structure.
  const isValid =
    isObject(intent) &&
    entries.length <= MAX_KEYS &&
    entries.every(
      ([key, value]) =>
        key !== '' &&
        key.length <= MAX_KEY_LENGTH &&
        !RESERVED.includes(key) &&
        (typeof value === 'string' || typeof value === 'boolean' || isFiniteNumber(value)),
    ) &&
    JSON.stringify(intent).length <= MAX_INTENT_LENGTH;
  if (!isValid) throw failure('MODEL_PARAMETER_BINDING_INTENT_INVALID');
  return intent as Intent & ModelParameterIntent;
}

/**
 * Binds the names that match a control first and ratios afterwards, so that a ratio sees an
 * explicit width or height wherever it stood in the intent. The current values are copied, not
 * changed. Ranges and choices of the controls are not tested here.
 */
export function applyModelParameterIntent(
  profile: CapabilityProfile,
  modeId: string,
  current: ControlValues,
  intent: unknown,
): { parameters: ControlValues; bindings: ModelParameterBinding[] } {
  const wanted = validateModelParameterIntent(intent);
  if (!profile.modes.some(({ id }) => id === modeId)) throw failure('MODEL_PRODUCT_MODE_MISMATCH');
  const controls = controlsOfMode(profile, modeId);
  const parameters: Record<string, ControlValue> = { ...current };
  const bindings: ModelParameterBinding[] = [];
  const ratios: [field: string, ratio: ControlValue][] = [];

  for (const [field, value] of Object.entries(wanted)) {
    const matches = controls.filter(
      ({ id, nodeField, intentField }) => id === field || nodeField === field || intentField === field,
    );
    const [control] = matches;
    // A ratio name falls through to the size presets only when no control claims it. A control
    // that declares "aspectRatio" itself takes the value like any other.
    if (!control) {
      if (!RATIO_KEYS.includes(field)) throw missing(field);
      ratios.push([field, value]);
      continue;
    }
    // The second count catches an id that is declared twice, say by the product and by its mode,
    // even if just one of the two matches the name.
    if (matches.length > 1 || controls.filter(({ id }) => id === control.id).length > 1) throw ambiguous();
    if (!isSelectable(control)) throw failure('MODEL_PARAMETER_CONFIGURATION_ONLY');
    // Conversion to text belongs to the intentField alone; a value sent under a different name is
    // bound exactly as it came.
    const bound = field === control.intentField ? asChoice(control, value) : value;
    parameters[control.id] = bound;
    bindings.push({ field, controlId: control.id, value: bound });
  }

  // Sending "16:9" as both ratio and aspectRatio leaves one member in the set and passes; "16:9"
  // beside "9:16" leaves two and is refused.
  if (new Set(ratios.map(([, ratio]) => ratio)).size > 1) throw ambiguous();
  const [first] = ratios;
  if (first) {
    const bound = bindRatio(profile, modeId, parameters, bindings, first);
    // A preset may set more controls than the two edges, and all of them are written. Explicitly
    // bound values survive, because bindRatio drops presets that disagree with them.
    Object.assign(parameters, Object.fromEntries(bound.targets.map((each) => [each.controlId, each.value])));
    // The same ratio under both of its names is one wish.
    bindings.push(...ratios.map(([field]) => ({ ...bound, field })));
  }
  return { parameters, bindings };
}

/** A choice of numbers is often declared as texts. */
function asChoice({ type, choices }: ModelControl, value: ControlValue): ControlValue {
  // With choices declared as texts, 5 becomes "5". A fraction such as 2.5 is left as a number.
  return type === 'string' && choices && Number.isSafeInteger(value) ? String(value) : value;
}

/**
 * Turns a ratio into the values of one declared size preset. It needs exactly one selectable
 * control for each edge and a ratio given as text; otherwise, or when no preset fits, the ratio's
 * name is reported as missing.
 */
function bindRatio(
  profile: CapabilityProfile,
  modeId: string,
  parameters: ControlValues,
  bindings: readonly ModelParameterBinding[],
  [field, ratio]: [string, ControlValue],
): ModelParameterBinding & { targets: readonly ParameterTarget[] } {
  const controls = controlsOfMode(profile, modeId);
  const width = onlyOne(controls, (control) => control.nodeField === 'width');
  const height = onlyOne(controls, (control) => control.nodeField === 'height');
  if (!width || !height || typeof ratio !== 'string') throw missing(field);

  // A preset must set both edges and agree with each binding made so far: if width 1024 was sent,
  // a preset of width 1280 is out. The survivors get their edges renamed to width and height, the
  // names that selectModelSizePreset reads, while "all" keeps the values under their control ids.
  const options = presetGroups(profile, modeId)
    .filter(isSizeGroup)
    .flatMap((group) => group.options)
    .filter(
      ({ parameters: set }) =>
        Object.hasOwn(set, width.id) &&
        Object.hasOwn(set, height.id) &&
        bindings.every(({ controlId, value }) => !Object.hasOwn(set, controlId) || set[controlId] === value),
    )
    .map((option) => ({
      ...option,
      parameters: { width: option.parameters[width.id]!, height: option.parameters[height.id]! },
      all: option.parameters,
    }));
  // Holds the stored size with the intent's explicit values already laid over it, which is what
  // the choice tries to stay close to.
  const size = { width: parameters[width.id], height: parameters[height.id] };
  const chosen = selectModelSizePreset(options, ratio, size);
  if (!chosen) throw missing(field);

  const targets = Object.entries(chosen.all).map(([controlId, value]) => ({ controlId, value }));
  // Each id that the preset sets must belong to exactly one selectable control, so a preset that
  // reaches a configuration control is refused here.
  if (!targets.every(({ controlId }) => onlyOne(controls, ({ id }) => id === controlId))) throw ambiguous();
  return { field, controlId: width.id, value: ratio, targets };
}

/** The single control that can be chosen and passes the test. */
export function onlyOne(
  controls: readonly ModelControl[],
  test: (control: ModelControl) => boolean,
): ModelControl | undefined {
  const found = controls.filter((control) => isSelectable(control) && test(control));
  // None and several look the same to the caller: both give undefined.
  return found.length === 1 ? found[0] : undefined;
}

/**
 * Takes "size" and "size-hd", but not "sizes".
 */
const isSizeGroup = ({ id }: ParameterPresetGroup): boolean => id === 'size' || id.startsWith('size-');

const presetGroups = (profile: CapabilityProfile, modeId: string): readonly ParameterPresetGroup[] => [
  ...(profile.parameterPresets ?? []),
  ...(profile.modes.find(({ id }) => id === modeId)?.parameterPresets ?? []),
];

/** As its label says, else from its size; empty for a preset without either. */
export function modelSizePresetRatio({
  label,
  parameters,
}: Pick<PresetOption, 'label' | 'parameters'>): string {
  // The label "16:9 · 1280 × 720" gives "16:9" and is believed without a look at the size. "1280 ×
  // 720" doesn't match, so its numbers decide.
  const labelled = /^\d+:\d+/.exec(label)?.[0];
  if (labelled) return labelled;
  return mediaAspectRatio(Number(parameters.width), Number(parameters.height)) ?? '';
}

/** Keeps the long edge where a preset of the ratio has it, else the number of pixels. */
export function selectModelSizePreset<Option extends PresetOption>(
  options: readonly Option[],
  ratio: string,
  { width = 0, height = 0 }: Size,
): Option | undefined {
  // Going from 1280 × 720 to 9:16, a preset of 720 × 1280 wins by its edge of 1280. With just 540
  // × 960 and 1080 × 1920 on offer, the area of 921,600 decides: the factors are 0.5625 and 2.25,
  // whose logarithms are about 0.58 and 0.81 from zero, so 540 × 960 is taken.
  const edge = Math.max(Number(width), Number(height));
  const area = Number(width) * Number(height);
  // The filter makes a new array, so sorting it leaves the caller's options in their order.
  // Ascending order makes matches[0] the smallest preset.
  const matches = options.filter((option) => modelSizePresetRatio(option) === ratio).sort(byPixels);
  const sameEdge = matches.find(
    ({ parameters }) => Math.max(Number(parameters.width), Number(parameters.height)) === edge,
  );
  // Written as a negation so that NaN counts as no size too. Without a usable area the smallest
  // match is the answer, or undefined if there is none.
  if (sameEdge || !(area > 0)) return sameEdge ?? matches[0];
  // The logarithm puts half and double the pixels equally far away. On such a tie the earlier
  // option stays, which is the smaller one.
  const distance = (option: Option) => Math.abs(Math.log(pixelsOf(option) / area));
  return matches.reduce<Option | undefined>(
    (best, option) => (best && distance(best) <= distance(option) ? best : option),
    undefined,
  );
}

const pixelsOf = ({ parameters }: PresetOption): number =>
  Number(parameters.width) * Number(parameters.height);
const byPixels = (one: PresetOption, other: PresetOption): number => pixelsOf(one) - pixelsOf(other);

/** The groups of presets that a panel offers; sizes come from the table of ratios where none are declared. */
export function modelProductParameterPresets(
  product: { readonly capabilityProfile: CapabilityProfile; readonly executionProfile?: ExecutionProfile },
  modeId: string,
  editable: readonly ModelControl[] = controlsOfMode(product.capabilityProfile, modeId).filter(
    (control) => !control.hidden && isSelectable(control),
  ),
): ParameterPresetGroup[] {
  const declared = presetGroups(product.capabilityProfile, modeId);
  const ratios = product.executionProfile?.clipRatioDimensions;
  // Only a group with the exact id "size" keeps the table out; a declared "size-hd" stands beside
  // the generated group.
  const isGenerated = ratios !== undefined && !declared.some(({ id }) => id === 'size');
  const groups = isGenerated
    ? [...declared, { id: 'size', label: '画幅', options: ratioPresets(ratios, editable) }]
    : declared;
  // Sorts a copy, since a declared group belongs to the profile. The filter also removes a
  // generated group for which no ratio was acceptable.
  return groups
    .filter(({ options }) => options.length > 0)
    .map((group) => (group.id === 'size' ? { ...group, options: [...group.options].sort(byPixels) } : group));
}

function ratioPresets(
  ratios: Readonly<Record<string, ControlValues>>,
  editable: readonly ModelControl[],
): PresetOption[] {
  // A ratio is offered only if each value in its row goes to an editable control that takes it.
  // One hidden or unwilling control drops the whole row.
  const accepts = ([controlId, value]: [string, ControlValue]) => {
    const control = editable.find(({ id }) => id === controlId);
    return control !== undefined && takesValue(control, value);
  };
  return Object.entries(ratios)
    .filter(([, parameters]) => Object.entries(parameters).every(accepts))
    .map(([ratio, parameters]) => ({
      id: ratio,
      label: `${ratio} · ${parameters.width} × ${parameters.height}`,
      parameters,
    }));
}

/** The size that a ratio means for a film; a size that is set already stays. */
export function modelProductRatioParameters(
  execution: ExecutionProfile | undefined,
  parameters: ControlValues,
  ratio: string,
  controls?: readonly ModelControl[],
): ControlValues {
  const table = execution?.clipRatioDimensions;
  // The own-key test keeps a ratio such as "constructor" from finding an inherited member.
  const size = table && Object.hasOwn(table, ratio) ? table[ratio] : undefined;
  if (!size) return { ...parameters };
  // With controls given, clipControlFields tells which control id receives which edge, and its
  // other fields are left out. Without them, the ids are taken to be width and height themselves.
  const fields = controls
    ? Object.entries(execution?.clipControlFields ?? {}).filter(([, field]) => isEdge(field))
    : [
        ['width', 'width'],
        ['height', 'height'],
      ];
  const filled: Record<string, ControlValue> = { ...parameters };
  for (const [controlId = '', field = ''] of fields) {
    const value = size[field];
    // Presence of the key decides, not its value, so a stored 0 is kept as well.
    if (Object.hasOwn(parameters, controlId) || value === undefined) continue;
    const control = controls?.find(({ id }) => id === controlId);
    if (!controls) filled[controlId] = value;
    else if (control && isSelectable(control)) filled[controlId] = controlValue(control, value);
  }
  return filled;
}

const isEdge = (field: string): boolean => field === 'width' || field === 'height';

/** What a mode still takes of stored values. A name that no control has stays, for the compiler to refuse. */
export function activeStoredModelParameters(
  profile: CapabilityProfile,
  modeId: string,
  parameters: ControlValues = {},
): ControlValues {
  // With an unknown mode nothing can be told inactive, so all values are returned in a copy.
  if (!profile.modes.some(({ id }) => id === modeId)) return { ...parameters };
  const active = new Set(
    controlsOfMode(profile, modeId)
      .filter(isSelectable)
      .map(({ id }) => id),
  );
  // Collects the ids of all modes to tell a foreign control from an unknown name. If only the mode
  // "edit" declares "strength", its value is dropped in "make", while an undeclared "strenght"
  // stays. Configuration controls are declared but not active, so their stored values go too.
  const declared = new Set(
    [...profile.controls, ...profile.modes.flatMap((mode) => mode.controls)].map(({ id }) => id),
  );
  return Object.fromEntries(Object.entries(parameters).filter(([id]) => active.has(id) || !declared.has(id)));
}

const ambiguous = () => failure('MODEL_PARAMETER_BINDING_AMBIGUOUS');

/** Says which name found no control. */
function missing(parameter: string): Error {
  const code = 'MODEL_PARAMETER_BINDING_MISSING';
  return Object.assign(failure(code, { parameter }), { issues: [{ code, parameter }] });
}
