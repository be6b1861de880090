import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import { cancelComfyRun } from '../../media-generation/operations/cancel-operation.ts';
import { mediaKindOfNode } from '../../model-routes/media-routes.ts';
import { withoutFailure } from './generation-failure.ts';
import { GenerationFailurePanel } from './generation-failure-panel.tsx';

/** Why the node has no new result, with all that its user can do about it. */
export function NodeGenerationFailure({ node }: { node: CanvasNode }) {
  const { editing, host, locked } = useCanvasCards();
  const { update, remove } = useNodeEdits(node.id);
  const { onGenerateMedia } = host;
  const data = dataOf(node);
  const { projectId, canvasId } = editing;
  const runId = data.generationFailure?.runId ?? '';
  const cancel = async () => {
    await cancelComfyRun({ projectId, canvasId }, runId);
    update({ ...withoutFailure(node), generationFailure: { status: 'cancelled' } });
  };
  return (
    <GenerationFailurePanel
      data={data}
      mediaKind={mediaKindOfNode(node)}
      readOnly={locked}
      // Beside an earlier result it would read as if it took away the failure, and not the card with all that it holds.
      onDelete={data.assetId ? undefined : remove}
      onUpdate={update}
      onDismiss={() => update(withoutFailure(node))}
      onRetry={
        onGenerateMedia && (() => onGenerateMedia(node.id, undefined, undefined, { recoveryOnly: true }))
      }
      onCancel={runId ? cancel : undefined}
    />
  );
}
