// Nodes as card entries for a view that draws every card itself, and the label of a node.

import { nodesById, remembered } from '../../../config/canvas-model/document/document-index.ts';
import { nodeInteractionPolicy } from '../../../config/canvas-model/edits/node-interaction-policy.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import {
  collapsedGroupIds,
  isHiddenInCollapsedGroup,
} from '../../../config/canvas-model/groups/nodes-at-point.ts';
import { findBuiltinPluginManifest } from '../../../config/canvas-model/kinds/builtin-plugins.ts';
import type {
  CanvasDocument,
  CanvasMode,
  CanvasNode,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

/**
 * A CSS class selector, so the element drawn for a group has to carry this class to be dragged.
 */
const GROUP_DRAG_HANDLE = '.group-node-label';

export interface CanvasCardEntry {
  id: string;
  type: 'canvas-card';
  position: Point;
  /** A group is dragged by its label only. */
  dragHandle?: string;
  className: string;
  data: CanvasCardData;
  hidden: boolean;
  draggable?: false;
  selected: false;
  zIndex: number;
  style: Size & { zIndex: number };
}

export interface CardCallbacks {
  onNodeSize?: (nodeId: string, size: Size) => void;
  onOpenBranchMenu?: (nodeId: string, point: Point) => void;
  onKeyboardSelect?: (nodeId: string) => void;
  onConnectionPointerDown?: (nodeId: string, event: PointerEvent) => void;
}

/**
 * The callbacks are required here though callers may leave them out: buildCanvasCardNodes puts an
 * empty function in the gaps, so a card calls them without a check.
 */
export interface CanvasCardData extends Required<CardCallbacks> {
  node: CanvasNode;
  projectId?: string;
  canvasScope?: string;
  canvasMode: CanvasMode;
  renderSignature: string;
  renderCard: unknown;
  locked: boolean;
  onKeyboardSource: Required<CardCallbacks>['onOpenBranchMenu'];
  /**
   * Extra fields are spread in after node, projectId, canvasScope and canvasMode and can replace
   * these four. The fields set later, from renderSignature on, win over an extra of the same name.
   */
  [extra: string]: unknown;
}

const nothing = () => {};
/**
 * Keyed by the nodes array itself, so a changed node needs a new array; one changed in place would
 * keep its old floor.
 */
const floors = new WeakMap<readonly CanvasNode[], number>();

/**
 * Gives one entry per node in document order. A node inside a collapsed group stays in the list
 * and is marked hidden.
 */
export function buildCanvasCardNodes(
  document: CanvasDocument,
  renderCard: unknown,
  onNodeSize: CardCallbacks['onNodeSize'] = nothing,
  locked = false,
  onOpenBranchMenu: CardCallbacks['onOpenBranchMenu'] = nothing,
  onKeyboardSelect: CardCallbacks['onKeyboardSelect'] = nothing,
  onConnectionPointerDown: CardCallbacks['onConnectionPointerDown'] = nothing,
  renderEpoch = 0,
  extraData: Record<string, unknown> = {},
  canvasScope = document.canonicalCanvasId,
  projectId?: string,
): CanvasCardEntry[] {
  const nodes = nodesById(document);
  const collapsed = collapsedGroupIds(document);
  const canvasMode = canvasModeOf(document);
  return document.nodes.map((node) => {
    const parent = nodes.get(node.parentId ?? '');
    const zIndex = cardZIndex(node, document);
    const { type, parentId = null, size, sizeMode, sizeModesByMode, assetId = null } = node;
    // The signature leaves out position, title and zIndex, so a change in these alone does not
    // alter it. Raising renderEpoch alters the signatures of all entries at once.
    return {
      id: node.id,
      type: 'canvas-card',
      position: nodePosition(node, canvasMode),
      ...(type === 'group' ? { dragHandle: GROUP_DRAG_HANDLE } : {}),
      className: `canvas-node-type-${type}`,
      data: {
        node,
        projectId,
        canvasScope,
        canvasMode,
        ...extraData,
        renderSignature: JSON.stringify([
          renderEpoch,
          canvasMode,
          type,
          parentId,
          size,
          sizeMode,
          sizeModesByMode,
          assetId,
        ]),
        renderCard,
        onNodeSize,
        locked,
        onOpenBranchMenu,
        onKeyboardSource: onOpenBranchMenu,
        onKeyboardSelect,
        onConnectionPointerDown,
      },
      hidden: isHiddenInCollapsedGroup(node, nodes, collapsed),
      ...(nodeInteractionPolicy(node, parent) ? { draggable: false as const } : {}),
      selected: false,
      zIndex,
      style: { ...nodeBoxSize(node, canvasMode), zIndex },
    };
  });
}

/** Groups lie below every ordinary card, whatever their own order says. */
export function cardZIndex(node: CanvasNode, document: Pick<CanvasDocument, 'nodes'>): number {
  if (node.type !== 'group') return node.zIndex ?? 0;
  // With cards at 0 and 3 the ceiling is -1: a group at 5 is pressed down to -1, one at -4 stays
  // there, and one without a zIndex gets -1.
  const ceiling = lowestCardZIndex(document);
  return Math.min(node.zIndex ?? ceiling, ceiling);
}

/**
 * Returns the highest level a group may take, which is below the lowest card, not the level of
 * that card.
 */
export function lowestCardZIndex({ nodes }: Pick<CanvasDocument, 'nodes'>): number {
  return remembered(floors, nodes, () => {
    // Starting at 1 caps the result at 0: cards that all lie at 5 still give 0.
    let lowest = 1;
    let hasCard = false;
    // A missing zIndex counts as 0, just as in cardZIndex; the two must agree or a group could
    // rise above such a card.
    for (const { type, zIndex = 0 } of nodes) {
      if (type === 'group') continue;
      hasCard = true;
      lowest = Math.min(lowest, zIndex);
    }
    // Rounding down first keeps the level whole and still below a fractional card: a lowest card
    // at -0.5 gives -2. Without any cards it is -1.
    return hasCard ? Math.floor(lowest) - 1 : -1;
  });
}

/**
 * The first name that is not empty wins, so an empty title falls through to the next source. The
 * plugin's name is looked up for file nodes only.
 */
export function nodeDisplayTitle(node: CanvasNode, unnamed: string = node.type): string {
  const data = dataOf(node);
  const plugin = node.type === 'file' ? findBuiltinPluginManifest(data.pluginId ?? '') : undefined;
  return (
    data.title ||
    data.clipTitle ||
    data.name ||
    plugin?.name ||
    textOf(objectOf(node.meta).sourceFileName) ||
    unnamed
  );
}
