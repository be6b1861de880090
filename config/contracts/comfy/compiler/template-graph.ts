// What all steps of a compilation do with a graph. Nothing here repairs a template: what doesn't fit is refused.
import { failure } from '../../failure.ts';
import { isCount, isObject, type JsonObject, objectOf } from '../../json-values.ts';
import {
  type ComfyPromptGraph,
  isComfyConnection,
  type PromptLink,
  type PromptNode,
} from '../prompt-graph.ts';

/** An input that leads to an output of another node. */
export type Link = [nodeId: string, output: number];

/** One input of a node of a known class. */
export interface InputTarget {
  readonly node_id: string;
  readonly class_type: string;
  readonly parameter: string;
}

export interface Consumer {
  readonly nodeId: string;
  readonly input: string;
  readonly link: PromptLink;
}

/** Model files as ComfyUI names them, by the role that they play. */
export type FilesByRole = Readonly<Record<string, readonly string[]>>;

export const MAX_NODES = 2000;
const NAME = /^[a-zA-Z_][a-zA-Z0-9_]*$/;
const RESERVED: readonly unknown[] = ['__proto__', 'constructor', 'prototype'];

export const isLink = (value: unknown): value is Link =>
  Array.isArray(value) && value.length === 2 && typeof value[0] === 'string' && isCount(value[1]);

export const isLinkTo = (value: unknown, nodeId: unknown, output = 0): boolean =>
  isLink(value) && value[0] === nodeId && value[1] === output;

/** What an input may be called. */
export const isInputName = (value: unknown): value is string =>
  typeof value === 'string' && NAME.test(value) && !RESERVED.includes(value);

export const nodeOf = (graph: ComfyPromptGraph, id: unknown): PromptNode | undefined =>
  typeof id === 'string' && Object.hasOwn(graph, id) ? graph[id] : undefined;

/** The node, when it is there and of the class. */
export function nodeOfClass(
  graph: ComfyPromptGraph,
  id: unknown,
  classType: unknown,
): PromptNode | undefined {
  const node = nodeOf(graph, id);
  return isObject(node) && node.class_type === classType && isObject(node.inputs) ? node : undefined;
}

/** An own copy of the nodes and their inputs. Values are shared: they are replaced, never changed. */
export function draftOf(graph: ComfyPromptGraph): ComfyPromptGraph {
  return Object.fromEntries(Object.entries(graph).map(([id, node]) => [id, copyOf(node)]));
}

const copyOf = (node: PromptNode): PromptNode => ({ ...node, inputs: { ...node.inputs } });

/** Finds the first fault of a graph: its size, a node, a link into nothing, a circle. */
export function assertGraph(graph: unknown): asserts graph is ComfyPromptGraph {
  const ids = isObject(graph) ? Object.keys(graph) : [];
  if (!isObject(graph) || ids.length < 1 || ids.length > MAX_NODES)
    throw failure('MODEL_TEMPLATE_GRAPH_INVALID');
  const onPath = new Set<string>();
  const done = new Set<string>();
  const visit = (id: string): void => {
    if (done.has(id)) return;
    if (onPath.has(id)) throw failure('MODEL_TEMPLATE_CYCLE');
    const node = objectOf(graph[id]);
    if (typeof node.class_type !== 'string' || !isObject(node.inputs)) {
      throw failure('MODEL_TEMPLATE_NODE_INVALID');
    }
    onPath.add(id);
    for (const value of Object.values(node.inputs)) {
      if (!isLink(value)) continue;
      if (!Object.hasOwn(graph, value[0])) throw failure('MODEL_TEMPLATE_DANGLING_CONNECTION');
      visit(value[0]);
    }
    onPath.delete(id);
    done.add(id);
  };
  ids.forEach(visit);
}

/** Every input that reads one of the nodes. */
export function consumersOf(graph: ComfyPromptGraph, nodeIds: ReadonlySet<string>): Consumer[] {
  const found: Consumer[] = [];
  for (const [nodeId, node] of Object.entries(graph)) {
    for (const [input, link] of Object.entries(objectOf(node?.inputs))) {
      if (isComfyConnection(link) && nodeIds.has(String(link[0]))) found.push({ nodeId, input, link });
    }
  }
  return found;
}

/** Copies of the nodes under other ids: links among them lead to the copies, links out of them stay. */
export function copySubgraph(
  graph: ComfyPromptGraph,
  nodeIds: readonly string[],
  idOf: (nodeId: string, index: number) => string,
): { ids: ReadonlyMap<string, string>; nodes: [id: string, node: PromptNode][] } {
  const ids = new Map(nodeIds.map((nodeId, index) => [nodeId, idOf(nodeId, index)]));
  const nodes = nodeIds.map((nodeId): [string, PromptNode] => {
    const node = graph[nodeId]!;
    const inputs = Object.fromEntries(
      Object.entries(node.inputs).map(([name, value]) => {
        const copy = isLink(value) ? ids.get(value[0]) : undefined;
        return [name, copy === undefined ? value : [copy, (value as Link)[1]]];
      }),
    );
    return [ids.get(nodeId)!, { ...node, inputs }];
  });
  return { ids, nodes };
}

/** Writes a value over one that the template holds already. */
export function writeLiteral(
  graph: ComfyPromptGraph,
  target: Partial<InputTarget>,
  value: unknown,
  code = 'MODEL_TEMPLATE_LITERAL_TARGET_INVALID',
): void {
  const inputs: JsonObject | undefined = nodeOfClass(graph, target.node_id, target.class_type)?.inputs;
  const { parameter } = target;
  const isOpen =
    inputs && typeof parameter === 'string' && Object.hasOwn(inputs, parameter) && !isLink(inputs[parameter]);
  if (!isOpen) throw failure(code);
  inputs[parameter] = structuredClone(value);
}

export const keyOf = (nodeId: unknown, parameter: unknown): string => JSON.stringify([nodeId, parameter]);
