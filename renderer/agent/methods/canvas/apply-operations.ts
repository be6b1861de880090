// Carries out the edits of an agent on a copy of the canvas: all of them, or none and everything that speaks against them.
import { ancestorsOf, nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { withoutLooseEnds, withoutParent } from '../../../../config/canvas-model/edits/loose-ends.ts';
import { canvasModeOf, fitGroupsToChildren } from '../../../../config/canvas-model/geometry/node-geometry.ts';
import { placedNode } from '../../../../config/canvas-model/geometry/node-place.ts';
import { isPoint } from '../../../../config/canvas-model/geometry/node-placement.ts';
import { GROUP_COLOURS, isGroupColour } from '../../../../config/canvas-model/groups/group-colours.ts';
import { rewireGroupEdges } from '../../../../config/canvas-model/groups/rewired-edges.ts';
import { autoNodeSize, sameSize } from '../../../../config/canvas-model/kinds/auto-node-size.ts';
import { NODE_KINDS, nodeKind } from '../../../../config/canvas-model/kinds/kinds.ts';
import { edgeFault } from '../../../../config/canvas-model/links/edge-validity.ts';
import { audioDialogueDataIssue } from '../../../../config/contracts/agents/dialogue-data.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasMode,
  CanvasNode,
  Size,
} from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { dataNamesOf } from '../../../../config/contracts/node-data/node-data.ts';
import { customNodeRegistry } from '../../../canvas-engine/custom-nodes/custom-node-registry.ts';
import { withOwnWords } from './canvas-additions.ts';
import { type CanvasOperation, planCanvasOperations } from './canvas-operations.ts';
import { declaredNodeData } from './declared-node-data.ts';
import { keptOnCard } from './kept-members.ts';
import { withShotTimes } from './shot-times.ts';

/** The canvas while the list is carried out. Nodes are looked up for each operation, so they stay in one map. */
interface Draft {
  /**
   * Places and sizes are kept per mode; the one of the stored document holds for the whole list.
   */
  readonly mode: CanvasMode;
  readonly nodes: Map<string, CanvasNode>;
  /**
   * Ids deleted so far, so that deleting a card after its group, in the same list, is no fault.
   */
  readonly gone: Set<string>;
  /**
   * Replaced by a new array at each change and not altered in place, because it begins as the
   * array of the given document.
   */
  edges: CanvasEdge[];
  /**
   * Set once a card has been put into a group; the edges are then rewired after the last
   * operation.
   */
  joinsGroups: boolean;
  /** What the operations have given of each card's data. */
  readonly written: Map<string, JsonObject>;
}

/** Changes the draft, or answers what speaks against it. */
type Applier = (draft: Draft, operation: CanvasOperation) => string | undefined;

/** What becomes of a card with the data that it was given; fails where that can't be. */
export type BindNode = (node: CanvasNode, written: JsonObject) => CanvasNode;

/**
 * Works on copies and leaves the given document as it is. Faults of single operations are gathered
 * into one failure, but one thrown by bind or by the later steps goes straight to the caller.
 */
export function applyCanvasOperations(
  document: CanvasDocument,
  given: unknown,
  bind?: BindNode,
): CanvasDocument {
  const { document: changed, errors, code } = draftCanvas(document, given, bind);
  // The code of a declared card's fault comes before the general one; the text holds the faults
  // joined in the order in which they were found.
  if (errors.length > 0) throw failure(code ?? 'CANVAS_OPERATIONS_INVALID', { text: errors.join('; ') });
  return changed;
}

