// The form that ComfyUI runs: nodes by id, in which an input holds its value or the output that feeds it.

import {
  type ComfyPromptGraph,
  classOf,
  type PromptNode,
} from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  isObject,
  isWholeNumber,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { WorkflowGraphLink, WorkflowGraphNode } from './graph-parts.ts';

/** Other entries of a prompt are carried along untouched. */
export const apiNodesOf = (prompt: unknown): ComfyPromptGraph =>
  Object.fromEntries(
    Object.entries(objectOf(prompt)).filter(([, node]) => isApiNode(node)),
  ) as ComfyPromptGraph;

/**
 * A text in `class_type` is the whole test: an entry without one counts as other data, not as a
 * node.
 */
const isApiNode = (node: unknown): node is PromptNode =>
  isObject(node) && typeof node.class_type === 'string';

/**
 * Reads the links out of the inputs. With inputs { steps: 20, model: ['1', 0] } node 2 gives one
 * link, 'api:2:model', from output 0 of node 1. Its `toSlot` is 1, because plain values are
 * counted as slots too.
 */
export function apiPromptLinks(nodes: ComfyPromptGraph): WorkflowGraphLink[] {
  return Object.entries(nodes).flatMap(([to, node]) =>
    Object.entries(objectOf(node.inputs)).flatMap(([name, value], toSlot): WorkflowGraphLink[] => {
      if (!Array.isArray(value) || value.length !== 2) return [];
      const [from, fromSlot] = [String(value[0]), value[1] as unknown];
      // A pair may also be an ordinary value, such as a size. It is a link only if its first part
      // names a node of this prompt and its second is a whole number from 0 up.
      if (!Object.hasOwn(nodes, from) || !isWholeNumber(fromSlot) || fromSlot < 0) return [];
      return [
        {
          id: `api:${to}:${name}`,
          from,
          fromSlot,
          to,
          toSlot,
          dataType: name,
          targetInputName: name,
          sourceEvidence: 'api-input',
        },
      ];
    }),
  );
}

/**
 * Builds the prompt from the nodes given. Nodes of `base` that are not among them are dropped,
 * while its other entries stay.
 */
export function projectApiPrompt(
  nodes: readonly WorkflowGraphNode[],
  base: JsonObject = {},
  links: readonly WorkflowGraphLink[] = [],
): JsonObject {
  const others = Object.entries(base).filter(([, entry]) => !isApiNode(entry));
  const projected = nodes.map((node): [string, JsonObject] => {
    const known = isObject(base[node.id]) ? (base[node.id] as JsonObject) : objectOf(node.raw);
    const inputs = { ...node.inputs };
    // Links are written over the inputs, so a link wins over a value of the same name.
    for (const link of links) {
      if (link.to !== node.id) continue;
      const name = textOf(link.targetInputName).trim();
      if (!name) throw new Error(`TARGET_INPUT_NAME_REQUIRED:${link.id}`);
      inputs[name] = [link.from, link.fromSlot];
    }
    const meta = objectOf(known._meta);
    // `_meta` is touched only for a new title; otherwise an entry without one would gain it.
    const isRenamed = node.title !== undefined && node.title !== meta.title;
    const entry = { ...known, class_type: node.type, inputs };
    return [node.id, isRenamed ? { ...entry, _meta: { ...meta, title: node.title } } : entry];
  });
  // Cloned so that later changes to the result cannot reach the graph it came from.
  return structuredClone(Object.fromEntries([...others, ...projected]));
}

export const titleOf = (node: PromptNode): string | undefined => {
  const { title } = objectOf(node._meta);
  return typeof title === 'string' ? title : undefined;
};

export const typeOf = (node: unknown): string => textOf(objectOf(node).type) || classOf(node) || 'Unknown';
