// The edits of an agent as one ordered list. Models write them in many spellings; what they mean is settled first, then the
// whole list is carried out on a copy, or nothing of it.

import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { withoutNodes } from '../../../config/canvas-model/edits/loose-ends.ts';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { isPoint } from '../../../config/canvas-model/geometry/node-placement.ts';
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import {
  canvasEdgePurpose,
  isCanvasDescendant,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import { edgeFault } from '../../../config/canvas-model/links/edge-validity.ts';
import {
  GENERIC_SOURCE_PORT,
  GENERIC_TARGET_PORT,
  resolveNodePorts,
} from '../../../config/canvas-model/links/node-ports.ts';
import { audioDialogueDataIssue } from '../../../config/contracts/agents/dialogue-data.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasNode,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import {
  isCount,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';

/**
 * Turns a list of loosely written edits into a new canvas document, or throws with the faults it
 * has collected. normalizeCanvasOperations flattens batches and settles spellings, nodes and
 * edges; resolveOperationReferences then puts real ids in place of "$0" and the like; last, the
 * appliers run in order, each on the document that the one before has left. References count
 * positions in the flattened list, so derived links are appended at its end, where they shift no
 * number. An applier returns a document or a text, and a text is a fault.
 */
export type CanvasOperation = JsonObject & { readonly op: string };

/** Other spellings that models use, without regard to case and separators. */
const KINDS: Readonly<Record<string, string>> = {
  addnode: 'addNode',
  createnode: 'addNode',
  updatenode: 'updateNode',
  editnode: 'updateNode',
  movenode: 'moveNode',
  resizenode: 'resizeNode',
  setparent: 'setParent',
  deletenode: 'deleteNode',
  removenode: 'deleteNode',
  addedge: 'addEdge',
  createedge: 'addEdge',
  connect: 'addEdge',
  deleteedge: 'deleteEdge',
  removeedge: 'deleteEdge',
  disconnect: 'deleteEdge',
  batch: 'batch',
  batchoperations: 'batch',
};

/**
 * Matches a whole text only: "$3" and "$3.id" are references, while "see $3" and "$3.title" stay
 * ordinary text.
 */
const REFERENCE = /^\$(\d+)(?:\.(?:id|nodeId|edgeId))?$/;
const MAX_ID = 120;
/**
 * Leaves room for the suffix: 90 characters and "_input_" make 97, so the counter still fits
 * within 120.
 */
const EDGE_ID_STEM = 90;

const kindOf = ({ op, type }: JsonObject): string => {
  const written = textOf(op) || textOf(type);
  // "Create_Node" becomes "createnode" and so addNode. An unknown spelling is passed on as
  // written, so that the fault can quote it.
  return KINDS[written.replaceAll(/[._-]/g, '').toLowerCase()] ?? written;
};

/** One flat list in the plain spelling. With a document, nodes and links become whole ones, and named sources get their links. */
export function normalizeCanvasOperations(
  operations: readonly unknown[],
  document?: CanvasDocument,
): CanvasOperation[] {
  // A map of its own, since nodes from the list are added to it below. Without a document it
  // starts empty.
  const nodes = new Map<string, CanvasNode>(document && nodesById(document));
  const plain = flattened(operations).map((given) => {
    const operation = plainOperation(given);
    if (!document) return operation;
    if (operation.op === 'addNode') {
      const node = wholeNode(operation.node);
      // The list is walked in order, so an edge finds the nodes that were added before it, but not
      // those that come after it.
      if (isObject(node) && isText(node.id)) nodes.set(node.id, node as unknown as CanvasNode);
      return { ...operation, node };
    }
    return operation.op === 'addEdge' ? { ...operation, edge: wholeEdge(operation.edge, nodes) } : operation;
  });
  // The resolved list serves only to find missing links; what is returned still has its
  // references. When one of them is wrong no links are derived, and the caller meets the same
  // error when it resolves the list itself.
  const { operations: resolved, errors } = resolveOperationReferences(plain);
  return document && errors.length === 0 ? [...plain, ...missingInputs(resolved, document, nodes)] : plain;
}

/**
 * Batches within batches are opened too, and their members count singly: after a batch of two
 * nodes, the next operation has index 2. A batch without a list of operations stays as it is and
 * ends as an unknown operation.
 */
const flattened = (operations: readonly unknown[]): unknown[] =>
  operations.flatMap((item) =>
    isObject(item) && kindOf(item) === 'batch' && Array.isArray(item.operations)
      ? flattened(item.operations)
      : [item],
  );

function plainOperation(given: unknown): CanvasOperation {
  const { type: _, id, patch, ...rest } = objectOf(given);
  const op = kindOf(objectOf(given));
  const named = op === 'deleteEdge' ? 'edgeId' : 'nodeId';
  // A bare id is taken for nodeId, or for edgeId with deleteEdge, unless the proper name is there
  // already. For addNode and addEdge the id belongs inside the node or edge.
  const takesId = !['addNode', 'addEdge'].includes(op) && isText(id) && rest[named] === undefined;
  // Only a patch that holds data and nothing else is unwrapped. Any other patch is dropped, and an
  // updateNode left without data is then refused.
  const onlyData =
    isObject(patch) && isObject(patch.data) && Object.keys(patch).length === 1 ? patch.data : undefined;
  const takesPatch = op === 'updateNode' && rest.data === undefined && onlyData !== undefined;
  return { ...rest, ...(takesId && { [named]: id }), ...(takesPatch && { data: onlyData }), op };
}

/** What is no node is passed on as it is: the check says what is wrong with it. */
function wholeNode(given: unknown): unknown {
  if (!isObject(given) || !isText(given.id) || !isText(given.type) || !isObject(given.position)) return given;
  const { title, text, data, ...rest } = given;
  // "my node" becomes "my_node", and "_x" becomes "x". If no character is left, newNodeGeometry is
  // called without an id and the one it returns is used.
  const id = given.id
    .replaceAll(/[^A-Za-z0-9_-]+/g, '_')
    .replace(/^[^A-Za-z0-9]+/, '')
    .slice(0, MAX_ID);
  const position = given.position as unknown as Point;
  const fresh = newNodeGeometry(given.type, position, {}, id ? { id } : {});
  // Later entries win: defaults first, then the given data, then a title or text written beside
  // the data.
  const written: JsonObject = {
    ...fresh.data,
    ...objectOf(data),
    ...(isText(title) && { title }),
    ...(given.type === 'text' && isText(text) && { text }),
  };
  // A file node that claims to be ready but names no asset and no address falls back to the
  // default status.
  const claims = given.type === 'file' && written.status === 'ready' && written.model !== 'plugin';
  const hasSource = [given.assetId, written.assetId, written.fileUrl, written.url].some(Boolean);
  if (claims && !hasSource) written.status = fresh.data.status;
  // The geometry is made a second time because the first call knew none of the data. It gets the
  // id of the first, so that both speak of the same node.
  const sized = newNodeGeometry(given.type, position, written, { id: fresh.id });
  // What the model wrote itself, such as a size, overrides the computed value. The id has to
  // follow, since rest still holds the unaltered one.
  return { ...sized, ...rest, id: fresh.id, data: written };
}

function wholeEdge(given: unknown, nodes: ReadonlyMap<string, CanvasNode>): unknown {
  const { source, target, sourceHandle, targetHandle, ...edge } = objectOf(given);
  const sourceNodeId = edge.sourceNodeId ?? source;
  const targetNodeId = edge.targetNodeId ?? target;
  if (!isNonEmptyText(sourceNodeId) || !isNonEmptyText(targetNodeId)) return given;
  const ends = { ...edge, sourceNodeId, targetNodeId };
  // An end written as "$0" is normally not found here, because references are resolved later; such
  // an edge gets the generic ports.
  const [from, to] = [sourceNodeId, targetNodeId].map((id) => nodes.get(id));
  const sourcePortId = edge.sourcePortId ?? sourceHandle;
  const targetPortId = edge.targetPortId ?? targetHandle;
  const isPlain = sourcePortId === undefined && targetPortId === undefined;
  const isGeneric = sourcePortId === GENERIC_SOURCE_PORT && targetPortId === GENERIC_TARGET_PORT;
  const joinsGroup = isPlain && (from?.type === 'group' || to?.type === 'group');
  if (isGeneric || joinsGroup || !from || !to) {
    const ports = { sourcePortId: GENERIC_SOURCE_PORT, targetPortId: GENERIC_TARGET_PORT };
    return { ...ends, ...ports, dataType: edge.dataType ?? 'asset' };
  }
  const { outputs } = resolveNodePorts(from);
  const { inputs } = resolveNodePorts(to);
  // A named port comes first, then the first output whose data type some input shares, then simply
  // the first. With outputs text and image and a single image input, the image output is chosen.
  const output =
    outputs.find(({ id }) => id === sourcePortId) ??
    outputs.find(({ dataType }) => inputs.some((input) => input.dataType === dataType)) ??
    outputs[0];
  const input =
    inputs.find(({ id }) => id === targetPortId) ??
    inputs.find(({ dataType }) => dataType === output?.dataType) ??
    inputs[0];
  // A port that was named is kept even if the node has none of that id; it isn't quietly swapped
  // for the one found.
  return {
    ...ends,
    sourcePortId: sourcePortId ?? output?.id,
    targetPortId: targetPortId ?? input?.id,
    dataType: edge.dataType ?? output?.dataType ?? input?.dataType ?? 'asset',
  };
}

/** A new node that names its sources is linked with them, unless the list does so already. */
function missingInputs(
  operations: readonly JsonObject[],
  document: CanvasDocument,
  nodes: ReadonlyMap<string, CanvasNode>,
): CanvasOperation[] {
  const added = operations.flatMap(({ op, edge }) => (op === 'addEdge' && isObject(edge) ? [edge] : []));
  // Links in the list count like those already on the canvas, both for taken ids and for pairs
  // that are already joined.
  const edges = [...document.edges, ...(added as unknown as CanvasEdge[])];
  const ids = new Set(edges.map(({ id }) => id));
  // As JSON the pair can't be confused: plain joining would make "a,b" with "c" the same key as
  // "a" with "b,c".
  const pairOf = (source: unknown, target: unknown) => JSON.stringify([source, target]);
  // Only edges with the purpose 'input' count; a pair joined for another purpose still gets its
  // input link.
  const linked = new Set(
    edges
      .filter((edge) => canvasEdgePurpose(edge, nodes) === 'input')
      .map(({ sourceNodeId, targetNodeId }) => pairOf(sourceNodeId, targetNodeId)),
  );
  return operations.flatMap((operation): CanvasOperation[] => {
    const node = objectOf(operation.node);
    if (operation.op !== 'addNode' || !isText(node.id)) return [];
    const own = objectOf(node.data).sourceNodeId;
    // Sources may stand beside the node or in its data; the set keeps one named in both places
    // from being linked twice.
    const sources = new Set([...listOf(operation.sourceNodeIds), own].filter(isNonEmptyText));
    return [...sources]
      .filter((source) => !linked.has(pairOf(source, node.id)))
      .map((sourceNodeId) => {
        const stem = `${textOf(node.id).slice(0, EDGE_ID_STEM)}_input_`;
        let count = 0;
        while (ids.has(`${stem}${count}`)) count += 1;
        const id = `${stem}${count}`;
        // Taken at once, so the next source gets another number: two sources of "clip" give
        // "clip_input_0" and "clip_input_1".
        ids.add(id);
        const edge = {
          id,
          sourceNodeId,
          targetNodeId: node.id,
          sourcePortId: GENERIC_SOURCE_PORT,
          targetPortId: GENERIC_TARGET_PORT,
          dataType: 'asset',
          semanticType: 'derivation',
          purpose: 'input',
          animated: false,
        };
        return { op: 'addEdge', edge };
      });
  });
}

/** "$0" stands for what the first operation has made. */
export function resolveOperationReferences(operations: readonly CanvasOperation[]): {
  operations: CanvasOperation[];
  errors: string[];
} {
  const errors: string[] = [];
  const resolved: CanvasOperation[] = [];
  // Walks arrays and objects to any depth, so a reference is replaced wherever it stands, even as
  // the whole text of a node.
  const replaced = (value: unknown, index: number): unknown => {
    if (Array.isArray(value)) return value.map((member) => replaced(member, index));
    if (isObject(value)) {
      return Object.fromEntries(
        Object.entries(value).map(([name, member]) => [name, replaced(member, index)]),
      );
    }
    const at = isText(value) ? REFERENCE.exec(value)?.[1] : undefined;
    if (at === undefined) return value;
    const number = Number(at);
    // An operation may refer only to those before it: at index 1, "$0" is fine, but "$1" and "$2"
    // are errors.
    if (!isCount(number) || number >= index) {
      errors.push(`operations[${index}] 引用 ${value} 必须指向此前操作`);
      return value;
    }
    // Read from the resolved list, so chains work: if operation 1 moves "$0", then "$1" gives that
    // same node's id.
    const made = madeBy(resolved[number]!);
    if (!made) errors.push(`operations[${index}] 引用 ${value} 没有可用 ID 输出`);
    return made || value;
  };
  for (const [index, operation] of operations.entries()) {
    resolved.push(replaced(operation, index) as CanvasOperation);
  }
  return { operations: resolved, errors };
}

/**
 * Operations that make nothing stand for the node or edge they worked on, so a later one can go on
 * with it.
 */
const madeBy = ({ op, node, edge, nodeId, edgeId }: CanvasOperation): string => {
  if (op === 'addNode') return textOf(objectOf(node).id);
  return op === 'addEdge' ? textOf(objectOf(edge).id) : textOf(nodeId) || textOf(edgeId);
};

/** Throws with all that is wrong, so that the model can mend it at once. */
export function applyCanvasOperations(document: CanvasDocument, given: readonly unknown[]): CanvasDocument {
  // Resolved here once more, because the normalized list has its references still and may have
  // grown by derived links.
  const { operations, errors } = resolveOperationReferences(normalizeCanvasOperations(given, document));
  if (errors.length > 0) throw new Error(errors.join('; '));
  const faults: string[] = [];
  let changed: CanvasDocument = document;
  for (const [index, operation] of operations.entries()) {
    const outcome = APPLIERS[operation.op]?.(changed, operation) ?? `unknown operation "${operation.op}"`;
    // A refused operation leaves the document as it was and the rest still run, to collect more
    // faults. A later fault can therefore follow from an earlier one, as when an edge needs a node
    // that was refused.
    if (isText(outcome)) faults.push(`operations[${index}] ${operation.op}: ${outcome}`);
    else changed = outcome;
  }
  if (faults.length > 0) throw new Error(faults.join('; '));
  return { ...changed, lastModified: Date.now() };
}

/** The document with the operation carried out, or what speaks against it. */
type Applier = (document: CanvasDocument, operation: CanvasOperation) => CanvasDocument | string;

const isSize = (value: unknown): value is Size =>
  isObject(value) &&
  isFiniteNumber(value.width) &&
  isFiniteNumber(value.height) &&
  value.width > 0 &&
  value.height > 0;

function onNode(
  change: (node: CanvasNode, operation: CanvasOperation, document: CanvasDocument) => CanvasNode | string,
): Applier {
  return (document, operation) => {
    const node = nodesById(document).get(textOf(operation.nodeId));
    if (!node) return `there is no node "${operation.nodeId}"`;
    const changed = change(node, operation, document);
    if (isText(changed)) return changed;
    // The other nodes keep their objects; a comparison by identity sees only this one as changed.
    return { ...document, nodes: document.nodes.map((each) => (each === node ? changed : each)) };
  };
}

/**
 * The keys are the plain spellings that KINDS maps to. There is none for batch, since batches are
 * flattened before.
 */
const APPLIERS: Readonly<Record<string, Applier>> = {
  addNode(document, { node }) {
    if (!isObject(node) || !isText(node.id) || !isText(node.type) || !isPoint(node.position)) {
      return 'a node needs "id", "type" and "position" {x, y}';
    }
    if (!nodeKind(node.type)) return `there is no node type "${node.type}"`;
    if (nodesById(document).has(node.id)) return `there is a node "${node.id}" already`;
    const issue = audioDialogueDataIssue(node.type, objectOf(node.data));
    return issue || { ...document, nodes: [...document.nodes, node as unknown as CanvasNode] };
  },
  updateNode: onNode((node, { data }) => {
    if (!isObject(data)) return 'it needs "data"';
    // The merge is shallow: a nested object in data replaces the old one whole, and fields that
    // aren't named stay.
    return audioDialogueDataIssue(node.type, data) || { ...node, data: { ...node.data, ...data } };
  }),
  moveNode: onNode((node, { position }, document) => {
    if (!isPoint(position)) return 'it needs "position" {x, y}';
    // The position is also kept under the current canvas mode, while those stored for other modes
    // stay as they are.
    const positionsByMode = { ...node.positionsByMode, [canvasModeOf(document)]: position };
    return { ...node, position, positionsByMode };
  }),
  resizeNode: onNode((node, { size }, document) => {
    if (!isSize(size)) return 'it needs "size" {width, height}';
    return { ...node, size, sizesByMode: { ...node.sizesByMode, [canvasModeOf(document)]: size } };
  }),
  setParent: onNode((node, { parentId }, document) => {
    const parent = nodesById(document).get(textOf(parentId));
    if (parent?.type !== 'group') return `there is no group "${parentId}"`;
    // A parent that is the node itself or lies within it would close the chain of parents into a
    // loop.
    const isWithin = parent.id === node.id || isCanvasDescendant(document.nodes, parent.id, node.id);
    return isWithin ? 'a group can’t be put into itself' : { ...node, parentId: parent.id };
  }),
  deleteNode(document, { nodeId }) {
    const id = textOf(nodeId);
    if (!nodesById(document).has(id)) return `there is no node "${nodeId}"`;
    // Deleting a group takes along everything within it, nested groups included.
    const members = document.nodes.filter((node) => isCanvasDescendant(document.nodes, node.id, id));
    return withoutNodes(document, new Set([id, ...members.map((node) => node.id)]));
  },
  addEdge(document, { edge }) {
    const given = objectOf(edge) as unknown as CanvasEdge;
    if (document.edges.some(({ id }) => id === given.id)) return `there is an edge "${given.id}" already`;
    const fault = edgeFault(given, nodesById(document));
    return fault
      ? `these nodes can’t be linked like this (${fault})`
      : { ...document, edges: [...document.edges, given] };
  },
  deleteEdge(document, { edgeId }) {
    const edges = document.edges.filter(({ id }) => id !== edgeId);
    // Filtering tells by the length alone whether the edge was there.
    return edges.length < document.edges.length ? { ...document, edges } : `there is no edge "${edgeId}"`;
  },
};
