// Between which cards an edge is drawn: groups stand in for what lies in them.

import { ancestorsOf, nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { isCollapsedGroup } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { canvasEdgePurpose, type EdgePurpose } from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';

/**
 * Source and target name what is drawn and may be groups; the ends as the document has them are
 * kept in data.
 */
export interface DrawableEdge {
  id: string;
  source: string;
  target: string;
  sourceHandle: 'canvas-source';
  targetHandle: 'canvas-target';
  type: 'derivation-hit';
  animated?: boolean;
  hidden: boolean;
  data: {
    dataType?: string;
    semanticType: string;
    purpose: EdgePurpose;
    originalSourceNodeId: string;
    originalTargetNodeId: string;
  };
}

/** A node's groups from the inside out, and what it is drawn as. */
interface Chain {
  /**
   * A group counts as the first of its own groups, so an edge between it and a member is within
   * the group.
   */
  groups: readonly string[];
  /**
   * The outermost collapsed group, or the node itself when all around it are open.
   */
  folded: string;
  outermost: string;
}

export function projectEdgesThroughGroups(document: CanvasDocument): DrawableEdge[] {
  const nodes = nodesById(document);
  const chains = new Map<string, Chain>();
  // Each node's chain is worked out once per call, however many edges meet there.
  const chainOf = (id: string): Chain => {
    let chain = chains.get(id);
    if (!chain) {
      chain = chainFrom(id, nodes);
      chains.set(id, chain);
    }
    return chain;
  };

  // Keeps one result per document edge in the same order; hidden ones stay in, since the index of
  // an edge serves as its order later.
  return document.edges.map((edge) => {
    const source = chainOf(edge.sourceNodeId);
    const target = chainOf(edge.targetNodeId);
    // Nodes in separate groups are joined group to group, even when these are open. If A and B
    // share a group, the edge runs from A to B; once that group is collapsed both ends become the
    // group and the edge is hidden.
    const isWithinGroup =
      source.folded === target.folded || source.groups.some((group) => target.groups.includes(group));
    const [from, to] = isWithinGroup ? [source.folded, target.folded] : [source.outermost, target.outermost];
    return {
      id: edge.id,
      source: from,
      target: to,
      sourceHandle: 'canvas-source',
      targetHandle: 'canvas-target',
      type: 'derivation-hit',
      animated: edge.animated,
      hidden: from === to,
      data: {
        dataType: edge.dataType,
        semanticType: edge.semanticType ?? 'derivation',
        purpose: canvasEdgePurpose(edge, nodes),
        originalSourceNodeId: edge.sourceNodeId,
        originalTargetNodeId: edge.targetNodeId,
      },
    };
  });
}

const NO_GROUPS: readonly string[] = [];

function chainFrom(id: string, nodes: ReadonlyMap<string, CanvasNode>): Chain {
  // An id with no node behind it also ends here and stands for itself.
  const node = nodes.get(id);
  // Most cards lie in none, and there may be thousands.
  if (!node?.parentId && node?.type !== 'group') return { groups: NO_GROUPS, folded: id, outermost: id };
  const around = node ? ancestorsOf(node, nodes).filter(({ type }) => type === 'group') : [];
  // The order from the inside out matters: findLast and at(-1) below rely on it to get the
  // outermost group.
  const chain = node?.type === 'group' ? [node, ...around] : around;
  return {
    groups: chain.map((group) => group.id),
    folded: chain.findLast(isCollapsedGroup)?.id ?? id,
    outermost: chain.at(-1)?.id ?? id,
  };
}
