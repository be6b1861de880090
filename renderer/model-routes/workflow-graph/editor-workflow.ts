// Writes an edited workflow back in the editor's form.

import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { WorkflowGraphLink, WorkflowGraphNode } from './graph-parts.ts';
import { type ComfyWorkflowGraph, isAllDigits } from './workflow-graph.ts';

/**
 * Works only for a graph that came in the editor's form and whose projection to it is marked
 * trusted; otherwise it throws the reason stored in the graph, if there is one. What the workflow
 * holds besides nodes, links and the prompt is carried over.
 */
export function projectLiteGraphWorkflow(graph: ComfyWorkflowGraph): JsonObject {
  const { format, workflow, nodes, links, liteGraphProjection, liteGraphProjectionError } = graph;
  if (format !== 'litegraph' || liteGraphProjection !== 'trusted') {
    throw new Error(liteGraphProjectionError ?? 'LITEGRAPH_PROJECTION_UNAVAILABLE');
  }
  // One id that is not all digits keeps the ids of all nodes as text.
  const isNumbered = nodes.every(({ id }) => isAllDigits(id));
  const idOf = (id: string) => (isNumbered ? Number(id) : id);
  // Only a trusted prompt is written into `extra`. Without one, `extra` stays as the workflow had
  // it.
  const isTrusted = graph.apiProjection === 'trusted';
  return structuredClone({
    ...workflow,
    nodes: nodes.map((node) => ({ ...editorNode(node, links, isTrusted), id: idOf(node.id) })),
    links: links.map(editorLink),
    ...(isTrusted && { extra: { ...objectOf(workflow.extra), api_prompt: graph.apiPrompt } }),
  });
}

function editorNode(
  node: WorkflowGraphNode,
  links: readonly WorkflowGraphLink[],
  isTrusted: boolean,
): JsonObject {
  // The raw node is spread first in the result, so that fields unknown here survive and edited
  // ones overwrite theirs.
  const raw = objectOf(node.raw);
  const { inputs, outputs, properties } = raw;
  // An input slot holds one link or null, an output slot a list of them. Both are found anew from
  // the links, so slots never keep a link that an edit removed.
  const into = (slot: number) => links.find((link) => link.to === node.id && link.toSlot === slot);
  const outOf = (slot: number) => links.filter((link) => link.from === node.id && link.fromSlot === slot);
  const keepsInProperties = Object.hasOwn(objectOf(properties), 'api_inputs');
  // Inputs by name have no place of their own in the editor's form. They go back to where the raw
  // node had them. If it had them nowhere and no trusted prompt carries them, they are added to
  // the node, or they would be lost.
  const keepsInputs =
    Object.hasOwn(raw, 'api_inputs') ||
    (!isTrusted && !keepsInProperties && Object.keys(node.inputs).length > 0);
  return {
    ...raw,
    type: node.type,
    ...(node.title !== undefined && { title: node.title }),
    pos: [node.x, node.y],
    ...(Array.isArray(inputs) && {
      inputs: inputs.map((slot, index) =>
        isObject(slot) ? { ...slot, link: into(index)?.id ?? null } : slot,
      ),
    }),
    ...(Array.isArray(outputs) && {
      outputs: outputs.map((slot, index) =>
        isObject(slot) ? { ...slot, links: outOf(index).map(({ id }) => numberWhenDigits(id)) } : slot,
      ),
    }),
    widgets_values: node.widgetValues,
    ...(keepsInProperties && { properties: { ...objectOf(properties), api_inputs: node.inputs } }),
    ...(keepsInputs && { api_inputs: node.inputs }),
  };
}

function editorLink(link: WorkflowGraphLink, index: number): unknown[] {
  const raw = listOf(link.raw);
  // The id the editor gave comes first, then an id of digits, then the position: the first link
  // without either gets 1.
  const id = raw[0] ?? (isAllDigits(link.id) ? Number(link.id) : index + 1);
  const ends = [numberWhenDigits(link.from), link.fromSlot, numberWhenDigits(link.to), link.toSlot];
  // Entries after the sixth are unknown here and are kept in their order.
  return [id, ...ends, link.dataType ?? raw[5] ?? '*', ...raw.slice(6)];
}

const numberWhenDigits = (id: string): string | number => (isAllDigits(id) ? Number(id) : id);
