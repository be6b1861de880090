/*
 * The settings of a workflow that declares none: ComfyUI says what each input of its nodes takes. Numbers, choices and
 * switches become controls; model files, links, and what every node of the canvas holds by itself do not.
 */
import { comfyInputChoices } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { ancestorsOf, type ComfyPromptGraph, classOf } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  type AudioControlDefinition,
  audioControlValueValid,
  MAX_CHOICES,
} from '../../../config/contracts/models/declared-controls.ts';
import { validateMediaCapabilities } from '../../../config/contracts/models/media-controls.ts';
import { graphControlKeys, type WorkflowControl } from '../../media-actions/workflows/workflow-bindings.ts';
import type { WorkflowMediaInput } from '../../media-actions/workflows/workflow-inputs.ts';
import { apiNodesOf } from '../workflow-graph/api-prompt.ts';
import { parseComfyWorkflowGraph, workflowApiPrompt } from '../workflow-graph/workflow-graph.ts';

export interface WorkflowParameterBinding {
  readonly inputs: readonly never[];
  readonly controls: readonly WorkflowControl[];
  /** Where connected media go. */
  readonly source?: WorkflowMediaInput;
}

interface Field {
  readonly nodeId: string;
  readonly classType: string;
  readonly parameter: string;
  readonly value: unknown;
  /** The input as ComfyUI describes it, and its options. */
  readonly spec: unknown;
  readonly options: JsonObject;
  readonly nodeLabel: string;
}

const MAX_CONTROLS = 16;
const MAX_LABEL = 80;
const MAX_NODE_LABEL = 32;
const MAX_TEXT = 1000;
/** The canvas has its own places for them. */
const OF_THE_CANVAS = ['prompt', 'text', 'tags', 'negative', 'negative_prompt', 'filename_prefix'];
const SIDES: Readonly<Record<string, string>> = { width: '宽度', height: '高度' };
const LOADER = /loader|loadimage|loadaudio|loadvideo/i;
const MODEL_FILE = /[/\\]|\.(?:safetensors|gguf|ckpt|pth|pt|bin)$/i;
const MEDIA = ['image', 'audio', 'video'] as const;

const promptOf = (workflow: unknown) => apiNodesOf(workflowApiPrompt(parseComfyWorkflowGraph(workflow)));

/** Of which nodes ComfyUI has to tell. */
export const nodeTypesOf = (workflow: unknown): string[] => [
  ...new Set(Object.values(promptOf(workflow)).map(classOf)),
];

/**
 * Keeps the nodes that feed an output node, turns their literal inputs into controls and at most
 * one upload into `source`. Everything that cannot be bound unambiguously ends in a thrown
 * failure, not in a partial binding.
 */
export function workflowParameterBinding(workflow: unknown, objectInfo: unknown): WorkflowParameterBinding {
  const prompt = promptOf(workflow);
  if (!isObject(objectInfo)) throw failure('workflow_definitions_missing');
  // The own-property check matters because class names come from the workflow: one called
  // "constructor" would otherwise find something inherited by `objectInfo`.
  const definitionOf = (id: string) => {
    const type = classOf(prompt[id]);
    return Object.hasOwn(objectInfo, type) ? objectOf(objectInfo[type]) : undefined;
  };
  const ids = Object.keys(prompt);
  const outputs = ids.filter((id) => definitionOf(id)?.output_node === true);
  if (outputs.length === 0) throw failure('workflow_outputs_unknown');
  const feeding = new Set(
    outputs.flatMap((id) =>
      Object.values(objectOf(prompt[id]?.inputs)).flatMap((value) => [...ancestorsOf(prompt, value)]),
    ),
  );
  // Output nodes are left out themselves, so what they hold becomes no setting, and neither does a
  // node whose result reaches no output.
  const counted = ids.filter((id) => feeding.has(id) && !outputs.includes(id));
  const fields = counted.flatMap((id) => fieldsOf(prompt, id, definitionOf(id)));

  const keyOf = graphControlKeys(prompt);
  const controls = fields.flatMap((field) => controlOf(field, keyOf(field.nodeId, field.parameter)));
  // Checked before the list is cut to `MAX_CONTROLS`, so two equal keys fail even if one of them
  // would have been cut away.
  if (new Set(controls.map(({ control }) => control.key)).size !== controls.length) {
    throw failure('workflow_settings_alike');
  }
  // A node without a definition yields no fields. That is tolerated while other nodes give
  // controls; with none at all, the unknown node may be the reason, so an empty binding would
  // mislead.
  if (controls.length === 0 && !counted.every(definitionOf)) {
    throw failure('workflow_nodes_unknown');
  }
  // Sorting has to come before the cut: width and height lead the order and so survive it.
  const kept = controls.sort(byPlace).slice(0, MAX_CONTROLS);

  const sources = fields.flatMap(sourceOf);
  // Connected media can go to one place only. Two upload inputs leave no rule for choosing between
  // them.
  if (sources.length > 1) {
    throw failure('workflow_uploads_ambiguous');
  }
  return { inputs: [], controls: kept, ...(sources[0] && { source: sources[0] }) };
}

