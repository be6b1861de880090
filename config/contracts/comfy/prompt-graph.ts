// The form in which ComfyUI takes a workflow: its nodes by id, each with literal inputs and links to outputs of others.
import { isWholeNumber, type JsonObject, objectOf, textOf } from '../json-values.ts';
import * as s from '../schema.ts';

export interface PromptNode {
  class_type: string;
  inputs: JsonObject;
  [more: string]: unknown;
}

export type ComfyPromptGraph = Record<string, PromptNode>;

/** A graph that was stored. */
export const GRAPH: s.Schema<ComfyPromptGraph> = s.byName(
  s.record({ class_type: s.text, inputs: s.otherwise({}, s.object) }),
);

/** The id of the other node, and the number of its output. */
export type PromptLink = [node: string | number, output: number];

export function isComfyConnection(value: unknown): value is PromptLink {
  if (!Array.isArray(value) || value.length !== 2) return false;
  return (typeof value[0] === 'string' || isWholeNumber(value[0])) && isWholeNumber(value[1]);
}

export const classOf = (node: unknown): string => textOf(objectOf(node).class_type);

/** The node that an input leads to, and all nodes before that. */
export const ancestorsOf = (graph: ComfyPromptGraph, value: unknown): Set<string> =>
  reachedBy(graph, [value], Object.values);

/** Which of these nodes the samplers of a graph take for what is wanted. */
export function wantedTexts(graph: ComfyPromptGraph, texts: readonly string[]): Set<string> {
  const wanted = Object.values(graph).map((node) => objectOf(node?.inputs).positive);
  const reached = reachedBy(graph, wanted, (inputs, id) => {
    if (texts.includes(id)) return [];
    // What is not wanted passes through some nodes too, by an input of its own.
    return Object.hasOwn(inputs, 'positive') ? [inputs.positive] : Object.values(inputs);
  });
  return reached.intersection(new Set(texts));
}

/** The nodes that these inputs lead to, each of which says by which of its own inputs it goes on. */
export function reachedBy(
  graph: ComfyPromptGraph,
  from: readonly unknown[],
  onward: (inputs: JsonObject, id: string) => unknown[],
): Set<string> {
  const reached = new Set<string>();
  const ahead = [...from];
  while (ahead.length > 0) {
    const link = ahead.pop();
    if (!isComfyConnection(link)) continue;
    const id = String(link[0]);
    if (reached.has(id) || !Object.hasOwn(graph, id)) continue;
    reached.add(id);
    ahead.push(...onward(objectOf(graph[id]?.inputs), id));
  }
  return reached;
}