function draftCanvas(
  document: CanvasDocument,
  given: unknown,
  bind?: BindNode,
): { document: CanvasDocument; errors: readonly string[]; code?: string } {
  if (!Array.isArray(given)) return { document, errors: ['operations 必须是数组'] };
  // Planning may already have found faults. Those of the operations are added to the same list, so
  // both are told together.
  const { operations, errors } = planCanvasOperations(document, listOf(given));
  // The map is a copy, so adding and deleting cards here doesn't touch the index of the document.
  const draft: Draft = {
    mode: canvasModeOf(document),
    nodes: new Map(nodesById(document)),
    gone: new Set(),
    edges: document.edges,
    joinsGroups: false,
    written: new Map(),
  };
  // Stays unset where an applier only answers with a text; of several thrown codes the first is
  // kept.
  let code: string | undefined;
  const faultOf = (operation: CanvasOperation): string | undefined => {
    // A plain lookup would also find inherited names: an operation called "toString" would come
    // upon the method of Object.
    if (!Object.hasOwn(APPLIERS, operation.op)) return 'there is no such operation';
    try {
      return APPLIERS[operation.op]!(draft, operation);
    } catch (error) {
      // Callers know some faults of declared cards by their names.
      code ??= failureOf(error).code;
      return messageOf(error);
    }
  };
  // Goes on after a fault, so that one answer names as many as possible. A fault may bring others
  // after it: if addNode is refused, a later moveNode of that card finds no node.
  for (const [index, operation] of operations.entries()) {
    const fault = faultOf(operation);
    if (fault) errors.push(`operations[${index}] ${operation.op}: ${fault}`);
  }
  // Stops before bind and the checks of data, which would otherwise judge a draft that was only
  // partly changed.
  if (errors.length > 0) return { document, errors, ...(code && { code }) };
  const { written } = draft;
  // Walks the cards that are left, so data written to a card that a later operation deleted is
  // never bound.
  const nodes = [...draft.nodes.values()].map((node) =>
    bind && written.has(node.id) ? bind(node, written.get(node.id)!) : node,
  );
  for (const { id, type, data } of nodes) {
    // A kind without a check of its own counts as sound.
    const isSound = nodeKind(type)?.isValidData ?? (() => true);
    // Undefined for a card that this list has added; such a card has to be sound, since there is
    // no earlier damage to excuse it.
    const stored = nodesById(document).get(id);
    // One that was damaged before may still be changed.
    if (!written.has(id) || isSound(data) || (stored && !isSound(stored.data))) continue;
    errors.push(`${id}: this data fits no card of type "${type}". ${OF_ITS_KIND}`);
  }
  if (errors.length > 0) return { document, errors };
  // Needs the final nodes, as a card may change its group several times in one list. Without any
  // joining the edges stay as the draft has them.
  const edges = draft.joinsGroups
    ? rewireGroupEdges({ ...document, edges: draft.edges }, nodes)
    : draft.edges;
  // Loose ends go first, so that groups are fitted to what is really left on the canvas.
  const edited = fitGroupsToChildren(withoutLooseEnds({ ...document, nodes, edges }));
  const changed = withShotTimes(document, edited, written);
  // The time is set even if the list has changed nothing, so two runs on the same document don't
  // give equal results.
  return { document: { ...changed, lastModified: Date.now() }, errors };
}

/** Those of earlier versions are only kept. A shot comes last in its story. */
export const ADDED_KINDS = [...NODE_KINDS.flatMap(({ id, catalog }) => (catalog ? id : [])), 'clip'];

const OF_ITS_KIND =
  'What a card shows is named by its assetId alone; leave out status, progress and slots, which follow from it.';

const findDefinition = customNodeRegistry.findCustomNodeDefinition;

/**
 * Zero, negative and non-finite figures are refused: {width: 0, height: 100} is no size.
 */
const isSize = (value: unknown): value is Size =>
  isObject(value) &&
  isFiniteNumber(value.width) &&
  isFiniteNumber(value.height) &&
  value.width > 0 &&
  value.height > 0;

/**
 * Wraps a change of one existing card into an applier. The change answers with the new card, or
 * with a text that is taken as the fault.
 */
const onNode =
  (change: (node: CanvasNode, operation: CanvasOperation, draft: Draft) => CanvasNode | string): Applier =>
  (draft, operation) => {
    const node = draft.nodes.get(textOf(operation.nodeId));
    if (!node) return `there is no node "${operation.nodeId}"`;
    const changed = change(node, operation, draft);
    if (isText(changed)) return changed;
    // Setting a key that is there already keeps its place in the map, so the order of the cards on
    // the canvas doesn't change.
    draft.nodes.set(node.id, changed);
    return undefined;
  };

/** Data that were copied from another card name its versions, too: its user could save nothing any more that he writes there. */
const ownData = ({ backingDocumentId: _, ...data }: JsonObject): JsonObject => data;

