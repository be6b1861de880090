// The edits of an agent as one flat list in one spelling. Models write them in many ways; what they mean is settled here,
// before anything is changed.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  isCount,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { newNodeId } from '../../../canvas-engine/edits/node-factory.ts';
import { missingInputs, plainNodeId, wholeEdge, wholeNode, withPlace } from './canvas-additions.ts';

/**
 * Only op is certain to be there. The other members are unchecked JSON, which is why the code
 * below reads them through objectOf, textOf and listOf.
 */
export type CanvasOperation = JsonObject & { readonly op: string };

/**
 * Operations are filled in even when there are errors, so a caller has to look at errors first.
 */
export interface CanvasOperationPlan {
  operations: CanvasOperation[];
  errors: string[];
}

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
 * The whole text has to match: "$0" and "$12.nodeId" are references, "$5 off" is not.
 */
const REFERENCE = /^\$(\d+)(?:\.(?:id|nodeId|edgeId))?$/;
const NAMES_IDS = /^(?:id|source|target)$|Ids?$/;
const NODE_MEMBERS = ['nodeId', 'parentId'];

/**
 * Object.hasOwn keeps inherited names such as "constructor" from passing as a kind.
 */
export const isCanvasOperationKind = (written: unknown): boolean =>
  Object.hasOwn(KINDS, keyOf(textOf(written)));
const keyOf = (written: string) => written.replaceAll(/[._-]/g, '').toLowerCase();
/**
 * An op with text wins over type. A word that is not in KINDS is kept as written instead of being
 * dropped.
 */
const kindOf = ({ op, type }: JsonObject): string => {
  const written = textOf(op) || textOf(type);
  return isCanvasOperationKind(written) ? KINDS[keyOf(written)]! : written;
};

/**
 * As they are carried out on this canvas: references replaced, nodes and links made whole, and each new node linked with the
 * sources that it names. With errors, all of them, nothing of it may be done.
 */
export function planCanvasOperations(
  document: CanvasDocument,
  given: readonly unknown[],
): CanvasOperationPlan {
  // A copy, because new nodes are put into it during planning while the document stays as it is.
  const nodes = new Map<string, CanvasNode>(nodesById(document));
  const renamed = new Map<string, string>();
  /** With those that are to come, for what looks for its place beside its like. */
  const edges = [...document.edges];
  const errors: string[] = [];
  // Batches are unpacked first, so the numbers in references count the flat list: after a batch of
  // two, the next operation is number 2. Every new node also has its plain id before references
  // are resolved, so "$0" gives the stored id. This pass fills renamed completely, and a name used
  // ahead of its addNode is replaced too.
  const { operations: resolved, errors: unresolved } = resolveOperationReferences(
    flattened(given).map((each) => withPlainNodeId(plainOperation(each), nodes, renamed, errors)),
  );
  const operations = resolved.map((given): CanvasOperation => {
    const operation = withNewNames(given, renamed);
    if (operation.op === 'addNode') {
      const now = { ...document, nodes: [...nodes.values()], edges };
      const related = relatedCard(operation, resolved, nodes);
      const node = wholeNode(withPlace(operation.node, now, related));
      // Later operations in the list find this node through the map, so the order of the list
      // matters here.
      if (isObject(node) && isText(node.id)) {
        nodes.set(node.id, node as unknown as CanvasNode);
        // This link only helps to place later nodes and is not carried out. The node's id is
        // enough to name it.
        if (related) edges.push({ id: node.id, sourceNodeId: related.id, targetNodeId: node.id });
      }
      return { ...operation, node };
    }
    return operation.op === 'addEdge' ? { ...operation, edge: wholeEdge(operation.edge, nodes) } : operation;
  });
  errors.push(...unresolved);
  if (errors.length > 0) return { operations, errors };
  // This takes the links of the document itself, not the edges list with its temporary ones. What
  // it returns goes to the end, after the nodes that the links need.
  const inputs = missingInputs(operations, document.edges, nodes);
  const links = inputs.edges.map((edge): CanvasOperation => ({ op: 'addEdge', edge }));
  return { operations: [...operations, ...links], errors: inputs.errors };
}

/** The last one that the new card is made from, or linked with in the same list. */
function relatedCard(
  { node, sourceNodeIds }: CanvasOperation,
  operations: readonly CanvasOperation[],
  nodes: ReadonlyMap<string, CanvasNode>,
): CanvasNode | undefined {
  const { id } = objectOf(node);
  const linked = operations.flatMap(({ edge }) => {
    const { source, target, sourceNodeId = source, targetNodeId = target } = objectOf(edge);
    return targetNodeId === id ? [sourceNodeId] : sourceNodeId === id ? [targetNodeId] : [];
  });
  // Sources come after linked cards, so a known source wins. Cards not yet in the map are passed
  // over: with "a" linked and sources "b" and "c", where "c" is unknown, the result is "b".
  const related = [...linked, ...listOf(sourceNodeIds)].findLast((other) => nodes.has(textOf(other)));
  return nodes.get(textOf(related));
}

