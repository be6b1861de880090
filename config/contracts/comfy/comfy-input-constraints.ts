// Compares a graph with the nodes that the running ComfyUI offers, before anything is submitted. What doesn't fit is told as
// issues; the graph is never changed.
import { isObject, isWholeNumber, type JsonObject, listOf, objectOf, textOf } from '../json-values.ts';
import {
  type Dimensions,
  dimensionSuggestion,
  type IntegerConstraint,
  nearby,
  onGrid,
} from './comfy-dimension-constraints.ts';
import { type ComfyPromptGraph, classOf, isComfyConnection } from './prompt-graph.ts';

/** What ComfyUI tells of its nodes, by class. */
export type NodeCatalogue = Readonly<Record<string, unknown>>;

/**
 * Only code is always there. The limits and suggestions come with integer_constraint_mismatch, and
 * group comes with the issues about slots, so a reader has to expect the other fields to be
 * absent.
 */
export interface ComfyInputIssue {
  node_id?: string;
  code: string;
  class_type?: string;
  parameter?: string;
  value?: unknown;
  group?: string;
  message?: string;
  /** Of a file that is missing. */
  model?: string;
  min?: number;
  max?: number;
  step?: number;
  suggestedValue?: number;
  requestedDimensions?: { width: unknown; height: unknown };
  suggestedDimensions?: Dimensions;
}

/** A file that was just uploaded for an input: ComfyUI's list of choices may not hold it yet. */
export interface StagedInputValue {
  node_id: string;
  parameter: string;
  value: unknown;
  /**
   * When this is set, the value passes in unfilled even if its input carries no upload flag.
   */
  reviewedUploadKind?: string;
}

const AUTOGROW = 'COMFY_AUTOGROW_V3';
/**
 * Wider than AUTOGROW, which it matches as well. Inputs named "<input>.<something>" are accepted
 * for each type of this shape, but only autogrow slots are checked further.
 */
const DYNAMIC = /^COMFY_.*_V3$/;
export const UPLOAD_KINDS = ['image', 'audio', 'video'] as const;
const UPLOADS = UPLOAD_KINDS.map((kind) => `${kind}_upload`);
/** ComfyUI lists only the files that lie in its input folder itself, by their bare names, and takes the others as well. */
const UNLISTED_FILE = /\/|\\| \[(?:input|output|temp)\]$/;
const SIZES = ['width', 'height'] as const;
/**
 * Bounds the slot names that are made up from a prefix, so that a huge min in a template can't
 * build a huge list.
 */
const MAX_SLOTS = 100;

/**
 * A field reads as [type, options]: in ['INT', { min: 16 }] the type is 'INT' and the options are
 * { min: 16 }.
 */
const typeOf = (field: unknown) => listOf(field)[0];
const optionsOf = (field: unknown) => objectOf(listOf(field)[1]);
/**
 * Looks at own keys only. Otherwise a class called "constructor" would find an inherited member
 * and pass for a known node.
 */
const definitionOf = (catalogue: NodeCatalogue, type: string) =>
  Object.hasOwn(catalogue, type) ? catalogue[type] : undefined;

function groupOf(definition: unknown, group: 'required' | 'optional' | 'hidden'): JsonObject {
  return objectOf(objectOf(objectOf(definition).input)[group]);
}

/** How ComfyUI describes one input of a class, with its type first. */
export function comfyInputField(catalogue: NodeCatalogue, type: string, name: string): unknown[] | undefined {
  // A name that stands in both groups is read from the required one. Hidden inputs are not found
  // here.
  const definition = definitionOf(catalogue, type);
  const field = groupOf(definition, 'required')[name] ?? groupOf(definition, 'optional')[name];
  return Array.isArray(field) ? field : undefined;
}

/** Whether an input takes a file of this kind that was uploaded for it. */
export const takesUpload = (field: unknown, kind: string): boolean =>
  comfyInputChoices(field) !== undefined && optionsOf(field)[`${kind}_upload`] === true;

