import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { textOf } from '../../contracts/json-values.ts';
import { nodesById } from '../document/document-index.ts';
import { isValidCanvasEdge } from '../links/edge-validity.ts';

/** One node takes the place of another, which goes: its links, its group, its tags and the name that it was given stay. */
export function replaceNode(document: CanvasDocument, goneId: string, byId: string): CanvasDocument {
  const known = nodesById(document);
  const [gone, by] = [known.get(goneId), known.get(byId)];
  if (!gone || !by) return document;
  const { position, positionsByMode, parentId } = gone;
  const { title, name } = gone.data;
  // A new node of a user's own kind is called after that.
  const isNamed = textOf(title) !== '' && title !== name;
  const taken: CanvasNode = {
    ...by,
    position,
    ...(positionsByMode && { positionsByMode }),
    ...(parentId && { parentId }),
    data: { ...gone.data, ...by.data, ...(isNamed && { title }) },
  };
  const nodes = document.nodes.filter((node) => node !== by).map((node) => (node === gone ? taken : node));
  const present = nodesById({ nodes });
  const now = (id: string): string => (id === goneId ? byId : id);
  const edges = document.edges.flatMap((edge) => {
    const { sourceNodeId, targetNodeId } = edge;
    if (sourceNodeId !== goneId && targetNodeId !== goneId) return [edge];
    const moved = { ...edge, sourceNodeId: now(sourceNodeId), targetNodeId: now(targetNodeId) };
    return isValidCanvasEdge(moved, nodes, present) ? [moved] : [];
  });
  const stickers = document.stickers?.map((sticker) =>
    sticker.targetId === goneId ? { ...sticker, targetId: byId } : sticker,
  );
  return { ...document, nodes, edges, ...(stickers && { stickers }), lastModified: Date.now() };
}
