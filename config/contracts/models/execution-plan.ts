// A choice of a model product, made exact: the value of every control and where it comes from, the frames, the LoRAs and
// the connected inputs. The same choice always gives the same plan, to the order of its members: runs are known by the
// digest of its text.
import recipes from '../../image-action-recipes.json' with { type: 'json' };
import { type FailureValues, failure } from '../failure.ts';
import {
  clone,
  isCount,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  type JsonObject,
  listOf,
  objectOf,
} from '../json-values.ts';
import { sidesOfRatio } from '../values/aspect-ratio.ts';
import { mappedFrames } from './frame-mapping.ts';
import { type ResolvedLora, resolveModelProductLoras } from './lora-choices.ts';
import { type ControlValue, type ControlValues, controlValue, type ModelControl } from './model-controls.ts';
import type {
  CapabilityProfile,
  ExecutionProfile,
  ModelProductConfiguration,
  ProductMode,
} from './model-product.ts';
import { isSelectable } from './parameter-intent.ts';
import { validateModelProductConfiguration } from './registry/registry-check.ts';
import { modelProductBaseTemplate, selectModelProductTemplate } from './template-binding.ts';

/**
 * One connection into a slot of the mode. Several may share an `inputId`, up to the slot's
 * maximum, but the pair of `inputId` and `sourceNodeId` is unique within a plan.
 */
export interface PlannedInput extends JsonObject {
  readonly inputId: string;
  readonly kind: string;
  readonly role: string;
  readonly sourceNodeId: string;
  /** Of a film only: its sound comes along. */
  readonly includeAudio?: boolean;
}

/**
 * Has one shot for each cell, so 3 columns and 2 rows need exactly 6. What a shot holds isn't
 * checked here.
 */
export interface StoryboardPlan extends JsonObject {
  readonly columns: number;
  readonly rows: number;
  readonly ratio: string;
  readonly cellRatio?: string;
  readonly shots: readonly unknown[];
}

/**
 * In order of precedence: a value from the user goes before a performance default, and that before
 * the default of the control.
 */
export type ParameterOrigin = 'user' | 'performance' | 'configuration';

export interface ModelProductExecutionPlan {
  readonly schemaVersion: 1;
  readonly configurationRevision: number;
  readonly productId: string;
  readonly nodeKind: string;
  readonly primaryArtifactId: string;
  readonly componentSetId: string;
  readonly executionProfileId: string;
  readonly backend: string;
  readonly adapterId: string;
  readonly modeId: string;
  readonly operation: string;
  readonly mediaActionId?: string;
  readonly storyboardGrid?: StoryboardPlan;
  readonly parameters: ControlValues;
  /**
   * Has the same keys as `parameters`; a control that ends without a value is in neither.
   */
  readonly parameterOrigins: Readonly<Record<string, ParameterOrigin>>;
  /** The frames that a length comes to. */
  readonly derived: Readonly<Record<string, number>>;
  readonly recommendations: ControlValues;
  readonly conflicts: readonly JsonObject[];
  readonly loras: readonly ResolvedLora[];
  readonly inputs: readonly PlannedInput[];
  readonly outputs: ProductMode['outputs'];
}

const MAX_INPUTS = 256;
const { maximumColumns, maximumRows, planMaximumLength } = recipes.storyboard;

const refused = (code: string, field?: string, more: FailureValues = {}) =>
  failure(code, { ...(field !== undefined && { field }), ...more });

/**
 * The order of the steps matters: the LoRAs come before the values, which are compared with their
 * advice, and the inputs come after the values, which can decide the template that an input is
 * checked against.
 */
