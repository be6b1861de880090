// Whether a graph still has the inputs that its binding writes into, and what a person's own values write there.
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import { classOf, isComfyConnection } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failure, finding } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { audioControlInputIssue } from '../../../config/contracts/models/audio-controls.ts';
import {
  audioControlValuesWellFormed,
  audioControlValueValid,
} from '../../../config/contracts/models/declared-controls.ts';
import type { MediaSourceRole } from '../../../config/contracts/models/media-products.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import {
  type ResolvedWorkflowBinding,
  type WorkflowControl,
  workflowControlKey,
} from './workflow-bindings.ts';

/**
 * The one place in a graph where connected media can go, as singleWorkflowMediaInput returns it.
 */
export interface WorkflowMediaInput {
  readonly node_id: string;
  readonly parameter: string;
  readonly kind: 'image' | 'audio' | 'video';
  readonly roles: readonly MediaSourceRole[];
}

/**
 * One shape for plain inputs, controls, sources and conditioning inputs. Whichever optional fields
 * an entry has decide which of the checks in checkInput apply to it.
 */
type BoundInput = { readonly node_id: string; readonly parameter: string } & Partial<WorkflowControl> & {
    readonly classType?: string;
    readonly kind?: string;
  };

const LOADERS = { image: 'LoadImage', audio: 'LoadAudio', video: 'LoadVideo' } as const;

/**
 * Throws at the first entry that no longer fits and returns nothing when all fit. It changes
 * nothing in the graph.
 */
export function checkWorkflowInputBindings(graph: unknown, binding: ResolvedWorkflowBinding): void {
  const prompt = requireGraph(graph);
  for (const bound of boundInputs(binding)) checkInput(prompt, bound);
}

/**
 * Absent lists count as empty, so a binding without controls or sources still gets its other
 * entries checked. The conditioning inputs of all media actions are included, whichever action
 * will run.
 */
function boundInputs(binding: ResolvedWorkflowBinding): readonly BoundInput[] {
  const { inputs = [], controls = [], source, sources = [], mediaActionCapabilities = {} } = binding;
  const conditioning = Object.values(mediaActionCapabilities).flatMap(
    ({ conditioningInputs = [] }) => conditioningInputs,
  );
  return [...inputs, ...controls, ...(source ? [source] : []), ...sources, ...conditioning];
}

function checkInput(graph: JsonObject, { node_id, parameter, control, classType, kind }: BoundInput): void {
  // Only own properties count, so an id that happens to match something inherited from
  // Object.prototype finds no node.
  const node = Object.hasOwn(graph, node_id) ? graph[node_id] : undefined;
  const inputs = objectOf(objectOf(node).inputs);
  const values = { node: node_id, input: parameter };
  const broken = (fault: string) =>
    failure('workflow_inputs_changed', { ...values, reason: finding(fault, values) });
  if (!Object.hasOwn(inputs, parameter)) throw broken('workflow_input_gone');
  const value = inputs[parameter];
  if (control) {
    if (isComfyConnection(value)) throw broken('workflow_input_linked');
    // The key is a hash of node id, class and parameter. Id and parameter are taken from the
    // binding here, so a different key means that the node now has another class than the one
    // declared.
    if (control.key !== workflowControlKey(node_id, classOf(node), parameter)) {
      throw broken('workflow_node_differs');
    }
    // A control that nobody sets writes nothing, and the graph's own number then runs. That number
    // must therefore be the default that the binding declares.
    if (value !== control.default) {
      throw broken('workflow_default_differs');
    }
  }
  if (classType !== undefined && classOf(node) !== classType) {
    throw broken('workflow_condition_differs');
  }
  // An entry with a kind is filled with a file, so its node must be a LoadImage whose input isn't
  // fed by another node.
  if (kind !== undefined && (classOf(node) !== LOADERS.image || isComfyConnection(value))) {
    throw broken('workflow_input_no_picture');
  }
}

/** What the node's own settings write into the graph; anything that the workflow doesn't offer is refused. */
export function workflowControlValues(
  { controls = [] }: Pick<ResolvedWorkflowBinding, 'controls'>,
  { mediaControls = {} }: NodeData,
): ComfyInputValue[] {
  // Without controls, empty settings pass and a single leftover setting is refused instead of
  // being dropped.
  if (controls.length === 0) {
    if (Object.keys(mediaControls).length > 0) throw failure('MEDIA_WORKFLOW_CONTROL_UNKNOWN');
    return [];
  }
  if (!audioControlValuesWellFormed(mediaControls)) throw failure('workflow_controls_invalid');
  const issue = audioControlInputIssue(
    { controls: mediaControls },
    { controls: controls.map(({ control }) => control) },
  );
  if (issue) throw new Error(issue);
  return controls.flatMap(({ node_id, parameter, control, integer }) => {
    const value = mediaControls[control.key];
    // An unset control is left out, and the graph keeps the value that it has.
    if (value === undefined) return [];
    const fits = audioControlValueValid(control, value) && (!integer || isOnIntegerGrid(control, value));
    if (!fits) throw failure('workflow_control_out_of_range', { label: control.label });
    return [{ node_id, parameter, value }];
  });
}

/**
 * Steps are counted from the minimum, not from zero: with minimum 1 and step 2, 3 fits as (3 - 1)
 * % 2 is 0, while 4 leaves 1 and is refused. Fractions fail before that, and a missing step counts
 * as 1.
 */
function isOnIntegerGrid(control: WorkflowControl['control'], value: unknown): boolean {
  if (!Number.isSafeInteger(value)) return false;
  if (control.type !== 'number') return true;
  return (Number(value) - control.minimum) % (control.step ?? 1) === 0;
}

/** Where connected media go into a graph that declares no binding. */
export function singleWorkflowMediaInput(graph: unknown): WorkflowMediaInput | undefined {
  const candidates = Object.entries(requireGraph(graph)).flatMap(([node_id, node]) =>
    Object.entries(objectOf(objectOf(node).inputs)).flatMap(([parameter, value]) => {
      const kind = (['image', 'audio', 'video'] as const).find((each) => classOf(node) === LOADERS[each]);
      // An input counts when its node is a loader, it is named after the loader's kind or `file`,
      // and no other node feeds it.
      const takesMedia = kind && (parameter === kind || parameter === 'file') && !isComfyConnection(value);
      const roles: MediaSourceRole[] = ['reference', 'first-frame'];
      return takesMedia ? [{ node_id, parameter, kind, roles }] : [];
    }),
  );
  // With several places nothing tells which one is meant, so it throws instead of taking the
  // first. No place at all gives undefined.
  if (candidates.length > 1) {
    throw failure('workflow_places_unclear');
  }
  return candidates[0];
}

function requireGraph(graph: unknown): JsonObject {
  if (!isObject(graph)) throw new Error('MEDIA_WORKFLOW_GRAPH_INVALID');
  return graph;
}
