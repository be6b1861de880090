import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { MediaOperationStatus } from '../composer/media-operation-status.tsx';

/** Nothing while the node isn't being worked on. */
export function NodeOperationStatus({ node }: { node: CanvasNode }) {
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  return (
    <MediaOperationStatus nodeId={node.id} projectId={projectId} canvasId={canvasId} readOnly={locked} />
  );
}
