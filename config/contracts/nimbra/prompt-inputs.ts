// Where a workflow hands the maker's video model its prompts.
import {
  ancestorsOf,
  type ComfyPromptGraph,
  classOf,
  isComfyConnection,
  type PromptNode,
} from '../comfy/prompt-graph.ts';
import { isText, type JsonObject, objectOf, textOf } from '../json-values.ts';
import type { NimbraPromptMode } from './prompt-format.ts';

export interface NimbraPromptInput {
  /** Of the node. */
  readonly id: string;
  readonly prompt: string;
  readonly mode: NimbraPromptMode;
}

/** A connected card that feeds an input when the workflow runs. */
export interface PromptSourceBinding {
  readonly node_id: string;
  readonly parameter: string;
}

const MODES: Readonly<Record<string, NimbraPromptMode>> = {
  OrvexNimbraImageToVideo: 'base',
  OrvexNimbraReferenceToVideo: 'ref',
};
const TEXTS = ['value', 'text', 'string', 'prompt'];

/** Those that a film depends on; of a graph without one, all. */
export function findNimbraPromptInputs(
  given: unknown,
  sourceBindings: readonly PromptSourceBinding[] = [],
): NimbraPromptInput[] {
  const graph = objectOf(given) as ComfyPromptGraph;
  const nodes = Object.entries(graph);
  if (!nodes.some(([, node]) => Object.hasOwn(MODES, classOf(node)))) return [];
  const linked = new Set(
    nodes.flatMap(([, node]) =>
      Object.values(objectOf(node?.inputs)).flatMap((value) =>
        isComfyConnection(value) ? [String(value[0])] : [],
      ),
    ),
  );
  const films = nodes.filter(
    ([id, node]) =>
      classOf(node) === 'VHS_VideoCombine' || (classOf(node) === 'CreateVideo' && linked.has(id)),
  );
  const used = new Set(films.flatMap(([id]) => [...ancestorsOf(graph, [id, 0])]));
  const isFed = (id: string) =>
    sourceBindings.some(({ node_id, parameter }) => node_id === id && parameter === 'prompt');
  return nodes.flatMap(([id, node]) => {
    const kind = classOf(node);
    if (!Object.hasOwn(MODES, kind) || (films.length > 0 && !used.has(id)) || isFed(id)) return [];
    const prompt = writtenIn(graph, node);
    return prompt === undefined ? [] : [{ id, prompt, mode: MODES[kind]! }];
  });
}

/** A text may come from a node of its own. One that is put together while the workflow runs can't be read before. */
function writtenIn(graph: ComfyPromptGraph, { inputs }: PromptNode): string | undefined {
  const prompt: unknown = objectOf(inputs).prompt;
  if (!isComfyConnection(prompt)) return textOf(prompt);
  const source: JsonObject = objectOf(graph[String(prompt[0])]?.inputs);
  const texts = TEXTS.flatMap((name) => (isText(source[name]) ? [source[name]] : []));
  return texts.length === 1 ? texts[0] : undefined;
}