/** Nothing for a field that takes any value. */
export function comfyInputChoices(field: unknown): unknown[] | undefined {
  // Choices come in two forms: the list stands in place of the type, as in [['a', 'b'], {}], or in
  // the options, as in ['COMBO', { options: ['a', 'b'] }].
  const type = typeOf(field);
  if (Array.isArray(type)) return type;
  const { options } = optionsOf(field);
  return type === 'COMBO' && Array.isArray(options) ? options : undefined;
}

/** What an input holds while nobody has chosen anything. */
export const comfyInputDefault = (field: unknown): unknown => optionsOf(field).default;

export const isComfyAutogrow = (field: unknown): boolean => typeOf(field) === AUTOGROW;

export const isUploadField = (field: unknown): boolean =>
  UPLOADS.some((upload) => optionsOf(field)[upload] === true);

/**
 * INT takes " -12 " but not "1.5"; FLOAT takes ".5" and "1e3" too. A blank text matches neither
 * and stays text, which matters because Number would make 0 of it.
 */
const NUMBER_TEXTS: Readonly<Record<string, RegExp>> = {
  INT: /^\s*[+-]?\d+\s*$/,
  FLOAT: /^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?\s*$/i,
};

/** Some workflows keep numbers as text, and ComfyUI takes them so. */
export function readNumberTexts(graph: ComfyPromptGraph, catalogue: NodeCatalogue): void {
  // Writes the numbers into the given graph itself, whereas the inspections below only read it.
  for (const { class_type, inputs } of Object.values(graph)) {
    for (const [name, value] of Object.entries(inputs)) {
      if (typeof value !== 'string') continue;
      const type = String(typeOf(comfyInputField(catalogue, class_type, name)));
      const isNumber = Object.hasOwn(NUMBER_TEXTS, type) && NUMBER_TEXTS[type]!.test(value);
      if (isNumber) inputs[name] = Number(value);
    }
  }
}

export function inspectPromptInputs(
  graph: ComfyPromptGraph,
  catalogue: NodeCatalogue,
  staged: readonly StagedInputValue[] = [],
): ComfyInputIssue[] {
  // Issues come node by node first, then those about sizes and those about slots, each for the
  // whole graph.
  const issues = Object.entries(graph).flatMap(([id, node]): ComfyInputIssue[] => {
    const type = classOf(node);
    const definition = definitionOf(catalogue, type);
    // Without a definition there is nothing to compare the inputs with, so the node gets this
    // single issue here.
    if (!definition) return [{ node_id: id, code: 'node_type_missing', class_type: type }];
    return [...unsupported(id, node, definition), ...unfilled(id, node, definition, staged)];
  });
  return [...issues, ...inspectIntegerInputs(graph, catalogue), ...inspectDynamicInputs(graph, catalogue)];
}

function unsupported(
  id: string,
  { class_type, inputs }: ComfyPromptGraph[string],
  definition: unknown,
): ComfyInputIssue[] {
  // Hidden inputs count as declared, so a graph that sets one is not reported. The spread makes a
  // new object, which lets the formats add to it below without touching the catalogue.
  const declared = {
    ...groupOf(definition, 'required'),
    ...groupOf(definition, 'optional'),
    ...groupOf(definition, 'hidden'),
  };
  // The chosen format of a film brings inputs of its own.
  const ofFormats = Object.entries(declared).flatMap(([name, field]) =>
    listOf(objectOf(optionsOf(field).formats)[String(inputs[name])]),
  );
  // A widget reads as [name, type, options]: ['crf', 'INT', {}] becomes declared.crf = ['INT',
  // {}]. One that has no type after its name is left out.
  for (const widget of ofFormats) {
    const [name, ...field] = listOf(widget);
    if (typeof name === 'string' && field.length > 0) declared[name] = field;
  }
  // A class that describes no inputs at all gives nothing to judge by, so its inputs pass instead
  // of all being reported.
  if (Object.keys(declared).length === 0) return [];
  // With a dynamic input "images", the name "images.image0" passes here. Whether image0 is a
  // proper slot is for inspectGroup to say.
  const groups = Object.keys(declared).filter((name) => DYNAMIC.test(textOf(typeOf(declared[name]))));
  return Object.keys(inputs)
    .filter((name) => !Object.hasOwn(declared, name) && !groups.some((group) => name.startsWith(`${group}.`)))
    .map((parameter) => ({ node_id: id, code: 'input_not_supported', class_type, parameter }));
}

