// Where a workflow takes the words for what is to be made. Only a single meaning counts, and nothing is guessed.
import { failure, finding } from '../failure.ts';
import { isNonEmptyText, isText, type JsonObject, objectOf } from '../json-values.ts';
import {
  ancestorsOf,
  type ComfyPromptGraph,
  classOf,
  isComfyConnection,
  wantedTexts,
} from './prompt-graph.ts';
import { isFileInput, isRunningInput } from './running-inputs.ts';

/** An input of one of the workflow's nodes that takes a text. */
export interface WorkflowTextControl {
  readonly node_id: string;
  readonly parameter: string;
}

type Candidate = readonly [id: string, node: unknown];

const PROMPTS = ['prompt', 'text', 'tags'];
const MEDIA = ['image', 'images', 'audio', 'video'];

export function promptTarget(
  graph: JsonObject,
  textControls: readonly WorkflowTextControl[] = [],
): WorkflowTextControl {
  const found = findPromptTarget(graph, textControls);
  if (!found) throw notFound();
  return found;
}

/** The controls are texts that the workflow declares as such that people may write. */
export function findPromptTarget(
  graph: JsonObject,
  textControls: readonly WorkflowTextControl[] = [],
): WorkflowTextControl | undefined {
  const nodes = Object.entries(graph);
  const prompts = nodes.filter(([, node]) => hasInput(node, 'prompt'));
  const encoders = nodes.filter(
    ([, node]) =>
      /textencode|prompt/i.test(classOf(node)) && (hasInput(node, 'text') || hasInput(node, 'tags')),
  );
  const candidates = prompts.length > 0 ? prompts : encoders;
  const [candidate] = candidates;
  const single = candidates.length > 1 ? wantedOf(graph, candidates) : candidate;
  if (single) {
    const [node_id, node] = single;
    return textBehind(graph, node_id, PROMPTS.find((name) => hasInput(node, name)) ?? 'prompt');
  }
  const [control, ...others] = textControls;
  if (!candidate && control && others.length === 0 && isNonEmptyText(control.node_id)) {
    return { node_id: control.node_id, parameter: control.parameter };
  }
  if (candidate) throw ambiguousInput('workflow_prompts_ambiguous');
  return undefined;
}

/** Where another node brings the words, they are written there: a link stays as it is. Nowhere if a medium says them. */
function textBehind(graph: JsonObject, node_id: string, parameter: string): WorkflowTextControl | undefined {
  const given = inputsOf(graph[node_id])[parameter];
  if (!isComfyConnection(given)) return { node_id, parameter };
  const makers = [...ancestorsOf(graph as ComfyPromptGraph, given)];
  if (makers.some((id) => MEDIA.some((medium) => hasInput(graph[id], medium)))) return undefined;
  const texts = makers.flatMap((id) =>
    Object.entries(inputsOf(graph[id])).flatMap(([name, value]) =>
      isText(value) && !isFileInput(name) && !isRunningInput(name) ? { node_id: id, parameter: name } : [],
    ),
  );
  const named = texts.filter(({ parameter: name }) => PROMPTS.includes(name));
  const [text, ...others] = named.length > 0 ? named : texts;
  if (others.length > 0) throw ambiguousInput('workflow_prompts_ambiguous');
  if (!text) throw notFound();
  return text;
}

/** One text says what is wanted, the other what is not: the sampler's links tell which is which. */
function wantedOf(graph: JsonObject, candidates: readonly Candidate[]): Candidate | undefined {
  const ids = candidates.map(([id]) => id);
  const [wanted, ...others] = wantedTexts(graph as ComfyPromptGraph, ids);
  return others.length === 0 ? candidates.find(([id]) => id === wanted) : undefined;
}

const inputsOf = (node: unknown): JsonObject => objectOf(objectOf(node).inputs);

export const hasInput = (node: unknown, parameter: string): boolean =>
  Object.hasOwn(inputsOf(node), parameter);

const notFound = () => failure('MEDIA_WORKFLOW_PROMPT_INPUT_NOT_FOUND');

export const ambiguousInput = (fault: string) =>
  failure('MEDIA_WORKFLOW_INPUT_AMBIGUOUS', { reason: finding(fault) });
