// The shipped table of ComfyUI media products: which frozen workflow runs a product, and which of its inputs take what.

import {
  hasOnly,
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
} from '../json-values.ts';
import { audioControlValueValid } from './declared-controls.ts';
import { GENERATION_OPERATIONS, type GenerationOperation } from './generation-operations.ts';
import { type ImageActionCapability, requireImageActions } from './image-action-capabilities.ts';

/**
 * Products point into workflowBindings by key: the workflow of each mode has to be a key there,
 * and so do the workflows that the product itself names, since they must match one of its modes.
 */
export interface MediaProductConfiguration {
  readonly schemaVersion: 1;
  readonly revision: number;
  readonly frozenWorkflowManifest: 'config/frozen-comfyui.json';
  readonly workflowBindings: Readonly<Record<string, MediaWorkflowBinding>>;
  readonly products: readonly MediaProduct[];
}

/**
 * These lists serve twice, as the values accepted at run time and as the source of the union
 * types, so an entry added here reaches both.
 */
const KINDS = ['image', 'video', 'audio', '3d'] as const;
const ROLES = ['reference', 'first-frame', 'last-frame'] as const;
const SOURCE_KINDS = ['image', 'audio', 'video'] as const;
const MODE_IDS = [
  ...(['text-to-image', 'image-edit', 'text-to-video', 'image-to-video', 'first-last'] as const),
  ...(['omni', 'text-to-audio', 'image-to-3d'] as const),
] as const;
const INPUT_VALUES = [
  ...(['prompt', 'negativePrompt', 'width', 'height', 'length', 'steps', 'seed'] as const),
  ...(['duration', 'denoise'] as const),
] as const;

/** The sources that a mode can't do without. */
const SOURCES_OF_MODE: Readonly<Record<string, readonly MediaSourceRole[]>> = {
  'image-to-video': ['first-frame'],
  'first-last': ['first-frame', 'last-frame'],
};

export type MediaSourceRole = (typeof ROLES)[number];
export type MediaModeId = (typeof MODE_IDS)[number];

export interface MediaProduct {
  readonly id: string;
  readonly label: string;
  readonly kind: (typeof KINDS)[number];
  readonly backend: 'comfyui';
  /**
   * Has to be the workflow of at least one of the modes.
   */
  readonly workflowId: string;
  /** Used when references are linked and no mode fits them. */
  readonly conditionedWorkflowId?: string;
  /** The names of the model files that the workflows need. */
  readonly dependencies: readonly string[];
  /**
   * The values, not the keys, must be entries of dependencies.
   */
  readonly dependencyRoles?: Readonly<Record<string, string>>;
  /**
   * The operation of each mode has to be in this list.
   */
  readonly operations: readonly GenerationOperation[];
  readonly modes: readonly MediaProductMode[];
  /**
   * When present, exactly one variant has default set to true.
   */
  readonly modelVariants?: readonly {
    readonly id: string;
    readonly file: string;
    readonly modes: readonly MediaModeId[];
    readonly default?: boolean;
  }[];
  /**
   * Allowed only beside modelVariants. Adapters may share a variant, as long as no more than one
   * of those that are on by default lists it.
   */
  readonly optionalAdapters?: readonly {
    readonly id: string;
    readonly file: string;
    readonly default?: boolean;
    readonly compatibleVariants: readonly string[];
    readonly suggestedSteps: number;
  }[];
  readonly capabilities?: JsonObject;
}

export interface MediaProductMode {
  readonly id: MediaModeId;
  readonly operation: GenerationOperation;
  readonly workflowId: string;
  readonly requiredSources: readonly MediaSourceRole[];
}

interface NodeInput {
  readonly node_id: string;
  readonly parameter: string;
}

/**
 * Either stands by itself, with an inputs list that may be empty, or extends another binding and
 * may leave inputs out.
 */
