/*
 * What an edit changes in the prompt that ComfyUI runs. The editor knows more than a graph tells (inner nodes of subgraphs, nodes
 * that are passed over, wires without a line), and has written all of it into the prompt: whatever the edit leaves alone stays.
 */

import { equalJson, isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { projectApiPrompt } from './api-prompt.ts';
import type { WorkflowGraphLink, WorkflowGraphNode } from './graph-parts.ts';
import type { ComfyWorkflowGraph } from './workflow-graph.ts';

interface Feed {
  readonly to: string;
  readonly name: string;
  readonly value: unknown;
}

export function promptAfter(before: ComfyWorkflowGraph, after: ComfyWorkflowGraph): JsonObject {
  const prompt = structuredClone(before.apiPrompt);
  const known = new Map(before.nodes.map((node) => [node.id, node]));
  const left = new Set(after.nodes.map(({ id }) => id));
  const gone = before.nodes.filter(({ id }) => !left.has(id));
  for (const name of Object.keys(prompt)) {
    if (gone.some(({ id }) => name === id || isInner(name, id))) delete prompt[name];
  }
  for (const node of after.nodes) {
    const earlier = known.get(node.id);
    const entry = prompt[node.id];
    if (!earlier) Object.assign(prompt, projectApiPrompt([node]));
    else if (earlier !== node && isObject(entry)) prompt[node.id] = changedEntry(entry, earlier, node);
  }
  const [earlier, now] = [feedsOf(before, before), feedsOf(after, before)];
  for (const [place, { to, name }] of new Map([...earlier, ...now])) {
    const entry = prompt[to];
    const feed = now.get(place);
    if (!isObject(entry) || equalJson(feed?.value, earlier.get(place)?.value)) continue;
    const { [name]: _, ...others } = objectOf(entry.inputs);
    prompt[to] = { ...entry, inputs: feed ? { ...others, [name]: feed.value } : others };
  }
  return prompt;
}

const isInner = (name: string, subgraphId: string): boolean => name.startsWith(`${subgraphId}:`);

function changedEntry(entry: JsonObject, before: WorkflowGraphNode, node: WorkflowGraphNode): JsonObject {
  const inputs = { ...objectOf(entry.inputs) };
  for (const name of Object.keys({ ...before.inputs, ...node.inputs })) {
    if (node.connectionInputs.includes(name) || equalJson(before.inputs[name], node.inputs[name])) continue;
    if (Object.hasOwn(node.inputs, name)) inputs[name] = structuredClone(node.inputs[name]);
    else delete inputs[name];
  }
  const { type, title } = node;
  return {
    ...entry,
    ...(type !== before.type && { class_type: type }),
    inputs,
    ...(title !== undefined && title !== before.title && { _meta: { ...objectOf(entry._meta), title } }),
  };
}

/** What feeds the inputs of nodes that run, as far as the links of a graph tell. */
function feedsOf({ links }: ComfyWorkflowGraph, stored: ComfyWorkflowGraph): ReadonlyMap<string, Feed> {
  const { nodes, apiPrompt } = stored;
  const ofEditor = new Set(nodes.map(({ id }) => id).filter((id) => !Object.hasOwn(apiPrompt, id)));
  const isSubgraph = (id: string) => Object.keys(apiPrompt).some((name) => isInner(name, id));

  /** Which inner node makes what a subgraph gives out is told by those that take it already. */
  function ofSubgraph({ from, fromSlot }: WorkflowGraphLink): unknown {
    const taken = stored.links.find((each) => each.from === from && each.fromSlot === fromSlot);
    return taken && objectOf(objectOf(apiPrompt[taken.to]).inputs)[taken.targetInputName ?? ''];
  }
  function sourceOf(link: WorkflowGraphLink, steps = 0): unknown {
    const { from, fromSlot, dataType } = link;
    if (!ofEditor.has(from)) return [from, fromSlot];
    if (isSubgraph(from)) return ofSubgraph(link);
    const into = links.filter(({ to }) => to === from);
    const before = into.find((each) => each.dataType === dataType) ?? into[0];
    return before && steps < links.length ? sourceOf(before, steps + 1) : undefined;
  }
  const feeds = links.flatMap((link): [string, Feed][] => {
    const { to, targetInputName } = link;
    const name = targetInputName?.trim();
    const value = name && sourceOf(link);
    return name && value !== undefined ? [[JSON.stringify([to, name]), { to, name, value }]] : [];
  });
  return new Map(feeds);
}
