// What a link that the user drew from one card to another becomes.

import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { deriveEdgeId } from '../../../config/canvas-model/document/node-identity.ts';
import {
  isComfyNativeCard,
  isComfyNativeLink,
  matchesComfyNativeType,
} from '../../../config/canvas-model/kinds/comfy-native-node.ts';
import { canvasEdgePurpose } from '../../../config/canvas-model/links/connected-inputs.ts';
import { canConnectNodes } from '../../../config/canvas-model/links/edge-validity.ts';
import { GENERIC_SOURCE_PORT, GENERIC_TARGET_PORT } from '../../../config/canvas-model/links/node-ports.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasNode,
  Point,
} from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { nodeDisplayTitle } from '../scene/card-entries.ts';
import { orientPluginConnection } from './point-queries.ts';

export interface ConnectionCallbacks {
  doc: CanvasDocument;
  onSelectionChange(ids: readonly string[]): void;
  onAddEdge(edge: CanvasEdge): void;
  onDeleteEdge(id: string): void;
  onConnectToEmpty(source: string, port: string, x: number, y: number, how: 'drop' | 'click'): void;
  onEditBegin(): void;
  onEditEnd(): void;
}

export interface ComfyPairing {
  sourceId: string;
  outputId: string;
  inputId: string;
  label: string;
}

/**
 * Sorts a drawn link into one of four outcomes: nothing, the offer of a new node, a link between
 * native ports, or a link between whole nodes. An end over empty canvas arrives as an undefined
 * targetId.
 */
export function connectNodes(
  properties: ConnectionCallbacks,
  sourceId: string,
  targetId: string | undefined,
  { x, y }: Point,
  dropped: boolean,
): void {
  if (sourceId === targetId) return;
  if (!targetId) {
    properties.onConnectToEmpty(sourceId, GENERIC_SOURCE_PORT, x, y, dropped ? 'drop' : 'click');
    return;
  }
  const { doc } = properties;
  const nodes = nodesById(doc);
  const [source, target] = [nodes.get(sourceId), nodes.get(targetId)];
  if (isComfyNativeCard(source) && isComfyNativeCard(target)) {
    connectComfyCards(properties, source as CanvasNode, target as CanvasNode);
    return;
  }
  // From here on the ends come from the pair and not from the direction in which the user drew.
  const pair = orientPluginConnection(doc, sourceId, targetId);
  if (!canConnectNodes(doc, pair.sourceNodeId, pair.targetNodeId)) return;
  properties.onAddEdge(wholeNodeLink(doc, pair.sourceNodeId, pair.targetNodeId));
}

export function wholeNodeLink(
  document: Pick<CanvasDocument, 'edges'>,
  sourceNodeId: string,
  targetNodeId: string,
): CanvasEdge {
  const id = deriveEdgeId(sourceNodeId, targetNodeId);
  // An edge that tells the origin may hold the id already, and the store would refuse a second one.
  const isTaken = document.edges.some((edge) => edge.id === id);
  // Both ends sit on the generic ports, and wholeNodeInputs finds such links by exactly that.
  return {
    id: isTaken ? `edge_${randomUUID()}` : id,
    sourceNodeId,
    targetNodeId,
    sourcePortId: GENERIC_SOURCE_PORT,
    targetPortId: GENERIC_TARGET_PORT,
    dataType: 'asset',
    semanticType: 'derivation',
    purpose: 'input',
    animated: false,
  };
}

/** The free inputs of the target, each with every output of the sources that fits. */
export function comfyPairings(
  document: CanvasDocument,
  sources: readonly CanvasNode[],
  target: CanvasNode,
): ComfyPairing[] {
  const links = document.edges.filter(isComfyNativeLink);
  // An input that already has a native link is not offered again, so each input keeps a single
  // feed.
  const fed = new Set(
    links.filter(({ targetNodeId }) => targetNodeId === target.id).map(({ targetPortId }) => targetPortId),
  );
  const free = nativePorts(target, 'inputs').filter((input) => !fed.has(input.id));
  // Cards that the target feeds, directly or through others, cannot be its source, since that
  // would close a loop. With links A to B and B to C, target A rules out A, B and C.
  const later = withAllFedBy(links, target.id);
  // Each fitting combination becomes an entry of its own: one source with two outputs that both
  // fit two free inputs yields four pairings.
  return sources
    .filter(({ id }) => !later.has(id))
    .flatMap((source) =>
      free.flatMap((input) =>
        nativePorts(source, 'outputs')
          .filter((output) => matchesComfyNativeType(output.kind, input.kind))
          .map((output) => ({
            sourceId: source.id,
            outputId: output.id,
            inputId: input.id,
            label: `${nodeDisplayTitle(source)} · ${output.name}`,
          })),
      ),
    );
}

/**
 * Links the two cards only if there is exactly one way to do so. With no pairing or several it
 * adds nothing and selects the target instead.
 */
function connectComfyCards(properties: ConnectionCallbacks, source: CanvasNode, target: CanvasNode): void {
  const { doc } = properties;
  const [pairing, ...others] = comfyPairings(doc, [source], target);
  if (!pairing || others.length > 0) {
    // Its card offers the ports to choose from.
    properties.onSelectionChange([target.id]);
    return;
  }
  // The removal and the addition belong to one edit. The finally block closes it even if a
  // callback throws, so no edit is left open.
  properties.onEditBegin();
  try {
    // The list is worked out from doc before the first removal, so deleting does not disturb the
    // loop.
    for (const { id } of wholeNodeInputs(doc, source.id, target.id)) properties.onDeleteEdge(id);
    properties.onAddEdge(comfyLink(pairing, target.id));
  } finally {
    properties.onEditEnd();
  }
}

/** What a link between two ports takes the place of. */
export function wholeNodeInputs(document: CanvasDocument, sourceId: string, targetId: string): CanvasEdge[] {
  // Purpose is checked besides the ports, so a generic link that serves something other than input
  // survives.
  const nodes = nodesById(document);
  return document.edges.filter(
    (edge) =>
      edge.sourceNodeId === sourceId &&
      edge.targetNodeId === targetId &&
      edge.sourcePortId === GENERIC_SOURCE_PORT &&
      edge.targetPortId === GENERIC_TARGET_PORT &&
      canvasEdgePurpose(edge, nodes) === 'input',
  );
}

/**
 * The id is random and not derived from the two cards, because the same pair may be linked through
 * several ports.
 */
export const comfyLink = (
  { sourceId, outputId, inputId }: Omit<ComfyPairing, 'label'>,
  targetNodeId: string,
): CanvasEdge => ({
  id: `edge_${randomUUID()}`,
  sourceNodeId: sourceId,
  targetNodeId,
  sourcePortId: outputId,
  targetPortId: inputId,
  dataType: 'asset',
  semanticType: 'derivation',
  purpose: 'input',
  animated: false,
});

/**
 * Collects the node and everything downstream of it along the given links.
 */
function withAllFedBy(links: readonly CanvasEdge[], nodeId: string): ReadonlySet<string> {
  const reached = new Set([nodeId]);
  // A Set also visits entries added while it is being looped over, so this one loop follows chains
  // of any length. Ids already present are not added twice, which ends it on circular links too.
  for (const id of reached) {
    for (const link of links) if (link.sourceNodeId === id) reached.add(link.targetNodeId);
  }
  return reached;
}

/**
 * A card without native ports gives an empty list and therefore no pairings.
 */
const nativePorts = (node: CanvasNode, side: 'inputs' | 'outputs') =>
  dataOf(node).comfyNativePorts?.[side] ?? [];
