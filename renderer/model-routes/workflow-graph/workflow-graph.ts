/*
 * A ComfyUI workflow as it is edited. It comes in the editor's form, which knows where the nodes lie, or in the form that
 * runs. Neither is ever invented from the other: what isn't trusted is said to be unavailable.
 */

import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { apiNodesOf, apiPromptLinks, titleOf, typeOf } from './api-prompt.ts';
import type { WorkflowGraphLink, WorkflowGraphNode } from './graph-parts.ts';

/**
 * Each form has a flag of its own, and its error text is set just when the flag says
 * 'unavailable'. The editor's form is trusted if the workflow came in it, and the prompt is
 * trusted if it came alone or was stored along with the editor's form. apiPrompt is there in
 * either case, so apiProjection must be looked at before it is used.
 */
export interface ComfyWorkflowGraph {
  readonly format: 'litegraph' | 'api';
  /** As it was read. */
  readonly workflow: JsonObject;
  readonly liteGraphProjection: 'trusted' | 'unavailable';
  readonly liteGraphProjectionError?: string;
  readonly apiPrompt: JsonObject;
  readonly apiProjection: 'trusted' | 'unavailable';
  readonly apiProjectionError?: string;
  readonly nodes: readonly WorkflowGraphNode[];
  readonly links: readonly WorkflowGraphLink[];
}

/**
 * The grid for nodes that come without a place: the eighth node (place 7) lies at x = (7 % 5) *
 * 180 = 360 and y = 1 * 110 = 110.
 */
const COLUMNS = 5;
const COLUMN_WIDTH = 180;
const ROW_HEIGHT = 110;
const NO_EDITOR_FORM =
  'LITEGRAPH_PROJECTION_UNAVAILABLE: API prompt requires a trusted schema/compiler to produce LiteGraph';
const NO_API_FORM = 'API_PROJECTION_UNAVAILABLE: LiteGraph requires a trusted graphToPrompt snapshot';

/**
 * An array under "nodes" marks the editor's form, and everything else is tried as a prompt. The
 * graph is built on a deep copy, so later changes to the given value don't reach it.
 */
export function parseComfyWorkflowGraph(value: unknown): ComfyWorkflowGraph {
  if (!isObject(value)) throw new Error('WORKFLOW_INVALID: workflow JSON must be an object');
  const workflow = structuredClone(value);
  return Array.isArray(workflow.nodes) ? parseEditorForm(workflow) : parseApiForm(workflow);
}

/**
 * Throws the stored reason rather than hand out a prompt that isn't trusted.
 */
export function workflowApiPrompt({ apiPrompt, apiProjection, apiProjectionError }: ComfyWorkflowGraph) {
  if (apiProjection !== 'trusted') throw new Error(apiProjectionError);
  return apiPrompt;
}

function parseApiForm(workflow: JsonObject): ComfyWorkflowGraph {
  const prompt = apiNodesOf(workflow);
  const ids = Object.keys(prompt);
  // An empty object passes as an empty prompt; one that holds something, but no node, is refused.
  if (ids.length === 0 && Object.keys(workflow).length > 0) {
    throw new Error('WORKFLOW_INVALID: no LiteGraph nodes or API prompt nodes');
  }
  const links = apiPromptLinks(prompt);
  // Ids made of digits come first and by value, so "9" stands before "10"; the others follow in
  // the prompt's order. This order decides the place in the grid.
  const numbered = ids.filter(isAllDigits).sort((one, other) => Number(one) - Number(other));
  const nodes = [...numbered, ...ids.filter((id) => !isAllDigits(id))].map((id, place): WorkflowGraphNode => {
    const node = prompt[id]!;
    const title = titleOf(node);
    return {
      id,
      type: node.class_type,
      ...(title !== undefined && { title }),
      x: (place % COLUMNS) * COLUMN_WIDTH,
      y: Math.floor(place / COLUMNS) * ROW_HEIGHT,
      ...apiInputs(id, node.inputs, links),
      widgetValues: [],
      raw: node,
    };
  });
  return {
    format: 'api',
    workflow,
    nodes,
    links,
    apiPrompt: workflow,
    apiProjection: 'trusted',
    liteGraphProjection: 'unavailable',
    liteGraphProjectionError: NO_EDITOR_FORM,
  };
}

