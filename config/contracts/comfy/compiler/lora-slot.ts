// The place in a template where LoRAs go. The node there is a pattern: a run has a copy of it for each LoRA, or none.
import { failure } from '../../failure.ts';
import { isCount, isObject, type JsonObject, listOf, objectOf } from '../../json-values.ts';
import type { ComfyPromptGraph, PromptNode } from '../prompt-graph.ts';
import {
  assertGraph,
  consumersOf,
  type InputTarget,
  isLink,
  keyOf,
  type Link,
  nodeOf,
  nodeOfClass,
  writeLiteral,
} from './template-graph.ts';

export interface LoraSlot {
  readonly node_id: string;
  readonly class_type: string;
  readonly fileParameter: string;
  readonly strengthBindings?: readonly { readonly controlId: string; readonly parameter: string }[];
  readonly streams: readonly { readonly input: string; readonly output: number }[];
  /** For a template without the node: what to put in, and who reads it then. */
  readonly insertion?: {
    readonly prototype: PromptNode;
    readonly targets: readonly (InputTarget & { readonly output: number })[];
  };
}

/** By output of the slot: what feeds that stream now. */
export type Tails = Map<number, Link>;

export function inspectComfyModelProductLoraSlot(
  graph: ComfyPromptGraph,
  slot: LoraSlot,
): { prototype: PromptNode; tails: Tails } {
  const { node_id: nodeId, class_type: classType, streams } = slot;
  const prototype = nodeOfClass(graph, nodeId, classType);
  const outputs = listOf(streams).map((stream) => objectOf(stream).output);
  if (!prototype || outputs.length === 0 || new Set(outputs).size !== outputs.length) {
    throw failure('MODEL_TEMPLATE_LORA_SLOT_INVALID');
  }
  const tails: Tails = new Map();
  for (const { input, output } of streams) {
    const feed = Object.hasOwn(prototype.inputs, input) ? prototype.inputs[input] : undefined;
    if (!isLink(feed) || feed[0] === nodeId || !isCount(output)) {
      throw failure('MODEL_TEMPLATE_LORA_STREAM_INVALID');
    }
    tails.set(output, [...feed]);
  }
  if (consumersOf(graph, new Set([nodeId])).some(({ link }) => !tails.has(link[1]))) {
    throw failure('MODEL_TEMPLATE_LORA_OUTPUT_UNMAPPED');
  }
  return { prototype, tails };
}

/** Takes the slot out of the graph: whoever read it reads the tails. */
export function removeComfyModelProductLoraSlot(
  graph: ComfyPromptGraph,
  slot: LoraSlot,
  tails: Tails = inspectComfyModelProductLoraSlot(graph, slot).tails,
): void {
  delete graph[slot.node_id];
  for (const { nodeId, input, link } of consumersOf(graph, new Set([slot.node_id]))) {
    graph[nodeId]!.inputs[input] = [...tails.get(link[1])!];
  }
}

/** Puts the slot's node into a template that lacks it, where the template says. */
export function prepareComfyModelProductLoraSlot(graph: ComfyPromptGraph, slot: LoraSlot): ComfyPromptGraph {
  if (!slot.insertion) return graph;
  const { prototype, targets } = slot.insertion;
  const isInsertion =
    nodeOf(graph, slot.node_id) === undefined &&
    isObject(prototype) &&
    prototype.class_type === slot.class_type &&
    isObject(prototype.inputs) &&
    listOf(targets).length > 0;
  if (!isInsertion) throw failure('MODEL_TEMPLATE_LORA_INSERTION_INVALID');
  const seen = new Set<string>();
  for (const target of targets) {
    const stream = slot.streams.find(({ output }) => output === target.output);
    const inputs: JsonObject = nodeOfClass(graph, target.node_id, target.class_type)?.inputs ?? {};
    const upstream = stream && prototype.inputs[stream.input];
    const read = inputs[target.parameter];
    const isTaken = isLink(upstream) && isLink(read) && upstream[0] === read[0] && upstream[1] === read[1];
    const key = keyOf(target.node_id, target.parameter);
    if (!isTaken || seen.has(key)) throw failure('MODEL_TEMPLATE_LORA_INSERTION_TARGET_INVALID');
    seen.add(key);
  }
  graph[slot.node_id] = structuredClone(prototype);
  for (const { node_id: nodeId, parameter, output } of targets) {
    graph[nodeId]!.inputs[parameter] = [slot.node_id, output];
  }
  assertGraph(graph);
  return graph;
}

/** Writes the file and the strengths of one LoRA into a loader. */
export function bindComfyModelProductLora(
  graph: ComfyPromptGraph,
  { node_id: slotId, class_type, fileParameter, strengthBindings = [] }: LoraSlot,
  { strengths = {} }: { readonly strengths?: JsonObject },
  fileName: string,
  nodeId = slotId,
): void {
  const write = (parameter: string, value: unknown) =>
    writeLiteral(graph, { node_id: nodeId, class_type, parameter }, value);
  write(fileParameter, fileName);
  for (const { controlId, parameter } of strengthBindings) {
    if (!Object.hasOwn(strengths, controlId)) throw failure('MODEL_TEMPLATE_LORA_STRENGTH_UNBOUND');
    write(parameter, strengths[controlId]);
  }
  const bound = strengthBindings.map(({ controlId }) => controlId);
  if (!Object.keys(strengths).every((controlId) => bound.includes(controlId))) {
    throw failure('MODEL_TEMPLATE_LORA_STRENGTH_UNBOUND');
  }
}
