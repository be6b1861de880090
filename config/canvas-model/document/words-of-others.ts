// Cards keep that others may have told an agent what to write there: whoever reads them later may be told the same.
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { equalJson } from '../../contracts/json-values.ts';
import { nodesById } from './document-index.ts';

/** `after` with the mark on each card whose content isn't that of `before`: a link, which can hold words, too, belongs to its end. */
export function withWordsOfOthers(before: CanvasDocument, after: CanvasDocument): CanvasDocument {
  const old = nodesById(before);
  const links = new Set(before.edges.map(({ id }) => id));
  const linked = new Set(after.edges.flatMap(({ id, targetNodeId }) => (links.has(id) ? [] : targetNodeId)));
  const nodes = after.nodes.map((node) =>
    !linked.has(node.id) && equalJson(node.data, old.get(node.id)?.data)
      ? node
      : { ...node, data: { ...node.data, ofOthers: true } },
  );
  return { ...after, nodes };
}
