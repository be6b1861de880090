// What a node's settings write into the graph of a workflow.
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import { type ComfyPromptGraph, classOf, wantedTexts } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failure, finding } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { nodeOutputDimensions } from '../../media-actions/workflows/node-output-dimensions.ts';
import { resolvedWorkflowBinding } from '../../media-actions/workflows/workflow-bindings.ts';
import { workflowPrompt } from '../executor/generation-prompt.ts';

interface Generated {
  readonly data: NodeData;
  readonly kind: string;
}

/** A text that the workflow declares as one that people may write. */
export interface WorkflowTextControl {
  readonly node_id: string;
  readonly parameter: string;
}

type Candidate = readonly [id: string, node: unknown];

/**
 * In order of preference: a node that has both text and tags is written to at text.
 */
const PROMPTS = ['prompt', 'text', 'tags'];
const FRAMES_PER_SECOND = 24;
const FEWEST_FRAMES = 9;

/** Values for a workflow whose inputs were reviewed. */
export function reviewedInputValues(workflowId: string, { data, kind }: Generated): ComfyInputValue[] {
  // The binding lists which parameter of which node takes which named value. All values are worked
  // out first and then looked up by those names.
  const inputs = resolvedWorkflowBinding(workflowId)?.inputs;
  if (!inputs) {
    throw failure('MEDIA_WORKFLOW_BINDING_MISSING', { workflow: workflowId });
  }
  const values = requestValues(data, kind, workflowId);
  // An empty prompt is an error only if the workflow has a place for one.
  if (!values.prompt && inputs.some(({ value }) => value === 'prompt'))
    throw failure('MEDIA_PROMPT_REQUIRED');
  // Worked out only for a workflow that asks for a width or a height.
  const size = inputs.some(({ value }) => value === 'width' || value === 'height')
    ? nodeOutputDimensions(data, kind, workflowId)
    : undefined;
  const all: JsonObject = { ...values, ...size };
  return inputs.map(({ node_id, parameter, value }) => ({ node_id, parameter, value: all[value] }));
}

function requestValues(data: NodeData, kind: string, workflowId: string) {
  // Whatever gives no number, and 0 as well, falls back to the default: '12' becomes 12, while 0
  // and an empty field take the default.
  const numberOf = (value: unknown, otherwise: number) => Number(value) || otherwise;
  const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));
  const seconds = numberOf(data.durationSeconds ?? data.duration, 5);
  // Numbers out of range are moved to the nearest limit and not refused: 70 steps become 50, and a
  // denoise of 2 becomes 1. Unset steps are 4 for an image and 8 for other kinds.
  return {
    prompt: workflowPrompt(data, kind),
    negativePrompt: data.negativePrompt ?? '',
    length: framesOf(seconds, frameGridOf(workflowId)),
    steps: Math.round(within(numberOf(data.steps, kind === 'image' ? 4 : 8), 1, 50)),
    seed: seedAskedFor(data),
    duration: within(numberOf(data.duration, 5), 1, 60),
    denoise: within(numberOf(data.ipAdapterWeight, 0.65), 0.05, 1),
  };
}

/** For a 0 the server draws one. */
export const seedAskedFor = ({ seed }: NodeData): number => Math.round(Math.max(0, Number(seed) || 0));

const frameGridOf = (workflowId: string): unknown => objectOf(resolvedWorkflowBinding(workflowId)).frameGrid;

/** Some models take only certain numbers of frames. */
export function framesOf(seconds: number, grid?: unknown): number {
  // Five seconds are 120 frames. Without the grid that gives 121, and never fewer than 9. On the
  // grid only 5, 22, 39 and so on are allowed: (120 - 5) / 17 is 6.76, rounded to 7, which gives 7
  // * 17 + 5 = 124. A very short time still gives 5.
  const frames = Math.round(seconds * FRAMES_PER_SECOND);
  if (grid !== 'nimbra-17k+5') return Math.max(FEWEST_FRAMES, frames + 1);
  return Math.max(0, Math.round((frames - 5) / 17)) * 17 + 5;
}

/** Values for a workflow that nobody has reviewed: only a single meaning counts, and nothing is guessed. */
export function foundInputValues(
  graph: unknown,
  { data, kind }: Generated,
  textControls: readonly WorkflowTextControl[] = [],
): ComfyInputValue[] {
  if (!isObject(graph)) throw failure('MEDIA_WORKFLOW_GRAPH_INVALID');
  const prompt = workflowPrompt(data, kind);
  // With nothing to write the graph isn't searched, so an ambiguous one raises no error here.
  if (kind === '3d' || !prompt) return [];
  const target = promptTarget(graph, textControls);
  // Both are needed: a node with only a width doesn't count as the place for the size.
  const sized = Object.entries(graph).filter(([, node]) => has(node, 'width') && has(node, 'height'));
  // Two places for a size might mean different things, so none is picked. Having none is fine: the
  // workflow then keeps its own size.
  if (sized.length > 1) throw ambiguous('workflow_sizes_ambiguous');
  const values: ComfyInputValue[] = [{ ...target, value: prompt }];
  for (const [node_id] of sized) {
    const { width, height } = nodeOutputDimensions(data, kind);
    values.push(
      { node_id, parameter: 'width', value: width },
      { node_id, parameter: 'height', value: height },
    );
  }
  return values;
}

function promptTarget(graph: JsonObject, textControls: readonly WorkflowTextControl[]): WorkflowTextControl {
  const nodes = Object.entries(graph);
  // An input named prompt is the clearest sign. Nodes with text or tags are considered only if no
  // node has one, and only if their class also speaks of text encoding or prompts.
  const prompts = nodes.filter(([, node]) => has(node, 'prompt'));
  const encoders = nodes.filter(
    ([, node]) => /textencode|prompt/i.test(classOf(node)) && (has(node, 'text') || has(node, 'tags')),
  );
  const candidates = prompts.length > 0 ? prompts : encoders;
  const [candidate] = candidates;
  // A single candidate is taken as it is; among several the sampler's links must decide.
  const single = candidates.length > 1 ? wantedOf(graph, candidates) : candidate;
  if (single) {
    const [node_id, node] = single;
    return { node_id, parameter: PROMPTS.find((name) => has(node, name)) ?? 'prompt' };
  }
  const [control, ...others] = textControls;
  // A declared text control helps only when the graph shows no candidate at all and exactly one
  // control is declared. It doesn't settle a choice between candidates, which stays ambiguous.
  if (!candidate && control && others.length === 0 && isNonEmptyText(control.node_id)) {
    return { node_id: control.node_id, parameter: control.parameter };
  }
  if (candidate) throw ambiguous('workflow_prompts_ambiguous');
  throw failure('MEDIA_WORKFLOW_PROMPT_INPUT_NOT_FOUND');
}

/** One text says what is wanted, the other what is not: the sampler's links tell which is which. */
function wantedOf(graph: JsonObject, candidates: readonly Candidate[]): Candidate | undefined {
  const ids = candidates.map(([id]) => id);
  const [wanted, ...others] = wantedTexts(graph as ComfyPromptGraph, ids);
  // Several wanted texts give no answer, and neither does none, since no candidate has an
  // undefined id. promptTarget then reports the ambiguity.
  return others.length === 0 ? candidates.find(([id]) => id === wanted) : undefined;
}

/**
 * Asks only whether the input is there, so an empty text or a link from another node counts too.
 */
const has = (node: unknown, parameter: string) => Object.hasOwn(objectOf(objectOf(node).inputs), parameter);

const ambiguous = (fault: string) => failure('MEDIA_WORKFLOW_INPUT_AMBIGUOUS', { reason: finding(fault) });