function parseEditorForm(workflow: JsonObject): ComfyWorkflowGraph {
  // The prompt that was stored within the editor's workflow. Without one there are no API nodes,
  // and the graph still opens, with apiProjection 'unavailable'.
  const snapshot = objectOf(objectOf(workflow.extra).api_prompt);
  const prompt = apiNodesOf(snapshot);
  const apiLinks = apiPromptLinks(prompt);
  const nodes = listOf(workflow.nodes).filter(isObject).map(editorNode);
  const ids = new Set<string>();
  for (const { id } of nodes) {
    // Links and prompt nodes are matched by id alone, so two nodes with one id would be mixed up.
    // An id that was filled in from the index can clash with a written one, too.
    if (!id || ids.has(id))
      throw new Error(`WORKFLOW_INVALID: duplicate or empty node id ${id || '(empty)'}`);
    ids.add(id);
  }
  // Entries that aren't arrays are dropped, and so are links with an end at a node that isn't
  // there.
  const links = listOf(workflow.links)
    .flatMap((link, index) => (Array.isArray(link) ? editorLink(link, index, nodes) : []))
    .filter(({ from, to }) => ids.has(from) && ids.has(to));
  const isTrusted = Object.keys(prompt).length > 0;
  return {
    format: 'litegraph',
    workflow,
    liteGraphProjection: 'trusted',
    apiPrompt: snapshot,
    ...(isTrusted
      ? { apiProjection: 'trusted' }
      : { apiProjection: 'unavailable', apiProjectionError: NO_API_FORM }),
    nodes: nodes.map((node) =>
      Object.hasOwn(prompt, node.id)
        ? { ...node, ...apiInputs(node.id, prompt[node.id]!.inputs, apiLinks) }
        : node,
    ),
    links: namedByPrompt(links, apiLinks),
  };
}

/** What a node holds itself, and what links feed. */
function apiInputs(id: string, inputs: unknown, links: readonly WorkflowGraphLink[]) {
  // A linked input is listed by name here and taken out of the node's own values: with { seed: 5,
  // model: [...] } and a link into model, inputs is { seed: 5 } and connectionInputs is ['model'].
  const connectionInputs = links.filter(({ to }) => to === id).map((link) => link.targetInputName!);
  const own = Object.entries(objectOf(inputs)).filter(([name]) => !connectionInputs.includes(name));
  return { inputs: Object.fromEntries(own), connectionInputs };
}

function editorNode(node: JsonObject, index: number): WorkflowGraphNode {
  const [x, y] = listOf(node.pos);
  // What lies on the node itself goes before its properties. Both give way to the stored prompt if
  // that knows the node's id.
  const inputs = node.api_inputs ?? objectOf(node.properties).api_inputs;
  return {
    id: String(node.id ?? index),
    type: typeOf(node),
    ...(typeof node.title === 'string' && { title: node.title }),
    x: isFiniteNumber(x) ? x : 0,
    y: isFiniteNumber(y) ? y : 0,
    inputs: objectOf(inputs),
    widgetValues: listOf(node.widgets_values),
    connectionInputs: [],
    raw: node,
  };
}

function editorLink(
  link: readonly unknown[],
  index: number,
  nodes: readonly WorkflowGraphNode[],
): WorkflowGraphLink {
  // A link is a tuple, read by position. Ids become strings, as those of the nodes are, so that 7
  // and "7" meet.
  const [id, from, fromSlot, target, slot, dataType] = link;
  const to = String(target);
  const toSlot = Number(slot) || 0;
  // The link doesn't carry the name of the input it feeds; that is looked up at the slot of the
  // target node. If none is found, the field is left out for namedByPrompt to fill.
  const raw = objectOf(nodes.find((node) => node.id === to)?.raw);
  const name = textOf(objectOf(listOf(raw.inputs)[toSlot]).name).trim();
  return {
    id: String(id ?? index),
    from: String(from),
    fromSlot: Number(fromSlot) || 0,
    to,
    toSlot,
    ...(typeof dataType === 'string' && { dataType }),
    ...(name && { targetInputName: name }),
    sourceEvidence: 'litegraph-slot',
    raw: link,
  };
}

/** Links that the editor left without the name of their input find it in the prompt; each name is given once. */
function namedByPrompt(
  links: readonly WorkflowGraphLink[],
  apiLinks: readonly WorkflowGraphLink[],
): WorkflowGraphLink[] {
  // The input's name is no part of the key, as it is what is being looked for.
  const keyOf = ({ from, fromSlot, to }: WorkflowGraphLink) => JSON.stringify([from, fromSlot, to]);
  // Names the editor gave are taken from the start. If two unnamed links run from the same output
  // to the same node and the prompt has a and b for them, the first gets a and the second b.
  const taken = new Set(links.map((link) => JSON.stringify([link.to, link.targetInputName])));
  return links.map((link) => {
    if (isNonBlank(link.targetInputName)) return link;
    const match = apiLinks.find(
      (each) => keyOf(each) === keyOf(link) && !taken.has(JSON.stringify([each.to, each.targetInputName])),
    );
    if (!match) return link;
    taken.add(JSON.stringify([match.to, match.targetInputName]));
    return { ...link, targetInputName: match.targetInputName };
  });
}

/**
 * An empty text, "-1" and "1.5" are not all digits, but "007" is.
 */
export const isAllDigits = (text: string): boolean => /^\d+$/.test(text);