/**
 * Each entry either changes the draft or returns a fault, and checks before it changes anything: a
 * refused operation leaves no half of itself behind.
 */
const APPLIERS: Readonly<Record<string, Applier>> = {
  addNode(draft, { node }) {
    if (!isObject(node) || !isText(node.id) || !isText(node.type) || !isPoint(node.position)) {
      return 'a node needs "id" and "type", and perhaps "position" {x, y}';
    }
    const kind = nodeKind(node.type);
    if (!kind) return `there is no node type "${node.type}"; there are ${ADDED_KINDS.join(', ')}`;
    // Answered with the method to use instead, so that the model can correct its list.
    if (kind.pluginId) {
      return `"${node.type}" is an editor: add it by plugin.instantiate with pluginId "${kind.pluginId}"`;
    }
    // Asks the draft and not the stored canvas: an id that was deleted earlier in the list may be
    // used again, and one added earlier may not.
    if (draft.nodes.has(node.id)) return `there is a node "${node.id}" already`;
    // Words that the kind can hold have been moved into its data by wholeNode; text still on the
    // node itself has found no place there.
    if (node.text !== undefined) {
      return `a node of type "${node.type}" holds no text: write it into one of type "text"`;
    }
    const written = ownData(objectOf(node.data));
    // The first issue found is the one that is told; the later checks aren't run then.
    const issue =
      unknownMembers(node.type, written) ??
      keptOnCard(written) ??
      strangeColour(node.type, written) ??
      audioDialogueDataIssue(node.type, written);
    if (issue) return issue;
    // There is no card yet whose declaration could be compared, hence undefined.
    const data = declaredNodeData(undefined, node.type, written, findDefinition);
    draft.nodes.set(node.id, { ...node, data } as unknown as CanvasNode);
    // What was given is noted, not the completed data, so that bind and the shot times can tell
    // what the agent itself has asked for.
    draft.written.set(node.id, written);
    return undefined;
  },
  updateNode: onNode((node, { data: given }, { mode, written }) => {
    if (!isObject(given)) return 'it needs "data"';
    // Before the check of names, because a "text" meant as a prompt would otherwise be judged as a
    // member that the kind may not have.
    const data = withOwnWords(node, ownData(given));
    // The stored data go along here: a name that the card holds already may be written again even
    // if its kind doesn't list it.
    const issue =
      unknownMembers(node.type, data, node.data) ??
      keptOnCard(data, node.data) ??
      strangeColour(node.type, data) ??
      audioDialogueDataIssue(node.type, data);
    if (issue) return issue;
    const declared = declaredNodeData(node, node.type, data, findDefinition);
    // Merged one level deep: members that aren't named stay, while a nested object is replaced as
    // a whole.
    const changed = { ...node, data: { ...node.data, ...declared } };
    // Several updates of one card add up, the later winning: {title: "A"} and then {prompt: "B"}
    // are noted as both.
    written.set(node.id, { ...written.get(node.id), ...data });
    // As large as its new content asks, unless somebody has given it a size.
    const size = autoNodeSize(changed, { mode });
    // Compared with the size for the present mode, or the general one if the mode has none; an
    // equal size leaves the card's geometry untouched.
    return size && !sameSize(size, node.sizesByMode?.[mode] ?? node.size)
      ? placedNode(changed, mode, { size })
      : changed;
  }),
  // Nothing but the figures: words would stay beside them, and no card would tell whose they are.
  moveNode: onNode((node, { position }, { mode }) =>
    isPoint(position)
      ? placedNode(node, mode, { position: { x: position.x, y: position.y } })
      : 'it needs "position" {x, y}',
  ),
  resizeNode: onNode((node, { size }, { mode }) =>
    isSize(size)
      ? placedNode(node, mode, { size: { width: size.width, height: size.height } })
      : 'it needs "size" {width, height}',
  ),
  setParent: onNode((node, { parentId }, draft) => {
    // Null alone takes a card out of its group. A missing parentId goes on to the lookup like any
    // other value.
    if (parentId === null) return withoutParent(node);
    // Found in the draft, so a group that was added earlier in the same list will do.
    const parent = draft.nodes.get(textOf(parentId));
    if (parent?.type !== 'group') return `there is no group "${parentId}"`;
    // Compares objects, which works because the ancestors come from the same map. If A lies in B,
    // putting B into A is refused: B is among the ancestors of A.
    const isWithin = parent === node || ancestorsOf(parent, draft.nodes).includes(node);
    if (isWithin) return 'a group can’t be put into itself';
    draft.joinsGroups = true;
    return { ...node, parentId: parent.id };
  }),
  deleteNode(draft, { nodeId }) {
    const node = draft.nodes.get(textOf(nodeId));
    // With its group.
    if (!node && draft.gone.has(textOf(nodeId))) return undefined;
    if (!node) return `there is no node "${nodeId}"`;
    // Gathered in full before the first card is deleted, since the way up from a member leads
    // through groups that are about to go.
    const gone = new Set([node.id, ...membersWithin(node, draft.nodes)]);
    for (const id of gone) {
      draft.nodes.delete(id);
      draft.gone.add(id);
    }
    // Edges at either end of a deleted card go at once, so later operations don't meet them.
    draft.edges = draft.edges.filter((edge) => !gone.has(edge.sourceNodeId) && !gone.has(edge.targetNodeId));
    return undefined;
  },
  addEdge(draft, { edge }) {
    const given = objectOf(edge) as unknown as CanvasEdge;
    if (draft.edges.some(({ id }) => id === given.id)) return `there is an edge "${given.id}" already`;
    // Checked against the draft, so an edge may join cards that were added further up in the list,
    // but not ones already deleted.
    const fault = edgeFault(given, draft.nodes);
    if (fault === 'form') return 'an edge needs "id", "sourceNodeId" and "targetNodeId"';
    if (fault) return `these nodes can’t be linked like this (${fault})`;
    draft.edges = [...draft.edges, given];
    return undefined;
  },
  deleteEdge(draft, { edgeId }) {
    const edges = draft.edges.filter(({ id }) => id !== edgeId);
    // An equal length means that the filter has met no such id.
    if (edges.length === draft.edges.length) return `there is no edge "${edgeId}"`;
    draft.edges = edges;
    return undefined;
  },
};