/** What can be set before ComfyUI has told of its nodes: it takes any size. */
export function workflowSizeControls(workflow: unknown): AudioControlDefinition[] {
  const prompt = promptOf(workflow);
  const keyOf = graphControlKeys(prompt);
  // Written as ComfyUI writes an input, a type and then its options, so that `fieldsOf` and
  // `controlOf` serve here too. A literal width of 1024 becomes an integer control from 1 to 16384
  // in steps of 1; a linked one gives none.
  const side = ['INT', { min: 1, max: 16_384 }];
  const definition = { input: { required: { width: side, height: side } } };
  return Object.keys(prompt)
    .flatMap((id) => fieldsOf(prompt, id, definition))
    .flatMap((field) => controlOf(field, keyOf(field.nodeId, field.parameter)))
    .sort(byPlace)
    .slice(0, MAX_CONTROLS)
    .map(({ control }) => control);
}

/**
 * Sides come before all other settings, then node ids decide, then parameter names. Ids are
 * compared as text, so node "10" comes before node "9".
 */
function byPlace(one: WorkflowControl, other: WorkflowControl): number {
  const order = (left: string, right: string) => (left < right ? -1 : Number(left > right));
  const isSide = ({ parameter }: WorkflowControl) => Object.hasOwn(SIDES, parameter);
  if (isSide(one) !== isSide(other)) return isSide(one) ? -1 : 1;
  // The width is said first.
  if (isSide(one) && one.node_id === other.node_id) return order(other.parameter, one.parameter);
  return order(one.node_id, other.node_id) || order(one.parameter, other.parameter);
}

/**
 * Lists the literal inputs of one node that its definition knows. Without a definition there are
 * no specs, hence no fields.
 */
function fieldsOf(prompt: ComfyPromptGraph, nodeId: string, definition: JsonObject | undefined): Field[] {
  const node = prompt[nodeId]!;
  const { required, optional } = objectOf(definition?.input);
  // The required inputs are spread last, so their description wins if a name stands in both
  // groups.
  const specs = { ...objectOf(optional), ...objectOf(required) };
  const named = [objectOf(node._meta).title, definition?.display_name, node.class_type].find(isNonBlank);
  const nodeLabel = plain(named ?? '', MAX_NODE_LABEL);
  // An array as a value is a link to another node's result, which nobody can set by hand.
  return Object.entries(objectOf(node.inputs))
    .filter(([name, value]) => Object.hasOwn(specs, name) && !Array.isArray(value))
    .filter(([name]) => !OF_THE_CANVAS.includes(name))
    .map(([parameter, value]) => ({
      nodeId,
      classType: node.class_type,
      parameter,
      value,
      nodeLabel,
      spec: specs[parameter],
      options: objectOf(listOf(specs[parameter])[1]),
    }));
}

/**
 * The second trim removes a space that the cut may leave at the end: "ab cd" cut to 3 is "ab ",
 * then "ab".
 */
const plain = (text: string, length: number): string =>
  text
    .replaceAll(/\p{Cc}/gu, '')
    .trim()
    .slice(0, length)
    .trim();

const uploadKind = ({ options }: Field) => MEDIA.find((kind) => options[`${kind}_upload`] === true);