export function resolveModelProductExecutionPlan(
  given: unknown,
  selection: unknown,
  { performanceDefaults = {} }: { readonly performanceDefaults?: ControlValues } = {},
): ModelProductExecutionPlan {
  const configuration = validateModelProductConfiguration(given);
  if (!isObject(selection)) throw refused('MODEL_SELECTION_INVALID');
  const product = configuration.products.find(({ id }) => id === selection.productId);
  if (!product || configuration.disabledProductIds?.includes(product.id)) {
    throw refused('MODEL_PRODUCT_UNAVAILABLE');
  }
  // The `!` here and on the next line rests on the product naming profiles that the configuration
  // has.
  const profile = configuration.capabilityProfiles.find(({ id }) => id === product.capabilityProfileId)!;
  const execution = configuration.executionProfiles.find(({ id }) => id === product.executionProfileId)!;
  const mode = profile.modes.find(({ id }) => id === selection.modeId);
  if (!mode) throw refused('MODEL_MODE_UNAVAILABLE');
  const storyboardGrid = storyboardOf(mode, selection);

  const wanted = selection.parameters ?? {};
  if (!isObject(wanted)) throw refused('MODEL_PARAMETERS_INVALID');
  const controls = [...profile.controls, ...mode.controls];
  // Values and origins are kept by id alone, so a control of the mode with the id of one of the
  // profile's would overwrite its value.
  if (new Set(controls.map(({ id }) => id)).size !== controls.length)
    throw refused('MODEL_CONTROL_ID_CONFLICT');
  const supplied = byControl(controls, wanted);

  // A given list replaces the defaults, even when it is empty, and the defaults of a mode replace
  // those of the product rather than adding to them.
  const choices = selection.loras ?? (mode.defaultLoras ?? product.defaultLoras).map((id) => ({ id }));
  const loras = resolveModelProductLoras(configuration, product, execution, choices);
  // Asked of the resolved list, so that LoRAs taken from the defaults count as well.
  requireLoras(execution, mode.id, loras);
  const advice = adviceOf(configuration, controls, loras);

  const { parameters, origins, notes } = valuesOf(
    controls,
    mode,
    supplied,
    performanceDefaults,
    advice.values,
  );
  const inputs = inputsOf(profile, mode, execution, parameters, selection.inputs ?? []);
  // Optional members are spread in only where they exist, which keeps undefined ones out of the
  // plan. `framesOf` can still refuse at this point.
  return clone({
    schemaVersion: 1,
    configurationRevision: configuration.revision,
    productId: product.id,
    nodeKind: product.nodeKind,
    primaryArtifactId: product.primaryArtifactId,
    componentSetId: product.componentSetId,
    executionProfileId: execution.id,
    backend: execution.backend,
    adapterId: execution.adapterId,
    modeId: mode.id,
    operation: mode.operation,
    ...(mode.mediaActionId !== undefined && { mediaActionId: mode.mediaActionId }),
    ...(storyboardGrid && { storyboardGrid }),
    parameters,
    parameterOrigins: origins,
    derived: framesOf(execution, parameters),
    recommendations: advice.values,
    conflicts: [...advice.notes, ...notes],
    loras,
    inputs,
    outputs: mode.outputs,
  });
}

/**
 * A plan belongs to the storyboard action alone, which can't do without one. For other modes even
 * null is refused; only an absent plan passes.
 */
function storyboardOf({ mediaActionId }: ProductMode, selection: JsonObject): StoryboardPlan | undefined {
  const plan = selection.storyboardGrid;
  if (mediaActionId !== 'image.storyboard-grid') {
    if (plan !== undefined) throw refused('MODEL_STORYBOARD_PLAN_UNEXPECTED');
    return undefined;
  }
  const { cellRatio, sequenceInstruction, sharedCreativeDirection, columns, rows, ratio, shots } =
    objectOf(plan);
  // The narrower faults are looked for first, so a plan with a bad cell ratio and a missing shot
  // is refused for its cell ratio.
  if (cellRatio !== undefined && !sidesOfRatio(cellRatio))
    throw refused('MODEL_STORYBOARD_CELL_RATIO_INVALID');
  const isInstruction = (text: unknown) =>
    text === undefined || (typeof text === 'string' && text.length <= planMaximumLength);
  if (!isInstruction(sequenceInstruction) || !isInstruction(sharedCreativeDirection)) {
    throw refused('MODEL_STORYBOARD_INSTRUCTION_SCOPE_INVALID');
  }
  const isSize = (value: unknown, most: number): value is number => isPositiveWhole(value) && value <= most;
  // The ratio is two plain decimal numbers around a colon: 16:9 and 2.35:1 pass, 16/9 doesn't.
  const isPlan =
    isObject(plan) &&
    isSize(columns, maximumColumns) &&
    isSize(rows, maximumRows) &&
    typeof ratio === 'string' &&
    /^\d+(?:\.\d+)?:\d+(?:\.\d+)?$/.test(ratio) &&
    Array.isArray(shots) &&
    shots.length === columns * rows;
  if (!isPlan) throw refused('MODEL_STORYBOARD_PLAN_INVALID');
  return plan as StoryboardPlan;
}

