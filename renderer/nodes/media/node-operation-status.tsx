/*
 * Shows the running or failed media operation of one node and lets the user cancel it. The
 * operation comes from a hook keyed by node, project and canvas; finished and cancelled ones draw
 * nothing. The component's own state is limited to the last cancel request, tied to the operation
 * it was made for. A refused request brings up a warning and frees the button for another try.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { cancelMediaOperation } from '../../media-generation/operations/cancel-operation.ts';
import type { NodeMediaOperation } from '../../media-generation/operations/media-operations.ts';
import { mediaOperationStatusText } from '../../media-generation/operations/shown-operation.ts';
import { useMediaOperation } from '../../media-generation/operations/use-media-operation.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { TaskProgressBar } from '../../ui/controls/task-progress-bar.tsx';
import './node-operation-status.css';

/**
 * How far the work on a node is, and the way to end it; nothing while there is none. Draws itself anew at each step, and nothing
 * around it.
 */
export function NodeOperationStatus({ node: { id: nodeId } }: { node: CanvasNode }) {
  const { editing, locked } = useCanvasCards();
  const scope = { projectId: editing.projectId, canvasId: editing.canvasId };
  const t = useTranslate();
  const operation = useMediaOperation(nodeId, scope);
  // Holds the operation's id with the request, since the same card can go on to show a later
  // operation.
  const [cancelled, setCancelled] = useState<{ operationId: string; isRefused: boolean } | null>(null);
  // This return has to stay below the hooks, because React needs them called in the same order on
  // every render.
  if (!operation || operation.status === 'succeeded' || operation.status === 'cancelled') return null;

  const { operationId, status, stage, progress, indeterminate } = operation;
  // A request made for an earlier operation is ignored, so its disabled button or warning doesn't
  // carry over to the next one.
  const request = cancelled?.operationId === operationId ? cancelled : null;
  const cancel = async () => {
    // Set before the call, which disables the button while the answer is awaited and clears the
    // warning of an earlier refusal.
    setCancelled({ operationId, isRefused: false });
    // A rejected call counts as a refusal. After an accepted one the state is left alone, so the
    // button stays disabled until the operation itself changes.
    const isAccepted = await cancelMediaOperation(nodeId, scope, operationId).catch(() => false);
    if (!isAccepted) setCancelled({ operationId, isRefused: true });
  };
  return (
    <div
      className="media-operation nodrag"
      data-action-ui-id="canvas.media-operation.status"
      data-operation-id={operationId}
    >
      {status === 'failed' ? (
        <p role="alert">{t('处理失败')}</p>
      ) : (
        <>
          <Spinner />
          <span className="media-operation-stage" role="status">
            {t(mediaOperationStatusText(operation) ?? '正在处理')}
          </span>
          {!indeterminate && <span className="media-operation-percent">{progress}%</span>}
          {canCancel(operation, locked) && (
            <IconButton
              icon={X}
              label="取消处理"
              disabled={request !== null && !request.isRefused}
              actionId="canvas.media-operation.cancel"
              onClick={() => void cancel()}
            />
          )}
          <TaskProgressBar
            label={stage === 'comfy-executing' ? '当前阶段进度' : '处理进度'}
            value={indeterminate ? undefined : progress}
          />
        </>
      )}
      {request?.isRefused && <p role="alert">{t('暂时无法取消，请检查任务状态。')}</p>}
    </div>
  );
}

/**
 * A missing `cancelable` counts as yes; only an explicit false forbids it. Work that is committing
 * or already being cancelled offers no button, and `cancelling` is looked for in both status and
 * stage.
 */
const canCancel = ({ cancelable, status, stage }: NodeMediaOperation, isLocked: boolean): boolean =>
  !isLocked &&
  cancelable !== false &&
  !['failed', 'committing', 'cancelling'].includes(status) &&
  stage !== 'cancelling';