function unfilled(
  id: string,
  { inputs }: ComfyPromptGraph[string],
  definition: unknown,
  staged: readonly StagedInputValue[],
): ComfyInputIssue[] {
  return Object.entries(groupOf(definition, 'required')).flatMap(([parameter, field]): ComfyInputIssue[] => {
    // An autogrow input is filled through its slots and not under its own name, so looking for
    // that name would report it wrongly.
    if (isComfyAutogrow(field)) return [];
    // Presence counts, not the value: an input that holds null is not missing, though it can still
    // fail as a choice.
    if (!Object.hasOwn(inputs, parameter)) {
      return [{ node_id: id, code: 'required_input_missing', parameter }];
    }
    const value = inputs[parameter];
    const choices = comfyInputChoices(field);
    // What a connection delivers is known only when the graph runs, so it can't be compared with
    // the list. The comparison is strict: the text "1" is not the number 1.
    if (!choices || isComfyConnection(value) || choices.includes(value)) return [];
    const upload = staged.find(
      (each) => each.node_id === id && each.parameter === parameter && each.value === value,
    );
    // "faces/a.png" and "a.png [output]" pass on an upload field without being listed. A bare
    // "a.png" has to be listed or staged.
    if (isUploadField(field) && UNLISTED_FILE.test(textOf(value))) return [];
    if (upload && (isUploadField(field) || upload.reviewedUploadKind)) return [];
    return [{ node_id: id, code: 'choice_unavailable', parameter, value }];
  });
}

/**
 * Limits that are not whole numbers are left out, and so is a step of 0 or less. An INT whose
 * options hold no limits yields an empty object, not undefined, so its value still goes through
 * onGrid.
 */
function integerConstraint(field: unknown): IntegerConstraint | undefined {
  const options = listOf(field)[1];
  if (typeOf(field) !== 'INT' || !isObject(options)) return undefined;
  const { min, max, step } = options;
  return {
    ...(isWholeNumber(min) && { min }),
    ...(isWholeNumber(max) && { max }),
    ...(isWholeNumber(step) && step > 0 && { step }),
  };
}

/** Of width and height only: other numbers are ComfyUI's to judge. */
export function inspectIntegerInputs(graph: ComfyPromptGraph, catalogue: NodeCatalogue): ComfyInputIssue[] {
  return Object.entries(graph).flatMap(([id, { class_type, inputs }]) => {
    if (!SIZES.some((size) => Object.hasOwn(inputs, size))) return [];
    const definition = definitionOf(catalogue, class_type);
    const fields = { ...groupOf(definition, 'required'), ...groupOf(definition, 'optional') };
    const issues = SIZES.flatMap((parameter): ComfyInputIssue[] => {
      const constraint = integerConstraint(fields[parameter]);
      const value = inputs[parameter];
      if (!constraint || !Object.hasOwn(inputs, parameter) || isComfyConnection(value)) return [];
      if (onGrid(value, constraint)) return [];
      // The first of the nearby values is suggested; if there is none, the issue goes without a
      // suggestion.
      const [suggestedValue] = nearby(Number(value), constraint);
      return [
        {
          node_id: id,
          code: 'integer_constraint_mismatch',
          class_type,
          parameter,
          value,
          ...constraint,
          ...(suggestedValue !== undefined && { suggestedValue }),
        },
      ];
    });
    // A pair is suggested only where both sides have INT options. One wrong side is enough for it,
    // and each issue of the node then carries the same pair.
    const [width, height] = SIZES.map((size) => integerConstraint(fields[size]));
    const suggestedDimensions =
      issues.length > 0 && width && height
        ? dimensionSuggestion(Number(inputs.width), Number(inputs.height), width, height)
        : undefined;
    if (!suggestedDimensions) return issues;
    const requestedDimensions = { width: inputs.width, height: inputs.height };
    return issues.map((issue) => ({ ...issue, requestedDimensions, suggestedDimensions }));
  });
}

