// The form in which ComfyUI takes a workflow: its nodes by id, each with literal inputs and links to outputs of others.
import { isWholeNumber, type JsonObject, objectOf, textOf } from '../json-values.ts';

export interface PromptNode {
  class_type: string;
  inputs: JsonObject;
  [more: string]: unknown;
}

export type ComfyPromptGraph = Record<string, PromptNode>;

/** The id of the other node, and the number of its output. */
export type PromptLink = [node: string | number, output: number];

export function isComfyConnection(value: unknown): value is PromptLink {
  if (!Array.isArray(value) || value.length !== 2) return false;
  return (typeof value[0] === 'string' || isWholeNumber(value[0])) && isWholeNumber(value[1]);
}

export const classOf = (node: unknown): string => textOf(objectOf(node).class_type);

/** The node that an input leads to, and all nodes before that. */
export function ancestorsOf(graph: ComfyPromptGraph, value: unknown): Set<string> {
  const found = new Set<string>();
  const ahead = [value];
  while (ahead.length > 0) {
    const link = ahead.pop();
    if (!isComfyConnection(link)) continue;
    const id = String(link[0]);
    if (found.has(id) || !Object.hasOwn(graph, id)) continue;
    found.add(id);
    ahead.push(...Object.values(objectOf(graph[id]?.inputs)));
  }
  return found;
}

/** Which of these nodes the samplers of a graph take for what is wanted. */
export function wantedTexts(graph: ComfyPromptGraph, texts: readonly string[]): Set<string> {
  const found = new Set<string>();
  const seen = new Set<string>();
  const ahead = Object.values(graph).map((node) => objectOf(node?.inputs).positive);
  while (ahead.length > 0) {
    const link = ahead.pop();
    if (!isComfyConnection(link)) continue;
    const id = String(link[0]);
    if (seen.has(id) || !Object.hasOwn(graph, id)) continue;
    seen.add(id);
    const inputs = objectOf(graph[id]?.inputs);
    if (texts.includes(id)) found.add(id);
    // What is not wanted passes through some nodes too, by an input of its own.
    else ahead.push(...(Object.hasOwn(inputs, 'positive') ? [inputs.positive] : Object.values(inputs)));
  }
  return found;
}