export interface MediaWorkflowBinding {
  readonly extends?: string;
  readonly inputs?: readonly (NodeInput & { readonly value: (typeof INPUT_VALUES)[number] })[];
  readonly mediaActionCapabilities?: Readonly<Record<string, ImageActionCapability>>;
  readonly source?: NodeInput & {
    readonly kind: (typeof SOURCE_KINDS)[number];
    readonly roles: readonly MediaSourceRole[];
  };
  readonly sources?: readonly (NodeInput & {
    readonly kind: (typeof SOURCE_KINDS)[number];
    readonly role: MediaSourceRole;
    readonly maximum: number;
  })[];
  readonly controls?: readonly MediaNumberBinding[];
}

export interface MediaNumberBinding extends NodeInput {
  readonly classType: string;
  readonly label: string;
  readonly minimum: number;
  readonly maximum: number;
  readonly default: number;
  /** 1 when absent. */
  readonly step?: number;
}

/**
 * Hands back the very object it was given, typed but not copied. Whatever goes wrong inside, even
 * an error with another code from the image action checks, comes out as the single error below.
 */
export function validateMediaProductConfiguration(value: unknown): MediaProductConfiguration {
  try {
    requireConfiguration(value);
  } catch {
    throw new Error('MEDIA_PRODUCT_CONFIGURATION_INVALID');
  }
  return value as MediaProductConfiguration;
}

/** What the workflow of a binding can do to a picture. Answers what it was given. */
export function validateWorkflowMediaActionCapabilities<Value>(actions: Value): Value {
  // There is no catch here, so the caller sees the original code, such as
  // MEDIA_CONTROL_CAPABILITIES_INVALID for a grid ratio of '0:1'.
  requireImageActions(actions);
  return actions;
}

/**
 * True if the values from minimum in steps up to maximum are whole numbers: 0, 1 and an absent
 * step give true, 0, 1 and 0.05 give false.
 */
export const mediaProductControlIntegerGrid = ({
  minimum,
  maximum,
  step = 1,
}: Pick<MediaNumberBinding, 'minimum' | 'maximum' | 'step'>): boolean =>
  [minimum, maximum, step].every(Number.isSafeInteger);

// The checks. All of them fail alike, so they only say that something is wrong.

function ensure(holds: boolean): asserts holds {
  // As an assertion, a call also narrows the types for the code after it, which is why the checks
  // run from the outer shape inwards.
  if (!holds) throw new Error('MEDIA_PRODUCT_CONFIGURATION_INVALID');
}

const isWorkflowId = (value: unknown): value is string => isText(value) && value.startsWith('bundled:');
/**
 * An empty list passes; where at least one entry is needed, the filled form below is used.
 */
const isListFrom = (values: readonly unknown[], list: unknown): list is readonly unknown[] =>
  Array.isArray(list) && list.every((entry) => values.includes(entry));
const isFilledListFrom = (values: readonly unknown[], list: unknown): list is readonly unknown[] =>
  isListFrom(values, list) && list.length > 0;

/** A list of at least one record; of these, each id stands for one. */
function requireRecords(list: unknown): asserts list is readonly JsonObject[] {
  ensure(Array.isArray(list) && list.length > 0 && list.every(isObject));
}

function requireOwnIds(list: readonly JsonObject[]): void {
  // The set drops repeated ids, so two modes with one id give a size of 1 against a length of 2.
  // Two records without any id collide as well.
  ensure(new Set(list.map(({ id }) => id)).size === list.length);
}

function requireConfiguration(value: unknown): void {
  ensure(isObject(value) && value.schemaVersion === 1);
  ensure(Number.isSafeInteger(value.revision) && Number(value.revision) >= 1);
  ensure(value.frozenWorkflowManifest === 'config/frozen-comfyui.json');
  // The bindings must be known to be an object before the products are checked, because each mode
  // looks up its workflow there.
  const { workflowBindings: bindings, products } = value;
  ensure(isObject(bindings) && Object.keys(bindings).length > 0);
  requireRecords(products);
  requireOwnIds(products);
  for (const product of products) requireProduct(product, bindings);
  for (const [id, binding] of Object.entries(bindings)) requireBinding(id, binding, bindings);
  // Needs the loop above to have finished for all bindings: following a chain reads the parent of
  // each link, which must exist and be an object by then.
  for (const id of Object.keys(bindings)) requireEnd(id, bindings);
}

