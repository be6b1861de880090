// What is worth a second look on a canvas: its faults, its layout, and facts that may be meant that way.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { diagnoseCanvasDocument } from '../../../../config/canvas-model/validity/canvas-diagnosis.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { Failure } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, objectOf } from '../../../../config/contracts/json-values.ts';
import { messageFor } from '../../../../config/contracts/messages/message-for.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';

/**
 * Cuts the lists but not the counts beside them: 250 isolated cards give 200 ids and
 * isolatedNodeCount 250.
 */
const MAX_LISTED = 200;
/**
 * Tells the reader that these findings are facts to look at, since reuse, separate outputs or a
 * link by way of a group may be meant, and that tidying neither deletes cards nor invents links.
 */
const NOTE =
  '同素材多节点、孤立节点与缺直接连线的来源引用仅为复查事实；可能是合法复用、独立输出或经分组传递。整理不会删除节点或推断并补造连线。';

export type CanvasInspection = ReturnType<typeof canvasInspection>;

export function canvasInspection(document: CanvasDocument) {
  const { ok, errors, warnings, nodeCount, edgeCount, layout } = diagnoseCanvasDocument(document);
  const { issues } = layout;
  // Cutting comes before wording in texts, so no message is made for a finding that isn't listed.
  const listed = <Item>(items: readonly Item[]) => items.slice(0, MAX_LISTED);
  const texts = (findings: readonly Failure[]) => listed(findings).map((found) => messageFor(found, 'en'));
  return {
    ok,
    errors: texts(errors),
    warnings: texts(warnings),
    nodeCount,
    edgeCount,
    layout: { ok: issues.length === 0, issues: listed(issues), issueCount: issues.length },
    inspection: { ...noteworthy(document, listed), note: NOTE },
  };
}

function noteworthy(document: CanvasDocument, listed: <Item>(items: readonly Item[]) => Item[]) {
  const { nodes, edges } = document;
  const byId = nodesById(document);
  const uses = nodes.flatMap((node) => {
    // An asset may be named on the card and in its data. The set counts it once, or such a card
    // would pass for a duplicate of itself.
    const assetIds = new Set([node.assetId, dataOf(node).assetId].filter(isNonEmptyText));
    return [...assetIds].map((assetId) => ({ assetId, nodeId: node.id }));
  });
  const shared = [...Map.groupBy(uses, ({ assetId }) => assetId)].filter(([, found]) => found.length > 1);
  // A set compares arrays by identity, so the pair is written as JSON. Joining the bare ids could
  // make two different pairs look alike.
  const links = new Set(
    edges.map(({ sourceNodeId, targetNodeId }) => JSON.stringify([sourceNodeId, targetNodeId])),
  );
  // Only an edge from the named source to this card counts; one the other way round doesn't. A
  // source that is gone is still listed, with sourceExists false.
  const unlinked = nodes.flatMap((node) => {
    const { sourceNodeId } = objectOf(node.data);
    if (!isNonEmptyText(sourceNodeId) || links.has(JSON.stringify([sourceNodeId, node.id]))) return [];
    return [{ nodeId: node.id, sourceNodeId, sourceExists: byId.has(sourceNodeId) }];
  });
  const touched = new Set(edges.flatMap(({ sourceNodeId, targetNodeId }) => [sourceNodeId, targetNodeId]));
  // A group needs no edge of its own, but a card inside one is listed if no edge touches it.
  const isolated = nodes.filter(({ id, type }) => type !== 'group' && !touched.has(id)).map(({ id }) => id);
  return {
    duplicateAssetReferences: listed(shared).map(([assetId, found]) => ({
      assetId,
      nodeIds: listed(found).map(({ nodeId }) => nodeId),
      totalNodeCount: found.length,
    })),
    duplicateAssetCount: shared.length,
    sourceReferencesWithoutDirectEdge: listed(unlinked),
    sourceReferenceWithoutDirectEdgeCount: unlinked.length,
    isolatedNodeIds: listed(isolated),
    isolatedNodeCount: isolated.length,
  };
}
