// What an agent adds to a canvas: whole nodes and whole links, made of the little that it wrote.
import { besideAllNodes, placeDerived } from '../../../../config/canvas-model/geometry/node-placement.ts';
import { mediaKindOf, nodeKind } from '../../../../config/canvas-model/kinds/kinds.ts';
import { canvasEdgePurpose } from '../../../../config/canvas-model/links/connected-inputs.ts';
import {
  GENERIC_SOURCE_PORT,
  GENERIC_TARGET_PORT,
  isCustomNode,
  resolveNodePorts,
} from '../../../../config/canvas-model/links/node-ports.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasNode,
  Point,
} from '../../../../config/contracts/canvas-document.ts';
import {
  isNonBlank,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { dataNamesOf, dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { customNodeRegistry } from '../../../canvas-engine/custom-nodes/custom-node-registry.ts';
import { customNodeSnapshotFields } from '../../../canvas-engine/custom-nodes/custom-node-snapshot.ts';
import { newNodeGeometry, newNodeId } from '../../../canvas-engine/edits/node-factory.ts';
import { placeOfShot } from './shot-place.ts';

type NodesById = ReadonlyMap<string, CanvasNode>;

const MAX_ID = 120;
/**
 * Leaves room for what is added: 90 characters and "_input_" make 97 before the count.
 */
const EDGE_ID_STEM = 90;

/**
 * Runs of other characters become one underscore, then the start is cut to a letter or digit: "*
 * my card" becomes "_my_card" and then "my_card". An id with nothing left, such as "镜头", is
 * replaced by a new one.
 */
export const plainNodeId = (id: string): string =>
  id
    .replaceAll(/[^A-Za-z0-9_-]+/g, '_')
    .replace(/^[^A-Za-z0-9]+/, '')
    .slice(0, MAX_ID) || newNodeId();

/** Where a new card holds the words that it begins with; nothing for a kind that has none. */
export function newCardWords(type: string, words: string): JsonObject | undefined {
  // Pictures and videos keep their words as a prompt; sound and kinds written in place keep them
  // as text.
  const medium = mediaKindOf(type);
  if (medium === 'image' || medium === 'video') return { prompt: words };
  return medium === 'audio' || nodeKind(type)?.isWrittenInPlace ? { text: words } : undefined;
}

/** What a shot or a picture is to show is its prompt, also where it is given as the text of its card. */
export function withOwnWords({ type }: CanvasNode, data: JsonObject): JsonObject {
  const { text, ...others } = data;
  // A prompt that is given too wins: the data then go on unchanged, with their text still in them.
  const words = isText(text) && data.prompt === undefined ? newCardWords(type, text) : undefined;
  // For a picture, {text: "a cat", title: "x"} becomes {title: "x", prompt: "a cat"}. Where the
  // words belong in "text" anyway, the data are returned as they were.
  return words && !('text' in words) ? { ...others, ...words } : data;
}

/** Whoever can't see the canvas names no place: beside the card that it has to do with, or beside all. */
export function withPlace(
  given: unknown,
  document: CanvasDocument,
  related: CanvasNode | undefined,
): unknown {
  // A position that is given stays, even a malformed one; it isn't replaced by a free place.
  if (!isObject(given) || !isText(given.type) || given.position !== undefined) return given;
  // The words count as data here because the size is worked out from the data; they aren't written
  // into the node that is returned.
  const data = { ...objectOf(given.data), ...(isText(given.text) && newCardWords(given.type, given.text)) };
  // The origin is a mere stand-by, as nothing but the size is used. A kind without a size is
  // placed as a point.
  const { size = { width: 0, height: 0 } } = newNodeGeometry(given.type, { x: 0, y: 0 }, data);
  // A shot asks for its place in the story first; if there is none, it is placed like any other
  // card.
  const position =
    (given.type === 'clip' && placeOfShot(document, related, size)) ||
    (related ? placeDerived(document, related, size) : besideAllNodes(document, size));
  return { ...given, position };
}

/** What is no node is passed on as it is: the check says what is wrong with it. */
export function wholeNode(given: unknown): unknown {
  // Needs a position already, so a node without one has to pass through withPlace before.
  if (!isObject(given) || !isText(given.id) || !isText(given.type) || !isObject(given.position)) return given;
  const { id, type, title, text, data: named, ...others } = given;
  const { data, rest } = withDataBeside(type, objectOf(named), others);
  const position = given.position as unknown as Point;
  const fresh = newNodeGeometry(type, position, {}, { id });
  const words = isText(text) ? newCardWords(type, text) : undefined;
  // Later members win: defaults of the kind, its declaration, the words, the data, the title. A
  // prompt in the data therefore beats the text of a picture, while in a card of type "text" its
  // own text comes last and beats the data.
  const written: JsonObject = {
    ...fresh.data,
    ...declarationOf(data),
    ...words,
    ...data,
    ...(isText(title) && { title }),
    ...(type === 'text' && words),
  };
  // A file can't be ready with nothing to show: without any asset or address its status goes back
  // to that of a new card. Cards whose model is "plugin" are left out of this.
  const claims = type === 'file' && written.status === 'ready' && written.model !== 'plugin';
  const hasSource = [given.assetId, written.assetId, written.fileUrl, written.url].some(Boolean);
  if (claims && !hasSource) written.status = fresh.data.status;
  // The geometry is worked out a second time, now with the full data. Other members that the agent
  // gave then replace those of the new card, but not its data.
  const whole = { ...newNodeGeometry(type, position, written, { id }), ...rest, data: written };
  // Text that the kind can't hold stays on the node, so that addNode refuses it with a reason
  // instead of losing it silently. Blank text is dropped.
  return words || !isNonBlank(text) ? whole : { ...whole, text };
}

/** What nodes hold themselves, though their data may, too. */
const OF_THE_NODE = ['assetId', 'rotation'];

/** Models write a colour or a duration beside the title, where nobody would read it. */
function withDataBeside(type: string, data: JsonObject, others: JsonObject) {
  const names = dataNamesOf(type);
  const isData = ([name]: [string, unknown]) => names?.includes(name) && !OF_THE_NODE.includes(name);
  // A group that nothing falls into is missing from the result, hence the empty defaults.
  const { beside = [], rest = [] } = Object.groupBy(Object.entries(others), (member) =>
    isData(member) ? 'beside' : 'rest',
  );
  // What stands in the data wins over the same name beside them.
  return { data: { ...Object.fromEntries(beside), ...data }, rest: Object.fromEntries(rest) };
}

/** Links are judged by the ports that a kind declares. */
function declarationOf({ customNodeTypeId }: JsonObject): JsonObject {
  const definition = isNonEmptyText(customNodeTypeId)
    ? customNodeRegistry.findCustomNodeDefinition(customNodeTypeId)
    : undefined;
  // Fields of a definition that isn't found are left out; the data of the card then speak for
  // themselves.
  return definition ? customNodeSnapshotFields(definition) : {};
}

export function wholeEdge(given: unknown, nodes: NodesById): unknown {
  // Takes "source", "target" and the handles as other names for the ends and ports, and leaves
  // them out of the finished edge.
  const { source, target, sourceHandle, targetHandle, ...edge } = objectOf(given);
  const sourceNodeId = edge.sourceNodeId ?? source;
  const targetNodeId = edge.targetNodeId ?? target;
  // Without both ends there is nothing to complete; the edge goes back as it came, for the check
  // to judge.
  if (!isNonEmptyText(sourceNodeId) || !isNonEmptyText(targetNodeId)) return given;
  const ends = { ...edge, sourceNodeId, targetNodeId };
  const [from, to] = [sourceNodeId, targetNodeId].map((id) => nodes.get(id));
  const sourcePortId = edge.sourcePortId ?? sourceHandle;
  const targetPortId = edge.targetPortId ?? targetHandle;
  const isPlain = sourcePortId === undefined && targetPortId === undefined;
  const isGeneric = sourcePortId === GENERIC_SOURCE_PORT && targetPortId === GENERIC_TARGET_PORT;
  const joinsGroup = isPlain && (from?.type === 'group' || to?.type === 'group');
  // Generic ports join cards as a whole. They also serve where an end isn't among the nodes, since
  // no ports can be looked up for it.
  if (isGeneric || joinsGroup || !from || !to) {
    const ports = { sourcePortId: GENERIC_SOURCE_PORT, targetPortId: GENERIC_TARGET_PORT };
    return { ...ends, ...ports, dataType: edge.dataType ?? 'asset' };
  }
  const { outputs } = resolveNodePorts(from);
  const { inputs } = resolveNodePorts(to);
  // The named port first, then the first whose type some input takes, then simply the first. With
  // outputs text and image and a single input image, image is chosen although text comes before
  // it.
  const output =
    outputs.find(({ id }) => id === sourcePortId) ??
    outputs.find(({ dataType }) => inputs.some((input) => input.dataType === dataType)) ??
    outputs[0];
  // Chosen after the output, because it looks for the type of that one.
  const input =
    inputs.find(({ id }) => id === targetPortId) ??
    inputs.find(({ dataType }) => dataType === output?.dataType) ??
    inputs[0];
  // Two cards that say nothing of fitting ports are linked as a whole.
  if (isPlain && output?.dataType !== input?.dataType && !isCustomNode(from) && !isCustomNode(to)) {
    const ports = { sourcePortId: GENERIC_SOURCE_PORT, targetPortId: GENERIC_TARGET_PORT };
    return { ...ends, ...ports, dataType: edge.dataType ?? 'asset' };
  }
  // Ports that were named are kept even if the card has none of that id; they aren't quietly
  // exchanged for a fitting one.
  return {
    ...ends,
    sourcePortId: sourcePortId ?? output?.id,
    targetPortId: targetPortId ?? input?.id,
    dataType: edge.dataType ?? output?.dataType ?? input?.dataType ?? 'asset',
  };
}

/** A new node that names its sources is linked with them, unless the list or the canvas does so already. */
export function missingInputs(
  operations: readonly JsonObject[],
  stored: readonly CanvasEdge[],
  nodes: NodesById,
): { edges: CanvasEdge[]; errors: string[] } {
  // Looks the cards up by their ids in the given nodes, so these must include the new cards
  // already; others are passed over.
  const asking = operations.flatMap((operation) => {
    const node = nodes.get(String(objectOf(operation.node).id));
    return operation.op === 'addNode' && node ? [{ node, named: listOf(operation.sourceNodeIds) }] : [];
  });
  const errors: string[] = [];
  const wanted = asking.flatMap(({ node, named }) => {
    const sources = [...named, objectOf(node.data).sourceNodeId].filter(isNonEmptyText);
    // References must lead to exactly one card. With none or several no link is guessed, and the
    // reference is reported.
    const providers = dependencyReferences(node).flatMap((reference) => {
      const [provider, ...others] = providersOf(reference, node, nodes);
      if (provider && others.length === 0) return [provider.id];
      errors.push(`CANVAS_DEPENDENCY_REFERENCE_AMBIGUOUS_OR_MISSING:${reference}`);
      return [];
    });
    // A card may be named as a source and also be found by its medium; it is linked once.
    return [...new Set([...sources, ...providers])].map((sourceNodeId) => ({ sourceNodeId, node }));
  });
  // The errors go back even when there is nothing to link.
  if (wanted.length === 0) return { edges: [], errors };

  const added = operations.flatMap(({ op, edge }) =>
    op === 'addEdge' && isObject(edge) ? [edge as unknown as CanvasEdge] : [],
  );
  const known = [...stored, ...added];
  const ids = new Set(known.map(({ id }) => id));
  // Written as JSON so that pairs can't run together: with a plain hyphen, "a-b" and "c" would
  // equal "a" and "b-c".
  const pairOf = (source: string, target: string) => JSON.stringify([source, target]);
  // Links for another purpose don't count, so such a pair still gets its input link.
  const linked = new Set(
    known
      .filter((edge) => canvasEdgePurpose(edge, nodes) === 'input')
      .map(({ sourceNodeId, targetNodeId }) => pairOf(sourceNodeId, targetNodeId)),
  );
  const edges = wanted
    .filter(({ sourceNodeId, node }) => !linked.has(pairOf(sourceNodeId, node.id)))
    .map(({ sourceNodeId, node }): CanvasEdge => {
      // If "shot1_input_0" is taken, the next is "shot1_input_1". Each new id is noted at once, or
      // two sources of one card would get the same.
      const stem = `${node.id.slice(0, EDGE_ID_STEM)}_input_`;
      let count = 0;
      while (ids.has(`${stem}${count}`)) count += 1;
      const id = `${stem}${count}`;
      ids.add(id);
      return {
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
    });
  return { edges, errors };
}

/** The media that a node says it was made from. */
function dependencyReferences(node: CanvasNode): string[] {
  const { sourceAssetId, referenceAssetIds } = objectOf(node.data);
  return [...new Set([sourceAssetId, ...listOf(referenceAssetIds)].filter(isNonEmptyText))];
}

function identitiesOf(node: CanvasNode): unknown[] {
  // Cards without slots have just the two places where an asset may be named.
  const { assetId, slots = [] } = dataOf(node);
  return [node.assetId, assetId, ...slots.map((slot) => slot.assetId)];
}

function providersOf(reference: string, asking: CanvasNode, nodes: NodesById): CanvasNode[] {
  // An id of a node goes before an asset of the same name, and is unambiguous by itself.
  const named = nodes.get(reference);
  if (named) return [named];
  // The asking card is left out, since it may carry the very medium that it refers to.
  return [...nodes.values()].filter((node) => node !== asking && identitiesOf(node).includes(reference));
}