function requireProduct(product: JsonObject, bindings: JsonObject): void {
  const { dependencies, dependencyRoles, operations, modes, capabilities } = product;
  // The id must have text, whereas an empty label is accepted.
  ensure(isNonEmptyText(product.id) && isText(product.label) && KINDS.some((kind) => kind === product.kind));
  ensure(product.backend === 'comfyui' && isWorkflowId(product.workflowId));
  ensure(Array.isArray(dependencies) && dependencies.length > 0 && dependencies.every(isNonEmptyText));
  ensure(isFilledListFrom(GENERATION_OPERATIONS, operations));
  requireRecords(modes);
  requireOwnIds(modes);
  // A role may only name a file that is also listed as a dependency.
  ensure(
    dependencyRoles === undefined ||
      (isObject(dependencyRoles) && isListFrom(dependencies, Object.values(dependencyRoles))),
  );
  requireVariants(product);
  // Runs after the operations were checked, as a mode is compared with them.
  for (const mode of modes) requireMode(mode, operations, bindings);
  ensure(modes.some(({ workflowId }) => workflowId === product.workflowId));
  const conditioned = product.conditionedWorkflowId;
  // The workflow for linked references must belong to a mode that requires a source. With one mode
  // on 'bundled:a' that requires none, naming 'bundled:a' here is refused.
  ensure(
    conditioned === undefined ||
      modes.some((mode) => mode.workflowId === conditioned && listOf(mode.requiredSources).length > 0),
  );
  // Capabilities can be left out, but an empty object fails, since dimensionSource must then hold
  // this one value.
  ensure(
    capabilities === undefined ||
      (hasOnly(capabilities, ['ratios', 'duration', 'enableAudio', 'dimensionSource']) &&
        capabilities.dimensionSource === 'frozen-workflow-integer-inputs'),
  );
}

function requireVariants({ modelVariants: variants, optionalAdapters: adapters }: JsonObject): void {
  // Adapters name the variants they fit, so even an empty adapter list is refused without
  // variants.
  ensure(variants !== undefined || adapters === undefined);
  if (variants === undefined) return;
  requireRecords(variants);
  requireOwnIds(variants);
  ensure(
    variants.every(({ id, file, modes }) => isText(id) && isText(file) && isFilledListFrom(MODE_IDS, modes)),
  );
  // Only a literal true counts; a single variant with default false leaves the product without one
  // and fails.
  ensure(variants.filter((variant) => variant.default === true).length === 1);
  if (adapters === undefined) return;
  ensure(Array.isArray(adapters));
  const ids = variants.map(({ id }) => id);
  // Gathers the variants covered by adapters that are on by default, once for each such adapter.
  const usual: unknown[] = [];
  for (const adapter of adapters as unknown[]) {
    ensure(isObject(adapter) && isText(adapter.id) && isText(adapter.file));
    ensure(adapter.default === undefined || typeof adapter.default === 'boolean');
    ensure(isFilledListFrom(ids, adapter.compatibleVariants));
    ensure(isFiniteNumber(adapter.suggestedSteps) && adapter.suggestedSteps >= 1);
    // The inner set keeps an adapter that lists a variant twice from clashing with itself.
    if (adapter.default) usual.push(...new Set(adapter.compatibleVariants));
  }
  // Adapters for a and for a, b gather a, a, b: three entries but two distinct ones, so variant a
  // would have two defaults and this fails. Adapters for a and for b pass.
  ensure(new Set(usual).size === usual.length);
}