const flattened = (operations: readonly unknown[]): unknown[] =>
  operations.flatMap((item) =>
    isObject(item) && kindOf(item) === 'batch' && Array.isArray(item.operations)
      ? flattened(item.operations)
      : [item],
  );

/**
 * A bare id becomes edgeId for deleteEdge and nodeId for the rest, unless that member is already
 * given. A patch holding nothing but data is unwrapped for updateNode: { patch: { data: d } }
 * becomes { data: d }. The settled op is written last, over the spelling in rest.
 */
function plainOperation(given: unknown): CanvasOperation {
  const { type: _, id, patch, ...rest } = objectOf(given);
  const op = kindOf(objectOf(given));
  const named = op === 'deleteEdge' ? 'edgeId' : 'nodeId';
  const takesId = !['addNode', 'addEdge'].includes(op) && isText(id) && rest[named] === undefined;
  const onlyData =
    isObject(patch) && isObject(patch.data) && Object.keys(patch).length === 1 ? patch.data : undefined;
  const takesPatch = op === 'updateNode' && rest.data === undefined && onlyData !== undefined;
  return { ...rest, ...(takesId && { [named]: id }), ...(takesPatch && { data: onlyData }), op };
}

/** Ids are stored in plain characters. Whatever else in the list names the node follows. */
function withPlainNodeId(
  operation: CanvasOperation,
  nodes: ReadonlyMap<string, CanvasNode>,
  renamed: Map<string, string>,
  errors: string[],
): CanvasOperation {
  // A new node without an id gets one here, early enough for references to it.
  const { id = newNodeId() } = objectOf(operation.node);
  if (operation.op !== 'addNode' || !isObject(operation.node) || !isNonEmptyText(id)) return operation;
  const plain = plainNodeId(id);
  if (plain !== id) {
    // Two nodes must not end up under one id, so a changed id is compared with the document's
    // nodes and with earlier renamed ones.
    if (nodes.has(plain) || [...renamed.values()].includes(plain)) {
      errors.push(`the ids "${id}" and "${plain}" are the same in plain characters`);
    }
    renamed.set(id, plain);
  }
  return { ...operation, node: { ...objectOf(operation.node), id: plain } };
}

function withNewNames(operation: CanvasOperation, renamed: ReadonlyMap<string, string>): CanvasOperation {
  if (renamed.size === 0) return operation;
  const nameOf = (value: unknown) => renamed.get(textOf(value)) ?? value;
  const ends = ['sourceNodeId', 'targetNodeId', 'source', 'target'];
  const changed = (members: JsonObject, names: readonly string[]) =>
    Object.fromEntries(
      Object.entries(members).map(([name, value]) => [name, names.includes(name) ? nameOf(value) : value]),
    );
  const { edge, sourceNodeIds } = operation;
  return {
    ...changed(operation, NODE_MEMBERS),
    ...(isObject(edge) && { edge: changed(edge, ends) }),
    ...(Array.isArray(sourceNodeIds) && { sourceNodeIds: sourceNodeIds.map(nameOf) }),
    op: operation.op,
  };
}

/** "$0" stands for what the first operation has made, but only where an id is expected: elsewhere it is a sum of money. */
export function resolveOperationReferences(operations: readonly CanvasOperation[]): CanvasOperationPlan {
  const errors: string[] = [];
  const resolved: CanvasOperation[] = [];
  // Whether a text may be a reference depends on the name of the member holding it. Arrays pass
  // that on to their items, so sourceNodeIds works, while objects decide anew for each member.
  const replaced = (value: unknown, index: number, isId = false): unknown => {
    if (Array.isArray(value)) return value.map((member) => replaced(member, index, isId));
    if (isObject(value)) {
      return Object.fromEntries(
        Object.entries(value).map(([name, member]) => [name, replaced(member, index, NAMES_IDS.test(name))]),
      );
    }
    const at = isId && isText(value) ? REFERENCE.exec(value)?.[1] : undefined;
    if (at === undefined) return value;
    const number = Number(at);
    // Only earlier operations count: in operation 1, "$0" is valid and "$1" is an error. The text
    // then stays as it was, and the pass goes on to collect further errors.
    if (!isCount(number) || number >= index) {
      errors.push(`operations[${index}] 引用 ${value} 必须指向此前操作`);
      return value;
    }
    const made = madeBy(resolved[number]!);
    if (!made) errors.push(`operations[${index}] 引用 ${value} 没有可用 ID 输出`);
    return made || value;
  };
  // Each result is pushed before the next operation is read, so references can chain: "$1" may
  // point to an update whose nodeId was itself "$0".
  for (const [index, operation] of operations.entries()) {
    resolved.push(replaced(operation, index) as CanvasOperation);
  }
  return { operations: resolved, errors };
}

/**
 * An added link has only the id it was given, since wholeEdge runs later. An empty result is
 * reported as an error by the caller.
 */
const madeBy = ({ op, node, edge, nodeId, edgeId }: CanvasOperation): string => {
  if (op === 'addNode') return textOf(objectOf(node).id);
  return op === 'addEdge' ? textOf(objectOf(edge).id) : textOf(nodeId) || textOf(edgeId);
};
