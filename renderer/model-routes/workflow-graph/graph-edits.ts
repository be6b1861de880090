/*
 * Edits a workflow graph without altering it: an edit that changes something returns a new graph.
 * Single edits can be called directly or run as a list of operations, each starting from the graph
 * the last one left. All changes pass through one final step, which brings the nodes in line with
 * the links and then carries the edit into the prompt if that is trusted. Invalid edits throw
 * before anything is returned.
 */
import {
  isNonBlank,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { WorkflowGraphLink, WorkflowGraphNode } from './graph-parts.ts';
import { promptAfter } from './prompt-after.ts';
import { type ComfyWorkflowGraph, isAllDigits } from './workflow-graph.ts';

export type NodePatch = Partial<Omit<WorkflowGraphNode, 'id' | 'raw'>>;
export type NewLink = Omit<WorkflowGraphLink, 'id' | 'raw'> & { readonly id?: string };

/**
 * 'replace' exchanges the inputs as a whole, 'merge' only those named: { steps: 4 } merged into {
 * steps: 20, cfg: 7 } leaves cfg at 7. Fields the patch does not name stay in both modes.
 */
export function updateWorkflowNode(
  graph: ComfyWorkflowGraph,
  nodeId: string,
  patch: NodePatch,
  mode: 'replace' | 'merge' = 'replace',
): ComfyWorkflowGraph {
  const node = graph.nodes.find(({ id }) => id === nodeId);
  if (!node) throw new Error('NODE_NOT_FOUND');
  const inputs = mode === 'merge' && patch.inputs ? { ...node.inputs, ...patch.inputs } : patch.inputs;
  // `id` and `raw` come last, so that a patch from outside cannot change them: links refer to a
  // node by its id.
  const next = { ...node, ...structuredClone(patch), ...(inputs && { inputs }), id: nodeId, raw: node.raw };
  return edited(graph, { nodes: graph.nodes.map((each) => (each === node ? next : each)) });
}

export function connectWorkflowNodes(graph: ComfyWorkflowGraph, link: NewLink): ComfyWorkflowGraph {
  const { from, fromSlot, to, toSlot } = link;
  const { nodes, links } = graph;
  const has = (id: string) => nodes.some((node) => node.id === id);
  if (!has(from) || !has(to)) throw new Error('LINK_NODE_NOT_FOUND');
  if (from === to) throw new Error('LINK_SELF_CYCLE');
  const { targetInputName: name } = link;
  if (!isNonBlank(name)) throw new Error('TARGET_INPUT_NAME_REQUIRED');
  // An input takes one link. It is recognised by its slot or its name, so a new link displaces an
  // old one that shares either.
  const isInto = (each: WorkflowGraphLink) =>
    each.to === to && (each.toSlot === toSlot || each.targetInputName === name);
  const isSame = (each: WorkflowGraphLink) =>
    isInto(each) &&
    each.toSlot === toSlot &&
    each.targetInputName === name &&
    each.from === from &&
    each.fromSlot === fromSlot;
  // The very same graph is returned for a link that exists already, so a caller can tell by
  // identity that nothing changed.
  if (links.some(isSame)) return graph;
  const added: WorkflowGraphLink = { ...link, id: link.id ?? freeLinkId(links, link) };
  return edited(graph, {
    nodes: nodes.map((node) =>
      node.id === to ? { ...node, connectionInputs: [...new Set([...node.connectionInputs, name])] } : node,
    ),
    links: [...links.filter((each) => !isInto(each)), added],
  });
}

/**
 * Goes on counting where all ids are digits: after 7 and 9 comes 10, and without links the first
 * is 1. Beside other ids the new one is made of both ends.
 */
function freeLinkId(links: readonly WorkflowGraphLink[], { from, fromSlot, to, toSlot }: NewLink): string {
  return links.every(({ id }) => isAllDigits(id))
    ? String(links.reduce((highest, { id }) => Math.max(highest, Number(id)), 0) + 1)
    : `link:${from}:${fromSlot}:${to}:${toSlot}`;
}

/** All of them or none. */
export function applyWorkflowOperations(
  graph: ComfyWorkflowGraph,
  operations: readonly JsonObject[],
): ComfyWorkflowGraph {
  // An operation that throws ends the whole list. The graph passed in was never altered, so the
  // caller still holds it as it was.
  return operations.reduce<ComfyWorkflowGraph>((current, operation) => {
    const type = operation.type ?? operation.op;
    switch (type) {
      case 'update_node':
        return updateWorkflowNode(
          current,
          String(operation.nodeId),
          objectOf(operation.patch) as NodePatch,
          'merge',
        );
      case 'add_node':
        return addNode(current, operation.node);
      case 'remove_node':
        return removeNode(current, String(operation.nodeId));
      case 'connect':
        return connectWorkflowNodes(current, linkFrom(operation.link));
      case 'disconnect':
        return disconnect(current, String(operation.linkId));
      default:
        throw new Error(`WORKFLOW_OPERATION_UNSUPPORTED:${type}`);
    }
  }, graph);
}

/**
 * The id may be a number, and 0 is valid, since only a missing or empty id is refused. Positions
 * that are no numbers become 0. The node starts without connected inputs; a later connect adds
 * them.
 */
function addNode(graph: ComfyWorkflowGraph, given: unknown): ComfyWorkflowGraph {
  const { id, type, title, x, y, inputs, widgetValues, raw } = objectOf(given);
  const nodeId = String(id ?? '');
  if (!nodeId || !isNonEmptyText(type)) throw new Error('WORKFLOW_NODE_INVALID');
  if (graph.nodes.some((node) => node.id === nodeId)) throw new Error('NODE_ALREADY_EXISTS');
  const node: WorkflowGraphNode = {
    id: nodeId,
    type,
    ...(typeof title === 'string' && { title }),
    x: Number(x) || 0,
    y: Number(y) || 0,
    inputs: objectOf(inputs),
    widgetValues: listOf(widgetValues),
    connectionInputs: [],
    ...(isObject(raw) && { raw }),
  };
  return edited(graph, { nodes: [...graph.nodes, structuredClone(node)] });
}

/**
 * The links at both ends go with the node, as they would otherwise name one that no longer exists.
 */
function removeNode(graph: ComfyWorkflowGraph, nodeId: string): ComfyWorkflowGraph {
  if (!graph.nodes.some(({ id }) => id === nodeId)) throw new Error('NODE_NOT_FOUND');
  return edited(graph, {
    nodes: graph.nodes.filter(({ id }) => id !== nodeId),
    links: graph.links.filter(({ from, to }) => from !== nodeId && to !== nodeId),
  });
}

function disconnect(graph: ComfyWorkflowGraph, linkId: string): ComfyWorkflowGraph {
  if (!graph.links.some(({ id }) => id === linkId)) throw new Error('LINK_NOT_FOUND');
  return edited(graph, { links: graph.links.filter(({ id }) => id !== linkId) });
}

function linkFrom(given: unknown): NewLink {
  const { id, from, fromSlot, to, toSlot, targetInputName, dataType } = objectOf(given);
  return {
    ...(id !== undefined && { id: String(id) }),
    from: String(from),
    fromSlot: Number(fromSlot) || 0,
    to: String(to),
    toSlot: Number(toSlot) || 0,
    targetInputName: textOf(targetInputName),
    sourceEvidence: 'user',
    ...(typeof dataType === 'string' && { dataType }),
  };
}

/**
 * Links are compared by identity: one that was displaced counts as gone even if the new one has
 * the same ends. The prompt comes last, because it is worked out from the difference between the
 * old graph and the finished new one.
 */
function edited(
  graph: ComfyWorkflowGraph,
  change: Partial<Pick<ComfyWorkflowGraph, 'nodes' | 'links'>>,
): ComfyWorkflowGraph {
  const next = { ...graph, ...change };
  if (change.links) {
    const gone = graph.links.filter((link) => !next.links.includes(link));
    next.nodes = next.nodes.map((node) => withoutGoneInputs(node, gone, next.links));
  }
  return graph.apiProjection === 'trusted' ? { ...next, apiPrompt: promptAfter(graph, next) } : next;
}

function withoutGoneInputs(
  node: WorkflowGraphNode,
  gone: readonly WorkflowGraphLink[],
  links: readonly WorkflowGraphLink[],
): WorkflowGraphNode {
  const isFed = (name: string, among: readonly WorkflowGraphLink[]) =>
    among.some((link) => link.to === node.id && link.targetInputName === name);
  // A name stays if no removed link fed it, or if another link feeds it now. When `model` is moved
  // from node 1 to node 5, the old link is gone but the new one keeps the name.
  const kept = node.connectionInputs.filter((name) => !isFed(name, gone) || isFed(name, links));
  return kept.length === node.connectionInputs.length ? node : { ...node, connectionInputs: kept };
}
