/*
 * Splits the old edges in two: those that still fit the new nodes pass through untouched, and the
 * others are replaced by edges built from them. The old document tells what a group contained and
 * what an edge was for, the new node list what may be linked now. Kept edges come first in the
 * result, then the replacements in the order of their originals.
 */
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { joinsOwnGroup, nodesById } from '../document/document-index.ts';
import { canvasEdgePurpose, expandCanvasSourceNodes } from '../links/connected-inputs.ts';
import { canvasEdgeKey } from '../links/edge-validity.ts';
import { GENERIC_SOURCE_PORT, GENERIC_TARGET_PORT } from '../links/node-ports.ts';

/**
 * The edges after nodes joined a group, or groups went up in others. An edge of a dissolved group continues at the
 * group that took its place, and one that would join a group with its own content at the members of that group.
 */
export function rewireGroupEdges(
  before: CanvasDocument,
  nodes: CanvasNode[],
  targets: ReadonlyMap<string, string> = new Map(),
): CanvasEdge[] {
  const known = nodesById(before);
  const present = nodesById({ nodes });
  const isWithinGroup = (sourceId: string, targetId: string) => {
    const [source, target] = [present.get(sourceId), present.get(targetId)];
    return Boolean(source && target && joinsOwnGroup(source, target, present));
  };
  const isKept = ({ sourceNodeId: source, targetNodeId: target }: CanvasEdge) =>
    !targets.has(source) && !targets.has(target) && !isWithinGroup(source, target);

  const edges = before.edges.filter(isKept);
  // With nothing to rewire, the same array goes back, so a comparison by identity sees no change.
  if (edges.length === before.edges.length) return before.edges;
  const keys = new Set(edges.map((edge) => canvasEdgeKey(edge, present)));
  for (const edge of before.edges) {
    if (isKept(edge)) continue;
    const source = targets.get(edge.sourceNodeId) ?? edge.sourceNodeId;
    const target = targets.get(edge.targetNodeId) ?? edge.targetNodeId;
    const isInward = isWithinGroup(source, target);
    // Members are read from the old document under the old id, since a dissolved group is no
    // longer among the new nodes.
    const members = (id: string, mapped: string) =>
      isInward ? expandCanvasSourceNodes(before, id).map((node) => node.id) : [mapped];
    for (const from of members(edge.sourceNodeId, source)) {
      for (const to of members(edge.targetNodeId, target)) {
        // One edge can fan out into several, so the ends go into the id: e1 from a to b becomes
        // e1::a::b.
        const rewired: CanvasEdge = {
          ...edge,
          id: `${edge.id}::${from}::${to}`,
          sourceNodeId: from,
          targetNodeId: to,
          sourcePortId: GENERIC_SOURCE_PORT,
          targetPortId: GENERIC_TARGET_PORT,
          dataType: 'asset',
          purpose: canvasEdgePurpose(edge, known),
        };
        const key = canvasEdgeKey(rewired, present);
        const isPossible = from !== to && present.has(from) && present.has(to) && !isWithinGroup(from, to);
        // Kept edges put their keys in first, so a replacement that repeats one is dropped.
        if (!isPossible || keys.has(key)) continue;
        keys.add(key);
        edges.push(rewired);
      }
    }
  }
  return edges;
}
