// A document as the canvas draws it: the rectangles of its cards and the curves of its edges.

import { nodesById, remembered } from '../../../config/canvas-model/document/document-index.ts';
import { nodeInteractionPolicy } from '../../../config/canvas-model/edits/node-interaction-policy.ts';
import {
  canvasModeOf,
  isCollapsedGroup,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import {
  collapsedGroupIds,
  isHiddenInCollapsedGroup,
} from '../../../config/canvas-model/groups/nodes-at-point.ts';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import type { CanvasDocument, CanvasNode, Point, Size } from '../../../config/contracts/canvas-document.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { cardZIndex, lowestCardZIndex, nodeDisplayTitle } from './card-entries.ts';
import type { EdgeGeometry } from './edge-geometry.ts';
import { buildEdgeIndex, changedEdgeIndex, type EdgeIndex } from './edge-index.ts';
import { type DrawableEdge, projectEdgesThroughGroups } from './group-projection.ts';
import { changedRectIndex, createRectIndex, type Rect, type RectIndex, rectsMeet } from './rect-index.ts';

export interface SceneCard extends Rect {
  node: CanvasNode;
  title: string;
  order: number;
  layer: number;
  /** The card's place in the drawing order, counted from the lowest. */
  rank: number;
  positionLocked: boolean;
  width: number;
  height: number;
}

export interface CanvasScene {
  document: CanvasDocument;
  /** In drawing order; the last one lies on top. */
  cards: readonly SceneCard[];
  byId: ReadonlyMap<string, SceneCard>;
  groups: readonly SceneCard[];
  /** The greatest width and height of any card that is no group. */
  largestCard: Size;
  drawable: readonly DrawableEdge[];
  edges: EdgeIndex;
  places: RectIndex<SceneCard>;
  edgePlaces: RectIndex<EdgeGeometry>;
  /** In drawing order. */
  query(rect: Rect): SceneCard[];
  hit(point: Point, withGroupBodies?: boolean): SceneCard | undefined;
}

/** So many changed nodes are cheaper to put in than to build everything anew. */
const FEW = 200;

/** A group is taken hold of by this much below its top edge. */
const GROUP_HEADER_HEIGHT = 28;

/** The scene before saves work: what stayed the same is taken over from it. */
export function buildCanvasScene(document: CanvasDocument, before?: CanvasScene): CanvasScene {
  const known = before?.document;
  const isSameMode = known?.canvasMode === document.canvasMode;
  if (known && isSameMode && known.nodes === document.nodes && known.edges === document.edges) {
    return { ...before, document };
  }
  const keepsLinks = before !== undefined && sameLinks(before.document, document);
  const changed = keepsLinks && isSameMode ? fewChangedNodes(before.document, document) : undefined;
  if (before && changed) return changedScene(document, before, changed);

  const cards = sceneCards(document);
  const byId = new Map(cards.map((card) => [card.node.id, card]));
  const drawable = keepsLinks ? before.drawable : projectEdgesThroughGroups(document);
  const edges = buildEdgeIndex(drawable, (id) => byId.get(id), before?.edges);
  return sceneOf(document, cards, byId, drawable, edges, createRectIndex(cards), edges);
}

function sceneOf(
  document: CanvasDocument,
  cards: readonly SceneCard[],
  byId: ReadonlyMap<string, SceneCard>,
  drawable: CanvasScene['drawable'],
  edges: EdgeIndex,
  places: RectIndex<SceneCard>,
  edgePlaces: RectIndex<EdgeGeometry>,
): CanvasScene {
  const query = (rect: Rect): SceneCard[] => {
    const found = places.query(rect);
    // Most of the canvas is in order already.
    if (found.length > cards.length / 8) return cards.filter((card) => rectsMeet(card, rect));
    return found.sort((one, other) => one.rank - other.rank);
  };
  return {
    document,
    cards,
    byId,
    drawable,
    groups: cards.filter(({ node }) => node.type === 'group'),
    largestCard: largest(cards),
    edges,
    places,
    edgePlaces,
    query,
    hit({ x, y }, withGroupBodies = false) {
      return query({ left: x, top: y, right: x, bottom: y }).findLast(
        (card) => withGroupBodies || card.node.type !== 'group' || y - card.top <= GROUP_HEADER_HEIGHT,
      );
    },
  };
}

/** Moving a few of thousands of nodes costs by the few. */
function changedScene(
  document: CanvasDocument,
  before: CanvasScene,
  changed: readonly CanvasNode[],
): CanvasScene {
  const nodes = nodesById(document);
  const cards = [...before.cards];
  const byId = new Map(before.byId);
  const removed = new Set<SceneCard>();
  const added: SceneCard[] = [];
  const edgeIds = new Set<string>();
  let isReordered = false;
  for (const node of changed) {
    const old = before.byId.get(node.id);
    const card = old && sceneCard(node, old.order, cardZIndex(node, document), document, nodes);
    if (!old || !card) continue;
    if (card.layer !== old.layer) isReordered = true;
    card.rank = old.rank;
    cards[old.rank] = card;
    byId.set(node.id, card);
    removed.add(old);
    added.push(card);
    for (const id of edgesAt(before, node.id)) edgeIds.add(id);
  }
  if (isReordered) intoDrawingOrder(cards);
  const places = changedRectIndex(before.places, removed, added, () => cards);
  const edges = changedEdgeIndex(before.edges, before.edgePlaces, edgeIds, before.drawable, (id) =>
    byId.get(id),
  );
  return sceneOf(document, cards, byId, before.drawable, edges.index, places, edges.places);
}

/** Nothing when there are many, or when one of them changes the order or what is seen at all. */
function fewChangedNodes(before: CanvasDocument, next: CanvasDocument): CanvasNode[] | undefined {
  const changed: CanvasNode[] = [];
  for (let index = 0; index < next.nodes.length; index += 1) {
    const node = next.nodes[index]!;
    const old = before.nodes[index]!;
    if (old === node) continue;
    if (!old.position !== !node.position) return undefined;
    // A group holds its members in place as well.
    if (node.type === 'group' && nodeInteractionPolicy(node) !== nodeInteractionPolicy(old)) return undefined;
    changed.push(node);
    if (changed.length > FEW) return undefined;
  }
  // The groups lie below the lowest card.
  return lowestCardZIndex(before) === lowestCardZIndex(next) ? changed : undefined;
}

function sceneCards(document: CanvasDocument): SceneCard[] {
  const nodes = nodesById(document);
  const collapsed = collapsedGroupIds(document);
  const cards: SceneCard[] = [];
  document.nodes.forEach((node, order) => {
    if (!node.position || isHiddenInCollapsedGroup(node, nodes, collapsed)) return;
    const card = sceneCard(node, order, cardZIndex(node, document), document, nodes);
    if (card) cards.push(card);
  });
  intoDrawingOrder(cards);
  return cards;
}

function intoDrawingOrder(cards: SceneCard[]): void {
  cards.sort((one, other) => one.layer - other.layer || one.order - other.order);
  cards.forEach((card, rank) => {
    card.rank = rank;
  });
}

function sceneCard(
  node: CanvasNode,
  order: number,
  layer: number,
  document: CanvasDocument,
  nodes: ReadonlyMap<string, CanvasNode>,
): SceneCard | undefined {
  const mode = canvasModeOf(document);
  const { x, y } = nodePosition(node, mode);
  const { width, height } = nodeBoxSize(node, mode);
  if (!Number.isFinite(x + y + width + height) || width <= 0 || height <= 0) return undefined;
  return {
    node,
    title: nodeDisplayTitle(node, nodeTypeLabel(node.type)),
    order,
    layer,
    rank: 0,
    positionLocked: nodeInteractionPolicy(node, nodes.get(node.parentId ?? '')),
    left: x,
    top: y,
    right: x + width,
    bottom: y + height,
    width,
    height,
  };
}

function largest(cards: readonly SceneCard[]): Size {
  const size = { width: 0, height: 0 };
  for (const { node, width, height } of cards) {
    if (node.type === 'group') continue;
    size.width = Math.max(size.width, width);
    size.height = Math.max(size.height, height);
  }
  return size;
}

/** The edges drawn at a node. Nobody asks before a card moves. */
export function edgesAt({ drawable }: CanvasScene, nodeId: string): readonly string[] {
  const edges = remembered(edgesByNode, drawable, () => {
    const found = new Map<string, string[]>();
    for (const { id, source, target, hidden } of drawable) {
      if (hidden) continue;
      for (const end of [source, target]) {
        const known = found.get(end);
        if (known) known.push(id);
        else found.set(end, [id]);
      }
    }
    return found;
  });
  return edges.get(nodeId) ?? [];
}
const edgesByNode = new WeakMap<CanvasScene['drawable'], ReadonlyMap<string, readonly string[]>>();

/** Moving a node or typing in it changes no link: only groups and the origin of material do. */
function sameLinks(before: CanvasDocument, next: CanvasDocument): boolean {
  if (before.edges !== next.edges || before.nodes.length !== next.nodes.length) return false;
  return next.nodes.every((node, index) => {
    const old = before.nodes[index]!;
    if (old === node) return true;
    if (old.id !== node.id || old.type !== node.type || old.parentId !== node.parentId) return false;
    if (isCollapsedGroup(old) !== isCollapsedGroup(node) || old.assetId !== node.assetId) return false;
    if (old.data === node.data && old.meta === node.meta) return true;
    const [one, other] = [old.data, node.data];
    return (
      one.provenance === other.provenance &&
      one.assetId === other.assetId &&
      one.slots === other.slots &&
      objectOf(old.meta).provenance === objectOf(node.meta).provenance
    );
  });
}