/** A value may come under the name of the node's field that its control mirrors. */
export function byControl(controls: readonly ModelControl[], given: JsonObject): Map<string, unknown> {
  const supplied = new Map(Object.entries(given));
  for (const [key, value] of Object.entries(given)) {
    // An id goes before a field name, so a key that is both stays with the control of that id.
    if (controls.some(({ id }) => id === key)) continue;
    // Two selectable controls that mirror the same field leave no way to tell which is meant, so
    // the key is refused like an unknown one.
    const [control, ...others] = controls.filter((each) => each.nodeField === key && isSelectable(each));
    if (!control || others.length > 0) throw refused('MODEL_PARAMETER_UNKNOWN', key);
    // The same value under both names is accepted; two different ones are not.
    if (supplied.has(control.id) && supplied.get(control.id) !== value) {
      throw refused('MODEL_PARAMETER_BINDING_AMBIGUOUS', key);
    }
    // The field's name goes, so that the map ends with ids of controls as its only keys.
    supplied.delete(key);
    supplied.set(control.id, value);
  }
  return supplied;
}

/**
 * Looks at the base template of the mode, since the values that help to select a template aren't
 * settled yet when this runs.
 */
function requireLoras(execution: ExecutionProfile, modeId: string, loras: readonly ResolvedLora[]): void {
  const required: unknown = modelProductBaseTemplate(execution, modeId).binding?.requiredLoraIds;
  if (required === undefined) return;
  // An empty list counts as unmet, though `every` alone would hold for it.
  const isMet =
    listOf(required).length > 0 && listOf(required).every((id) => loras.some((lora) => lora.id === id));
  if (!isMet) throw refused('MODEL_REQUIRED_LORA_MISSING');
}

interface Advice {
  readonly values: Record<string, ControlValue>;
  readonly notes: readonly JsonObject[];
}

/** What the LoRAs recommend is told, never applied. */
function adviceOf(
  configuration: ModelProductConfiguration,
  controls: readonly ModelControl[],
  loras: readonly ResolvedLora[],
): Advice {
  const values: Record<string, ControlValue> = {};
  const notes: JsonObject[] = [];
  for (const { id: loraId } of loras) {
    const lora = configuration.loras.find(({ id }) => id === loraId)!;
    for (const [parameter, value] of Object.entries(lora.recommendedParameters ?? {})) {
      // A recommendation for a control that this profile and mode lack refuses the whole plan
      // instead of being passed over.
      if (!controls.some(({ id }) => id === parameter)) {
        throw refused('MODEL_LORA_RECOMMENDATION_UNKNOWN', parameter);
      }
      // The first LoRA to recommend a value wins. If one says 4 steps and a later one 6, the
      // advice stays 4 and a note names the later LoRA; a second 4 leaves no note.
      if (!Object.hasOwn(values, parameter)) values[parameter] = value;
      else if (values[parameter] !== value) {
        notes.push({ code: 'lora_recommendation_conflict', parameter, loraId });
      }
    }
    // It is enough that one of the two names the other, because the loop comes to both.
    const enemy = loras.find(({ id }) => id !== loraId && lora.incompatibleLoraIds?.includes(id));
    if (enemy) throw refused('MODEL_LORA_COMBINATION_INCOMPATIBLE', `${loraId}/${enemy.id}`);
  }
  return { values, notes };
}

/**
 * Walks the controls and not the supplied values, so the order of the result doesn't depend on the
 * order in which the user's values came.
 */
function valuesOf(
  controls: readonly ModelControl[],
  mode: ProductMode,
  supplied: ReadonlyMap<string, unknown>,
  performance: ControlValues,
  recommended: ControlValues,
) {
  const parameters: Record<string, ControlValue> = {};
  const origins: Record<string, ParameterOrigin> = {};
  const notes: JsonObject[] = [];
  for (const control of controls) {
    const { id } = control;
    // A value supplied for a control that isn't selectable is ignored without a refusal. One
    // supplied as undefined still counts as the user's, so no default steps in for it.
    const origin: ParameterOrigin =
      isSelectable(control) && supplied.has(id)
        ? 'user'
        : control.purpose === 'performance' && Object.hasOwn(performance, id)
          ? 'performance'
          : 'configuration';
    const source = { user: supplied.get(id), performance: performance[id], configuration: control.default };
    const isPrompt = id === 'prompt' || control.nodeField === 'prompt';
    const own = source[origin];
    // Where the mode allows an empty prompt, a missing one becomes an empty text, so a required
    // prompt passes too.
    const value = own === undefined && isPrompt && mode.allowEmptyPrompt ? '' : own;
    const isBlankPrompt =
      isPrompt && !mode.allowEmptyPrompt && typeof value === 'string' && value.trim() === '';
    // A prompt of spaces alone counts as missing only if its control is required. Other controls
    // are left out when they have no value and aren't required.
    if (value === undefined || (control.required && isBlankPrompt)) {
      if (!control.required) continue;
      throw refused(
        'MODEL_PARAMETER_REQUIRED',
        id,
        isPrompt ? { text: 'MODEL_PARAMETER_REQUIRED: prompt' } : {},
      );
    }
    parameters[id] = controlValue(control, value);
    origins[id] = origin;
    // Only the user's own values are held against the advice: 8 steps where 4 are recommended give
    // a note, while a default of 8 gives none.
    if (origin === 'user' && Object.hasOwn(recommended, id) && recommended[id] !== value) {
      notes.push({
        code: 'user_parameter_differs_from_recommendation',
        parameter: id,
        actual: value,
        recommended: recommended[id],
      });
    }
  }
  return { parameters, origins, notes };
}

