// What a node's settings write into the graph of a workflow.
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import {
  ambiguousInput,
  findPromptTarget,
  hasInput,
  type WorkflowTextControl,
} from '../../../config/contracts/comfy/prompt-target.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { nodeOutputDimensions } from '../../media-actions/workflows/node-output-dimensions.ts';
import { resolvedWorkflowBinding } from '../../media-actions/workflows/workflow-bindings.ts';
import { singleWorkflowMediaInput } from '../../media-actions/workflows/workflow-inputs.ts';
import { workflowPrompt } from '../executor/generation-prompt.ts';

/**
 * Both ways of filling a workflow start from this. `kind` sets the default number of steps, and
 * `3d` gets no values in a graph that nobody has reviewed.
 */
interface Generated {
  readonly data: NodeData;
  readonly kind: string;
}

const FRAMES_PER_SECOND = 24;
/**
 * A lower bound for the plain count only; the grid has its own, 5.
 */
const FEWEST_FRAMES = 9;

/** Values for a workflow whose inputs were reviewed. */
export function reviewedInputValues(workflowId: string, { data, kind }: Generated): ComfyInputValue[] {
  const inputs = resolvedWorkflowBinding(workflowId)?.inputs;
  if (!inputs) {
    throw failure('MEDIA_WORKFLOW_BINDING_MISSING', { workflow: workflowId });
  }
  const values = requestValues(data, kind, workflowId);
  // Words are demanded only where an input of the binding takes them, so a workflow that merely
  // changes a medium runs without any.
  if (!values.prompt && inputs.some(({ value }) => value === 'prompt'))
    throw failure('MEDIA_PROMPT_REQUIRED');
  // Dimensions are worked out only if some input wants one of them.
  const size = inputs.some(({ value }) => value === 'width' || value === 'height')
    ? nodeOutputDimensions(data, kind, workflowId)
    : undefined;
  const all: JsonObject = { ...values, ...size };
  // Each input names the value it takes. A name that `all` lacks gives undefined, and the input
  // stays in the list.
  return inputs.map(({ node_id, parameter, value }) => ({ node_id, parameter, value: all[value] }));
}

function requestValues(data: NodeData, kind: string, workflowId: string) {
  // 0, an empty text and whatever isn't a number give the default, before any limit applies: a
  // weight of 0 becomes 0.65, not 0.05, while -1 becomes 0.05.
  const numberOf = (value: unknown, otherwise: number) => Number(value) || otherwise;
  const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));
  // `durationSeconds` goes before `duration`; only null or undefined lets the second one in.
  const seconds = numberOf(data.durationSeconds ?? data.duration, 5);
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

/**
 * Undefined for a workflow without a grid, which makes `framesOf` count plainly.
 */
const frameGridOf = (workflowId: string): unknown => objectOf(resolvedWorkflowBinding(workflowId)).frameGrid;

/** Some models take only certain numbers of frames. */
export function framesOf(seconds: number, grid?: unknown): number {
  const frames = Math.round(seconds * FRAMES_PER_SECOND);
  if (grid !== 'nimbra-17k+5') return Math.max(FEWEST_FRAMES, frames + 1);
  // The nearest count of the form 17k + 5: 2 seconds are 48 frames, 43 / 17 rounds to 3, and the
  // result is 56. `Math.max` keeps k from going below 0, so 5 is the least.
  return Math.max(0, Math.round((frames - 5) / 17)) * 17 + 5;
}

/** Values for a workflow that nobody has reviewed: only a single meaning counts, and nothing is guessed. */
export function foundInputValues(
  graph: unknown,
  { data, kind }: Generated,
  textControls: readonly WorkflowTextControl[] = [],
): ComfyInputValue[] {
  // Checked before the kind, so a broken graph is refused for `3d` too.
  if (!isObject(graph)) throw failure('MEDIA_WORKFLOW_GRAPH_INVALID');
  const prompt = workflowPrompt(data, kind);
  if (kind === '3d') return [];
  return [...wordsFor(graph, prompt, textControls), ...chosenSize(graph, data, kind)];
}

/** What only changes a medium has no place for words, and needs none. */
function wordsFor(
  graph: JsonObject,
  prompt: string,
  textControls: readonly WorkflowTextControl[],
): ComfyInputValue[] {
  // Without a prompt no place is looked for, so several possible places are no error then.
  const target = prompt ? findPromptTarget(graph, textControls) : undefined;
  if (target) return [{ ...target, value: prompt }];
  // Words without a place are dropped silently only if the graph has a single input for a medium.
  // Otherwise the run would ignore what was asked.
  if (prompt && !singleWorkflowMediaInput(graph)) throw failure('MEDIA_WORKFLOW_PROMPT_INPUT_NOT_FOUND');
  return [];
}

/** A workflow keeps its own size. What a card shows already, or was asked for elsewhere, is no wish for another one. */
function chosenSize(graph: JsonObject, data: NodeData, kind: string): ComfyInputValue[] {
  // Either of the two is enough for a wish; both sides are then written, as `nodeOutputDimensions`
  // gives them.
  const { width: across, height: down } = data.modelParameterIntent ?? {};
  if (across === undefined && down === undefined) return [];
  // A node with only one of the two inputs doesn't count as a place for a size.
  const sized = Object.entries(graph).filter(
    ([, node]) => hasInput(node, 'width') && hasInput(node, 'height'),
  );
  if (sized.length > 1) throw ambiguousInput('workflow_sizes_ambiguous');
  // No node or one is left here. With none, the wish has no place and nothing is written.
  return sized.flatMap(([node_id]) => {
    const { width, height } = nodeOutputDimensions(data, kind);
    return [
      { node_id, parameter: 'width', value: width },
      { node_id, parameter: 'height', value: height },
    ];
  });
}