/** Inputs that come in any number, as "<group>.<slot>". */
export function inspectDynamicInputs(graph: ComfyPromptGraph, catalogue: NodeCatalogue): ComfyInputIssue[] {
  return Object.entries(graph).flatMap(([id, node]) => {
    const definition = definitionOf(catalogue, node.class_type);
    const groups = ['required', 'optional'] as const;
    const isDynamic = (field: unknown) => isComfyAutogrow(field) && isObject(optionsOf(field).template);
    if (!groups.some((group) => Object.values(groupOf(definition, group)).some(isDynamic))) return [];
    const declared = { ...groupOf(definition, 'required'), ...groupOf(definition, 'optional') };
    return Object.entries(declared)
      .filter(([, field]) => isDynamic(field))
      .flatMap(([group, field]) =>
        inspectGroup(id, node, group, objectOf(optionsOf(field).template), declared),
      );
  });
}

/**
 * A template names its slots by a list, or by a prefix and a number that counts from 0. With the
 * prefix "image" and a max of 4, image0 to image3 are valid and image4 is not.
 */
function inspectGroup(
  id: string,
  { class_type, inputs }: ComfyPromptGraph[string],
  group: string,
  template: JsonObject,
  declared: JsonObject,
): ComfyInputIssue[] {
  const { prefix, min, max } = template;
  const names = Array.isArray(template.names) ? template.names : undefined;
  const numberOf = (slot: string) => {
    // With the prefix "image", "image12" gives 12, while "image" and "image_1" give undefined.
    const isSlot =
      typeof prefix === 'string' && slot.startsWith(prefix) && /^\d+$/.test(slot.slice(prefix.length));
    return isSlot ? Number(slot.slice((prefix as string).length)) : undefined;
  };
  // Leaves max aside on purpose of recognition only: a number that is too high still shows that a
  // slot was meant.
  const isCandidate = (slot: string) => (names ? names.includes(slot) : numberOf(slot) !== undefined);
  // NaN makes the comparison false, so a name without a number fails, and so does any numbered
  // slot when the template has no max.
  const isValid = (slot: string) =>
    names ? names.includes(slot) : (numberOf(slot) ?? Number.NaN) < Number(max ?? Number.NaN);
  const about = { node_id: id, class_type, group };
  const supplied = new Set<string>();
  const issues = Object.keys(inputs).flatMap((parameter): ComfyInputIssue[] => {
    // A slot written without its group, such as "image0" for "images.image0". If the class
    // declares an input of that very name, it is that input and no slot.
    if (!Object.hasOwn(declared, parameter) && isCandidate(parameter)) {
      return [{ ...about, code: 'dynamic_input_group_required', parameter }];
    }
    if (!parameter.startsWith(`${group}.`)) return [];
    const slot = parameter.slice(group.length + 1);
    if (!isValid(slot)) return [{ ...about, code: 'dynamic_input_name_invalid', parameter }];
    // Only valid slots are noted, so a misnamed one can't stand in for one that is required.
    supplied.add(slot);
    return [];
  });
  // The minimum binds only if the template's own input has required entries; otherwise no slot has
  // to be filled.
  const needsInputs = Object.keys(objectOf(objectOf(template.input).required)).length > 0;
  const least = needsInputs && Number.isSafeInteger(min) ? Math.max(0, min as number) : 0;
  // With a min of 2, the names a, b, c require a and b, and the prefix "image" requires image0 and
  // image1.
  const slots = names
    ? names.slice(0, least).map(String)
    : Array.from({ length: Math.min(least, MAX_SLOTS) }, (_, index) => `${textOf(prefix)}${index}`);
  // With neither names nor a prefix, no slot can be named, so none is reported as missing.
  const missing = (names || typeof prefix === 'string' ? slots : [])
    .filter((slot) => !supplied.has(slot))
    .map((slot) => ({ ...about, code: 'required_input_missing', parameter: `${group}.${slot}` }));
  return [...issues, ...missing];
}