/** What nobody would ever show or read isn't stored, or it would count as done. */
function unknownMembers(type: string, data: JsonObject, stored: object = {}): string | undefined {
  // A kind that lists no names gives undefined, and then nothing is refused below.
  const names = dataNamesOf(type);
  const strange = Object.keys(data).filter(
    (name) => !names?.includes(name) && !Object.hasOwn(stored, name) && !isDeclared(name),
  );
  if (!names || strange.length === 0) return undefined;
  // Kinds from the catalog that know at least one of the strange names, as a hint where the data
  // may belong.
  const others = NODE_KINDS.flatMap(({ id, catalog }) =>
    catalog && strange.some((name) => dataNamesOf(id)?.includes(name)) ? id : [],
  );
  const elsewhere = others.length > 0 ? ` (only ${others.join(', ')} can)` : '';
  return `a node of type "${type}" has no ${strange.join(', ')}${elsewhere}; its data may hold ${names.join(', ')}`;
}

/** One that isn't drawn would count as done. */
const strangeColour = (type: string, { color }: JsonObject): string | undefined =>
  type !== 'group' || color === undefined || isGroupColour(color)
    ? undefined
    : `a group has no color "${color}": it is ${GROUP_COLOURS.map(({ name }) => name).join(', ')}, or any other as "#rrggbb"`;

/** They are checked with the declaration of a kind, and with the drawing. */
const isDeclared = (name: string) => name.startsWith('customNode') || name === 'drawingLayerEdits';

/** At any depth. Only groups have members, and walking all nodes for each other card would be slow. */
function membersWithin(group: CanvasNode, nodes: ReadonlyMap<string, CanvasNode>): string[] {
  // An empty list, so deleteNode then removes just the card itself.
  if (group.type !== 'group') return [];
  // Finds members by walking up from each card, which covers groups within groups. The group isn't
  // part of the answer, and deleteNode adds it.
  return [...nodes.values()].filter((node) => ancestorsOf(node, nodes).includes(group)).map(({ id }) => id);
}
