// What lies under a point of the canvas, and which way a link between two nodes runs.

import { nodesById, targetsOf } from '../../../config/canvas-model/document/document-index.ts';
import { findGroupAtPoint, nodesAtPoint } from '../../../config/canvas-model/groups/nodes-at-point.ts';
import { isPluginFile } from '../../../config/canvas-model/kinds/file.ts';
import { mayBeLinked } from '../../../config/canvas-model/kinds/kinds.ts';
import { canConnectNodes } from '../../../config/canvas-model/links/edge-validity.ts';
import type { CanvasDocument, CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';

/** The node that a link dragged from the source would reach. */
export function findConnectionTargetAt(
  document: CanvasDocument,
  sourceId: string,
  point: Point,
): string | undefined {
  const fed = targetsOf(document, sourceId);
  const candidates = nodesAtPoint(
    document,
    point,
    ({ id, type }) => id !== sourceId && mayBeLinked(type) && !fed.has(id),
  ).filter(({ id }) => canConnectNodes(document, sourceId, id));
  return topmost(candidates)?.id;
}

/** Any node there, group bodies included. */
export function findNodeAtPoint(document: CanvasDocument, point: Point): string | undefined {
  const found = nodesAtPoint(document, point, () => true);
  return topmost(found.filter(({ type }) => type !== 'group'))?.id ?? findGroupAtPoint(document, point);
}

/** A plug-in takes what it is linked with, whichever end the user began at. */
export function orientPluginConnection(
  document: CanvasDocument,
  firstId: string,
  secondId: string,
): { sourceNodeId: string; targetNodeId: string } {
  const nodes = nodesById(document);
  return isPluginFile(nodes.get(firstId)) && !isPluginFile(nodes.get(secondId))
    ? { sourceNodeId: secondId, targetNodeId: firstId }
    : { sourceNodeId: firstId, targetNodeId: secondId };
}

/** Of equals, the later one in the document lies on top. */
function topmost(candidates: readonly CanvasNode[]): CanvasNode | undefined {
  let found: CanvasNode | undefined;
  for (const node of candidates) if (!found || (node.zIndex ?? 0) >= (found.zIndex ?? 0)) found = node;
  return found;
}