function sourceOf(field: Field): WorkflowMediaInput[] {
  const kind = uploadKind(field);
  const { nodeId: node_id, parameter } = field;
  return kind ? [{ node_id, parameter, kind, roles: ['reference', 'first-frame'] }] : [];
}

/**
 * Gives a list of one control or none, for `flatMap`. Upload inputs are refused here because
 * `sourceOf` takes them.
 */
function controlOf(field: Field, key: string): WorkflowControl[] {
  const { nodeId: node_id, classType, parameter, value, options, nodeLabel } = field;
  if (uploadKind(field) || options.forceInput === true || LOADER.test(classType)) return [];
  const type = typeOf(field);
  if (!type) return [];
  const control = {
    key,
    // The only size of a workflow is that of what it makes.
    label:
      key === parameter
        ? SIDES[parameter]
        : plain(`${nodeLabel} · ${textOf(options.display_name) || parameter}`, MAX_LABEL),
    ...type,
    default: value,
  } as AudioControlDefinition;
  // The workflow's present value is the default, so it must satisfy the control's own limits. A
  // value that does not costs the control; it is not corrected.
  if (!audioControlValueValid(control, value) || !isDeclarable(control)) return [];
  return [{ node_id, parameter, control, ...('integer' in type && { integer: true }) }];
}

/** One odd input costs its own control, not all of them. */
function isDeclarable(control: AudioControlDefinition): boolean {
  try {
    return validateMediaCapabilities({ controls: [control] }, 'image') !== undefined;
  } catch {
    return false;
  }
}

/**
 * Choices are looked at before the named types. `undefined` means that the input gets no control.
 */
function typeOf({ spec, options, value }: Field): JsonObject | undefined {
  const choices = comfyInputChoices(spec);
  if (choices) {
    // One unfit choice, or too many of them, drops the whole input; the list is not shortened to
    // the fit ones.
    const isOffered =
      choices.length >= 1 &&
      choices.length <= MAX_CHOICES &&
      choices.every((choice) => isPlainChoice(choice));
    return isOffered
      ? { type: 'select', options: choices.map((choice) => ({ value: choice, label: choice })) }
      : undefined;
  }
  switch (listOf(spec)[0]) {
    case 'INT':
      return Number.isSafeInteger(value) ? numberType(options, 1, { integer: true }) : undefined;
    case 'FLOAT':
      return numberType(options, 0.1);
    case 'BOOLEAN':
      return { type: 'boolean' };
    case 'STRING': {
      const { maxLength } = options;
      // A declared length can only lower the limit: 200 stays 200, 5000 becomes 1000.
      return {
        type: 'text',
        maxLength: isFiniteNumber(maxLength) ? Math.min(maxLength, MAX_TEXT) : MAX_TEXT,
      };
    }
  }
  return undefined;
}

/**
 * "euler" passes; "base.safetensors" and "folder/base" count as model files.
 */
const isPlainChoice = (choice: unknown): boolean =>
  isNonBlank(choice) && choice.length <= MAX_LABEL && !MODEL_FILE.test(textOf(choice));

/**
 * Limits are clamped to the safe integers: a maximum of 18446744073709551615, as seeds may have,
 * becomes 9007199254740991. A range needs room for one step, so 0 to 0.05 with the usual 0.1 gives
 * no control. A step that is not a number fails the comparisons as well.
 */
function numberType(options: JsonObject, usualStep: number, more: JsonObject = {}): JsonObject | undefined {
  const bounded = (value: unknown, otherwise: number) =>
    isFiniteNumber(value)
      ? Math.min(Math.max(value, Number.MIN_SAFE_INTEGER), Number.MAX_SAFE_INTEGER)
      : otherwise;
  const minimum = bounded(options.min, Number.MIN_SAFE_INTEGER);
  const maximum = bounded(options.max, Number.MAX_SAFE_INTEGER);
  const step = options.step === undefined ? usualStep : Number(options.step);
  const isRange = maximum > minimum && step > 0 && step <= maximum - minimum;
  return isRange ? { type: 'number', minimum, maximum, step, ...more } : undefined;
}
