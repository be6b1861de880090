// Copied nodes. They stay in the application and never reach the system's clipboard.

import { withDescendants } from '../../../config/canvas-model/document/document-index.ts';
import { duplicateCanvasSubgraph } from '../../../config/canvas-model/edits/duplicate-nodes.ts';
import { canvasModeOf, groupBoundsForChildren } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { movedNode } from '../../../config/canvas-model/geometry/node-place.ts';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasViewport, Size } from '../../../config/contracts/canvas-document.ts';
import { visibleCanvasBox } from '../../model/viewport/viewport-math.ts';

export type CanvasClipboard = Pick<CanvasDocument, 'nodes' | 'edges'>;

/** Lies beside the canvases, so that nodes of one project can be put into another. */
export interface KeptClipboard {
  current: { projectId: string; copied: CanvasClipboard } | null;
}

/** What another project can take: its assets are its own, so nodes that show some of ours stay behind. */
export function withoutAssets({ nodes, edges }: CanvasClipboard): CanvasClipboard {
  const kept = nodes.filter((node) => collectProjectMediaReferences(node).length === 0);
  const ids = new Set(kept.map(({ id }) => id));
  return {
    nodes: kept,
    edges: edges.filter((edge) => ids.has(edge.sourceNodeId) && ids.has(edge.targetNodeId)),
  };
}

/** The nodes with their members, and the edges among them. */
export function copyNodes(document: CanvasDocument, ids: readonly string[]): CanvasClipboard | null {
  const copied = withDescendants(document, ids);
  const nodes = document.nodes.filter(({ id }) => copied.has(id));
  const edges = document.edges.filter(
    (edge) => copied.has(edge.sourceNodeId) && copied.has(edge.targetNodeId),
  );
  return nodes.length > 0 ? { nodes, edges } : null;
}

/** Beside the originals where they can be seen, else in the middle of the view. */
export function pastedNodes(
  clipboard: CanvasClipboard,
  document: CanvasDocument,
  viewport: CanvasViewport,
  screen: Size,
): CanvasClipboard {
  const mode = canvasModeOf(document);
  const copy = duplicateCanvasSubgraph(clipboard, mode);
  const { position, size } = groupBoundsForChildren(copy.nodes);
  const view = visibleCanvasBox(viewport, screen);
  const isInView =
    position.x < view.x + view.width &&
    position.x + size.width > view.x &&
    position.y < view.y + view.height &&
    position.y + size.height > view.y;
  if (isInView) return copy;
  const dx = view.x + (view.width - size.width) / 2 - position.x;
  const dy = view.y + (view.height - size.height) / 2 - position.y;
  return { nodes: copy.nodes.map((node) => movedNode(node, dx, dy, mode)), edges: copy.edges };
}

/** The nodes that a copy was started from: those not inside another one of it. */
export function outermostIds({ nodes }: CanvasClipboard): string[] {
  const ids = new Set(nodes.map(({ id }) => id));
  return nodes.filter(({ parentId }) => !ids.has(parentId ?? '')).map(({ id }) => id);
}
