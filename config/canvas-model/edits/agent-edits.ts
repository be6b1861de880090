// The edits that agents and other clients make to a canvas. Each answers a new document and leaves the given one as it
// was; one that doesn't accept its request throws, and then nothing is written.

import { audioDialogueDataIssue } from '../../contracts/agents/dialogue-data.ts';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { EDGE_ID, requireIdentifier, requireIdentifiers } from '../../contracts/identifiers.ts';
import {
  equalJson,
  isObject,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../../contracts/json-values.ts';
import type { CanonicalPatchOperation } from '../../contracts/project-answers.ts';
import { patchWithoutValidation } from '../document/canonical-patch.ts';
import { nodesById } from '../document/document-index.ts';
import { textDocumentId } from '../document/text-document-id.ts';
import { type GroupRequest, groupCanvas, ungroupCanvas } from '../groups/groups.ts';
import { rewireGroupEdges } from '../groups/rewired-edges.ts';
import { edgeFault } from '../links/edge-validity.ts';
import { withoutNodes, withoutParent } from './loose-ends.ts';

/**
 * Building an edit and carrying it out are two steps. Apart from groupNodes, the functions below
 * only wrap the request, and its faults surface when apply runs, since most checks need the
 * document as it stands then.
 */
export interface CanvasEdit {
  /** How the ledger names it. */
  action: string;
  summary: string;
  apply(document: CanvasDocument): EditOutcome;
}

export interface EditOutcome {
  document: CanvasDocument;
  /** What the answer tells besides the write itself. */
  result?: object;
  /**
   * Set by grouping and ungrouping alone, from what the group functions answer. The other edits
   * leave it out, even where nothing differs, as when deleteEdges finds none of its ids.
   */
  isUnchanged?: boolean;
}

/**
 * The id and type of a node are not among them, so updateNode can neither rename a node, which
 * would leave its edges and children pointing at nothing, nor turn it into another kind.
 */
export const MUTABLE_NODE_FIELDS: readonly string[] = [
  'position',
  'size',
  'data',
  'parentId',
  'zIndex',
  'positionsByMode',
  'sizesByMode',
];

/**
 * Counted in UTF-16 units after trimming, so an emoji outside the basic plane takes two of the
 * forty.
 */
const MAX_LABEL_LENGTH = 40;

/**
 * A request may name its own action for the ledger; a missing, empty or non-string one falls back
 * to the general name. The answer carries a deep copy of the patch, so later changes to the
 * request's objects don't show in it.
 */
export function patchCanvas(request: JsonObject): CanvasEdit {
  return {
    action: typeof request.action === 'string' && request.action ? request.action : 'canvas.patch',
    summary: '更新画布',
    apply(document) {
      const patch = request.patch as CanonicalPatchOperation[];
      return {
        // Validated with what the edit brings besides, like the outcome of every other edit.
        document: patchWithoutValidation(document, patch),
        result: { canonicalPatch: structuredClone(patch) },
      };
    },
  };
}

export function addNode(request: JsonObject): CanvasEdit {
  return {
    action: 'canvas.node.add',
    summary: '添加画布节点',
    apply(document) {
      const { node } = request;
      if (!isObject(node)) throw new Error('canvas_node_invalid');
      const id = requireIdentifier(node.id, 'canvas_node_id');
      if (document.nodes.some((existing) => existing.id === id)) throw new Error('canvas_node_exists');
      // A new node has no earlier values, so its data is compared with an empty object and gets no
      // allowance for what was there before.
      requireDialogueData(node.type, node.data, {});
      const own = withOwnTextDocument(node as unknown as CanvasNode, document);
      const added = { ...document, nodes: [...document.nodes, own] };
      // The edges are judged against the document that holds the new node already. Against the old
      // one, an edge that comes along with its node would have an end that isn't there.
      return { document: { ...added, edges: withEdges(added, listOf(request.edges)) } };
    },
  };
}

export function updateNode(request: JsonObject): CanvasEdit {
  return {
    action: 'canvas.node.update',
    summary: '修改画布节点',
    apply(document) {
      const nodeId = requireIdentifier(request.nodeId, 'canvas_node_id');
      const { patch } = request;
      if (!isObject(patch)) throw new Error('canvas_node_patch_invalid');
      // One forbidden field refuses the whole patch. An empty patch passes and leaves the node's
      // content as it was.
      if (!Object.keys(patch).every((field) => MUTABLE_NODE_FIELDS.includes(field))) {
        throw new Error('canvas_node_patch_field_forbidden');
      }
      const before = document.nodes.find(({ id }) => id === nodeId);
      if (!before) throw new Error('canvas_node_not_found');
      requireDialogueData(before.type, patch.data, before.data);
      const update = (node: CanvasNode): CanvasNode => {
        // The merge is shallow: a patched data replaces the old data whole. With { title: 'a',
        // text: 'b' } there and { title: 'c' } sent, the text is gone, so a client has to send all
        // the data it wants to keep.
        const updated = withOwnTextDocument({ ...node, ...patch }, document);
        // JSON knows no undefined, so null is how a patch asks for no parent.
        return patch.parentId === null ? withoutParent(updated) : updated;
      };
      const nodes = document.nodes.map((node) => (node.id === nodeId ? update(node) : node));
      // Edges are looked at again only when the node is put into a group. A patch of other fields,
      // or one that takes the node out, keeps the very same edge array.
      const edges = patch.parentId ? rewireGroupEdges(document, nodes) : document.edges;
      return { document: { ...document, nodes, edges } };
    },
  };
}

/**
 * Data that were copied from another node name its text document too. Each document belongs to one node: what a person
 * wrote in the other one could not be saved.
 */
function withOwnTextDocument(node: CanvasNode, { nodes }: CanvasDocument): CanvasNode {
  // A node b that arrives with the document name of text node a loses that name if b is new, and
  // gets its former one back if b had one. A name that no other text node uses stays as it was
  // sent.
  const { backingDocumentId: named, ...data } = objectOf(node.data);
  const isForeign = (other: CanvasNode) =>
    other.id !== node.id && other.type === 'text' && textDocumentId(other) === named;
  // Read from the document before the edit, where a node that is being added isn't found, so that
  // own is undefined for it.
  const own = nodes.find(({ id }) => id === node.id)?.data?.backingDocumentId;
  if (named === undefined || named === own || !nodes.some(isForeign)) return node;
  return { ...node, data: own === undefined ? data : { ...data, backingDocumentId: own } };
}

/** What the node has already may come back unchanged. */
function requireDialogueData(type: unknown, data: unknown, before: JsonObject): void {
  // Only fields whose value differs are judged. A client that sends back the whole data with a new
  // title isn't refused for another field that it left alone.
  const changed = Object.entries(objectOf(data)).filter(([name, value]) => !equalJson(value, before[name]));
  const issue = audioDialogueDataIssue(String(type), Object.fromEntries(changed));
  if (issue) throw new Error(issue);
}

/** Children of a removed node stay where they are. */
export function deleteNodes(request: JsonObject): CanvasEdit {
  return {
    action: 'canvas.nodes.delete',
    summary: '删除画布节点',
    apply(document) {
      const listed = requireIdentifiers(request.nodeIds, 'canvas_node_ids');
      const present = nodesById(document);
      // Ids that aren't in the document are passed over, not refused, so removedNodeIds names only
      // nodes that were really there.
      const removed = new Set(listed.filter((id) => present.has(id)));
      const left = withoutNodes(document, removed);
      // Edges are compared as objects, not by id: the list of removed ones is right only as long
      // as withoutNodes hands on the edges that it keeps without copying them.
      const edges = new Set(left.edges);
      const isFreed = ({ id, parentId }: CanvasNode) => removed.has(parentId ?? '') && !removed.has(id);
      return {
        document: left,
        result: {
          removedNodeIds: [...removed],
          removedEdgeIds: document.edges.filter((edge) => !edges.has(edge)).map(({ id }) => id),
          updatedNodeIds: document.nodes.filter(isFreed).map(({ id }) => id),
        },
      };
    },
  };
}

export function addEdge(request: JsonObject): CanvasEdit {
  return {
    action: 'canvas.edge.add',
    summary: '添加画布连线',
    apply(document) {
      const { edge } = request;
      if (!isObject(edge)) throw new Error('canvas_edge_invalid');
      // Only the form of the id is checked here; whether it is taken, and whether the edge is a
      // loop, is found by withEdges.
      requireIdentifier(edge.id, 'canvas_edge_id', EDGE_ID);
      return { document: { ...document, edges: withEdges(document, [edge]) } };
    },
  };
}

export function deleteEdges(request: JsonObject): CanvasEdit {
  return {
    action: 'canvas.edges.delete',
    summary: '删除画布连线',
    apply(document) {
      const listed = new Set(requireIdentifiers(request.edgeIds, 'canvas_edge_ids', 1, EDGE_ID));
      // An id that matches no edge changes nothing and raises no error, so the same request can be
      // sent twice.
      return { document: { ...document, edges: document.edges.filter(({ id }) => !listed.has(id)) } };
    },
  };
}

export function groupNodes(request: JsonObject): CanvasEdit {
  // Checked at once, outside apply: a bad request for a group throws before there is an edit to
  // carry out.
  const group = groupRequestFrom(request);
  return {
    action: 'canvas.nodes.group',
    summary: '画布节点分组',
    apply(document) {
      const answer = groupCanvas(document, group);
      const { groupId, skippedNodes } = answer;
      return {
        document: answer.document,
        isUnchanged: !answer.changed,
        result: { groupId, skippedNodes },
      };
    },
  };
}

export function ungroupNodes(request: JsonObject): CanvasEdit {
  return {
    action: 'canvas.group.ungroup',
    summary: '取消画布分组',
    apply(document) {
      const groupId = requireIdentifier(request.groupId, 'canvas_group_id');
      const answer = ungroupCanvas(document, groupId);
      const { removed, updatedNodeIds } = answer;
      return {
        document: answer.document,
        isUnchanged: !answer.changed,
        result: { removed, groupId, updatedNodeIds },
      };
    },
  };
}

function groupRequestFrom({ nodeIds, groupId, label, layout }: JsonObject): GroupRequest {
  const members = requireIdentifiers(nodeIds, 'canvas_node_ids', 2);
  if (groupId !== undefined) requireIdentifier(groupId, 'canvas_group_id');
  // Blanks at the ends don't count: forty characters between spaces pass, forty-one don't. A label
  // of blanks alone passes too and becomes an empty one.
  if (label !== undefined && (typeof label !== 'string' || label.trim().length > MAX_LABEL_LENGTH)) {
    throw new Error('canvas_group_label_invalid');
  }
  if (layout !== undefined && layout !== 'grid' && layout !== 'vertical') {
    throw new Error('canvas_group_layout_invalid');
  }
  // A field that wasn't given is left out altogether instead of being set to undefined, because
  // spreading false or undefined adds nothing.
  return {
    nodeIds: members,
    ...(groupId !== undefined && { groupId: groupId as string }),
    ...(typeof label === 'string' && { label: label.trim() }),
    ...(layout && { layout }),
  };
}

function withEdges(document: CanvasDocument, added: readonly unknown[]): CanvasEdge[] {
  const edges = [...document.edges];
  // It grows with each edge taken in, so two edges of one request can't share an id either: with
  // e1 there, adding e2 and e2 fails at the second.
  const taken = new Set<unknown>(edges.map(({ id }) => id));
  for (const edge of added) {
    if (!isObject(edge)) throw new Error('canvas_edge_invalid');
    if (taken.has(edge.id)) throw new Error('canvas_edge_exists');
    taken.add(edge.id);
    const link = edge as unknown as CanvasEdge;
    // Ends and ports are judged by the store, under its own codes.
    const fault = edgeFault(link, nodesById(document));
    // Only these two faults are refused at this point; an edge with any other fault is added and
    // left to the later check.
    if (fault === 'loop' || fault === 'own-group') throw new Error('canvas_edge_invalid');
    edges.push(link);
  }
  return edges;
}

/**
 * Zero is a valid revision; -1 and 1.5 are refused. The caller gets the value back as a number,
 * with no default for a missing one.
 */
export function requireExpectedRevision(value: unknown): number {
  if (!isWholeNumber(value) || value < 0) throw new Error('canvas_expected_revision_invalid');
  return value;
}