function requireMode(mode: JsonObject, operations: readonly unknown[], bindings: JsonObject): void {
  const { id, operation, workflowId, requiredSources: sources } = mode;
  ensure(MODE_IDS.some((known) => known === id) && operations.includes(operation));
  // The list of sources may be empty, and the workflow needs an entry of its own among the
  // bindings.
  ensure(isWorkflowId(workflowId) && isListFrom(ROLES, sources) && Object.hasOwn(bindings, workflowId));
  ensure(id !== 'text-to-video' || sources.length === 0);
  // Further roles are allowed beyond the required ones, and a mode without an entry in the table
  // requires none. For first-last, a list with just first-frame fails.
  ensure((SOURCES_OF_MODE[String(id)] ?? []).every((role) => sources.includes(role)));
}

function requireBinding(id: string, binding: unknown, bindings: JsonObject): void {
  ensure(isWorkflowId(id) && isObject(binding));
  const { extends: parent, inputs, source, sources, controls } = binding;
  // A parent has to exist, but this accepts a binding that names itself; the walk in requireEnd
  // catches that.
  ensure(parent === undefined ? Array.isArray(inputs) : isText(parent) && Object.hasOwn(bindings, parent));
  ensure(
    inputs === undefined ||
      (Array.isArray(inputs) &&
        inputs.every((input) => isNodeInput(input) && INPUT_VALUES.some((value) => value === input.value))),
  );
  // Called even when the binding declares no actions, so undefined has to be accepted there,
  // unlike an empty object.
  requireImageActions(binding.mediaActionCapabilities);
  // A single source carries a list of roles, while each entry of sources has one role and its own
  // maximum.
  ensure(source === undefined || (isSource(source) && isListFrom(ROLES, source.roles)));
  if (sources !== undefined) {
    requireRecords(sources);
    for (const each of sources) {
      ensure(isSource(each) && ROLES.some((role) => role === each.role));
      ensure(Number.isSafeInteger(each.maximum) && Number(each.maximum) >= 1);
    }
  }
  ensure(controls === undefined || (Array.isArray(controls) && controls.every(isNumberBinding)));
}

/** What a binding extends must lead to one that stands by itself. */
function requireEnd(id: string, bindings: JsonObject): void {
  const visited = new Set<string>();
  // Follows the parents until a binding has none. From 'bundled:b' extending 'bundled:a' it visits
  // both and ends; if 'bundled:b' extends itself, the second visit finds it already seen and
  // fails, where the loop would otherwise run forever.
  for (let next: unknown = id; isText(next); next = (bindings[next] as JsonObject).extends) {
    ensure(!visited.has(next));
    visited.add(next);
  }
}

const isNodeInput = (value: unknown): value is JsonObject =>
  isObject(value) && isText(value.node_id) && isText(value.parameter);

const isSource = (value: unknown): value is JsonObject =>
  isNodeInput(value) && SOURCE_KINDS.some((kind) => kind === value.kind);

/**
 * Answers false instead of throwing, so that it can be handed to every; the caller turns that into
 * the error.
 */
function isNumberBinding(value: unknown): boolean {
  if (!isNodeInput(value)) return false;
  // An absent step becomes 1 before the checks, so the range, the grid and the default are all
  // judged with the same value.
  const { classType, label, minimum, maximum, step = 1 } = value;
  // The order matters: label, bounds and step are proven to be text and finite numbers before they
  // describe the control against which the default is tested. Equal bounds pass the range check,
  // but a step of 0 or less doesn't.
  return (
    isNonBlank(classType) &&
    classType.length <= 256 &&
    isText(label) &&
    isFiniteNumber(minimum) &&
    isFiniteNumber(maximum) &&
    minimum <= maximum &&
    isFiniteNumber(step) &&
    step > 0 &&
    audioControlValueValid(
      {
        key: 'value',
        label,
        type: 'number',
        minimum,
        maximum,
        step,
        integer: mediaProductControlIntegerGrid({ minimum, maximum, step }),
      },
      value.default,
    )
  );
}