function inputsOf(
  profile: CapabilityProfile,
  mode: ProductMode,
  execution: ExecutionProfile,
  parameters: ControlValues,
  given: unknown,
): readonly PlannedInput[] {
  if (!Array.isArray(given) || given.length > MAX_INPUTS) throw refused('MODEL_INPUTS_INVALID');
  const seen = new Set<string>();
  for (const input of given) {
    const slot = mode.inputs.find(({ id }) => id === objectOf(input).inputId);
    const { kind, role, sourceNodeId, includeAudio, inputId } = objectOf(input);
    if (!slot || kind !== slot.kind || role !== slot.role || !isNonEmptyText(sourceNodeId)) {
      throw refused('MODEL_INPUT_ROLE_INVALID');
    }
    if (includeAudio !== undefined && (typeof includeAudio !== 'boolean' || kind !== 'video')) {
      throw refused('MODEL_INPUT_AUDIO_OPTION_INVALID');
    }
    // Leaving the option out, or setting it to true, asks nothing of the template.
    if (includeAudio === false) requireSoundSwitch(execution, mode.id, parameters, slot.id);
    // Written as JSON, so that two different pairs can't run together into one key. One node may
    // still feed two different slots.
    const key = JSON.stringify([inputId, sourceNodeId]);
    if (seen.has(key)) throw refused('MODEL_INPUT_DUPLICATE');
    seen.add(key);
  }
  const inputs = given as readonly PlannedInput[];
  // Goes by the slots and not the inputs, so that a slot with a minimum but no input is noticed.
  for (const { id, minimum, maximum } of mode.inputs) {
    const count = inputs.filter(({ inputId }) => inputId === id).length;
    if (count < minimum || count > maximum) throw refused('MODEL_INPUT_COUNT_INVALID', id);
  }
  // A total set by the mode replaces that of the profile, even if it is higher. A limit that isn't
  // a count refuses any list, also an empty one.
  const most: unknown = mode.totalMaximum ?? profile.inputConstraints?.maximumFiles;
  if (most !== undefined && !(isCount(most) && inputs.length <= most)) {
    throw refused('MODEL_INPUT_TOTAL_EXCEEDED');
  }
  return inputs;
}

/** A film can come without its sound only where the template connects the two apart. */
function requireSoundSwitch(
  execution: ExecutionProfile,
  modeId: string,
  parameters: ControlValues,
  inputId: string,
): void {
  const { binding, variantId } = selectModelProductTemplate(execution, { modeId, parameters });
  const block = listOf(binding.repeatedInputBlocks)
    .map(objectOf)
    .find((each) => each.inputId === inputId);
  // One output marked with `sourceAudio` is enough.
  if (listOf(block?.outputs).some((output) => objectOf(output).sourceAudio === true)) return;
  // Names the place in the configuration where that output was looked for, which differs between a
  // variant and the mode's own template.
  const place = variantId ? `templateVariants/${modeId}/${variantId}/binding` : `templateBindings/${modeId}`;
  const field = `executionProfiles/${execution.id}/${place}/repeatedInputBlocks/${inputId}/outputs/sourceAudio`;
  throw refused('MODEL_INPUT_AUDIO_OPTION_UNSUPPORTED', field);
}

function framesOf({ frameMapping }: ExecutionProfile, parameters: ControlValues): Record<string, number> {
  const seconds = frameMapping && parameters[frameMapping.durationParameter];
  if (!frameMapping || seconds === undefined) return {};
  const { frameParameter } = frameMapping;
  const frames = mappedFrames(seconds, frameMapping);
  // A frame count among the values, be it the user's or a default, must agree with the length.
  // With 24 frames a second and a grid of 4n + 1, 5 seconds come to 121, so 120 is refused.
  if (parameters[frameParameter] !== undefined && parameters[frameParameter] !== frames) {
    throw refused('MODEL_FRAME_PARAMETER_CONFLICT', frameParameter);
  }
  return { [frameParameter]: frames };
}
