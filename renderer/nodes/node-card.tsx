/*
 * Picks what to draw for a node: a plain thumbnail when the card is compact, unselected and has
 * one to offer, otherwise the full card of its kind.
 */
import { useCanvasCards } from '../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps, RenderCard } from '../canvas-view/cards/node-kind-view.ts';
import { mayHaveThumbnail, nodeThumbnailRequest } from '../media/thumbnails/thumbnail-request.ts';
import { CanvasMediaOverview } from './media/canvas-media-overview.tsx';
import { nodeCardComponentForType } from './node-kinds.ts';

function NodeCard(props: NodeCardProps) {
  const { node, compactPreview, isSelected } = props;
  // Must stay above the early return, since hooks have to run in the same order on every render.
  const { projectId } = useCanvasCards().editing;
  // A selected one has its tools, however small it is.
  const thumbnail =
    compactPreview && !isSelected && mayHaveThumbnail(node)
      ? nodeThumbnailRequest(projectId, node)
      : undefined;
  if (thumbnail) return <CanvasMediaOverview node={node} request={thumbnail} />;
  const Card = nodeCardComponentForType(node.type);
  return <Card {...props} />;
}

/**
 * Returns an element rather than calling `NodeCard`, which uses a hook and so has to be rendered
 * as a component.
 */
export const renderNodeCard: RenderCard = (node, selected, compact) => (
  <NodeCard node={node} isSelected={selected} compactPreview={compact} />
);
