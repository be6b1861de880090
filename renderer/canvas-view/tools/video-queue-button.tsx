/*
 * Plans a queue of video generations for the selected nodes, asks for confirmation in a dialog and
 * then starts the run. The plan is recomputed as the document or selection changes; asking freezes
 * the current one in `asked`, and confirming works on that frozen plan. The question comes from a
 * click or, by itself, when a newly made group becomes the only selected node. The run is not
 * awaited here: the component learns of it again through `useActiveVideoQueue`, which blocks a
 * second question for the same project.
 */
import { ListVideo } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { finding } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { planVideoQueue, type VideoQueuePlan } from '../../media-generation/batches/plan-video-queue.ts';
import { useActiveVideoQueue } from '../../media-generation/batches/use-video-queue.ts';
import { runVideoQueue, type VideoQueueRequest } from '../../media-generation/batches/video-queue.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';

export interface VideoQueueButtonProps {
  projectId: string;
  canvasId: string;
  document: CanvasDocument;
  selectedIds: readonly string[];
  disabled: boolean;
  /**
   * Without it the component renders nothing.
   */
  generate?: VideoQueueRequest['generate'];
}

/** Makes the films of the chosen nodes one after another, once the user has seen how many there are. */
export function VideoQueueButton(props: VideoQueueButtonProps) {
  const { projectId, canvasId, document, selectedIds, disabled, generate } = props;
  const t = useTranslate();
  const plan = useMemo(() => planVideoQueue(document, selectedIds), [document, selectedIds]);
  const isBusy = useActiveVideoQueue(projectId) !== undefined;
  // Null while the dialog is closed. Holding the plan itself keeps the number in the title and the
  // nodes that will run the same, even if the selection changes behind the dialog.
  const [asked, setAsked] = useState<VideoQueuePlan | null>(null);
  const [error, setError] = useState<Said>('');
  const canAsk = plan.ready && generate !== undefined && !disabled && !isBusy;
  const ask = () => {
    setError('');
    setAsked(plan);
  };

  // A group that was made just now is asked about by itself.
  const groupIds = useMemo(
    () => new Set(document.nodes.filter(({ type }) => type === 'group').map(({ id }) => id)),
    [document.nodes],
  );
  // Starts with the groups present at the first render, so selecting one of those is not taken for
  // making it.
  const known = useRef(groupIds);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only new nodes count
  useEffect(() => {
    // Runs when the nodes of the document change, not on a mere change of selection. The new group
    // therefore has to be selected by the render that brings it.
    const [only, ...others] = selectedIds;
    const isNewGroup =
      only !== undefined && others.length === 0 && groupIds.has(only) && !known.current.has(only);
    // Has to follow the comparison above, or no group would ever count as new. It is updated even
    // if the question can't be asked now, so the same group does not raise it later.
    known.current = groupIds;
    if (isNewGroup && canAsk) ask();
  }, [groupIds]);

  // An open question outlives a plan that is no longer ready; otherwise the dialog would vanish
  // while the user reads it.
  if (!generate || (!plan.ready && !asked)) return null;
  const { nodes, skipped } = asked ?? plan;
  const confirm = () => {
    const backend = getLocalBackend({ projectId, canvasId });
    // Leaves the dialog open with the message in it, as `asked` is not cleared yet.
    if (nodes.length === 0) return setError(finding('generation_project_not_ready'));
    setAsked(null);
    void runVideoQueue({
      projectId,
      generate,
      nodeIds: nodes.map(({ id }) => id),
      // Gives the queue a way to read the project's document at the time it asks, in place of the
      // one from this render.
      readDocument: async () => (await backend.projectOpen({ projectId })).document,
    });
  };
  return (
    <>
      <IconButton
        icon={ListVideo}
        label="排队生成"
        disabled={!canAsk}
        actionId="canvas.selection.video-queue"
        onClick={ask}
      />
      <Dialog
        open={asked !== null}
        size="s"
        title={t('排队生成 {count} 个视频？', { count: nodes.length })}
        onClose={() => setAsked(null)}
        actionId="canvas.video-queue.confirm-dialog"
        footer={
          <>
            <Button onClick={() => setAsked(null)}>{t('取消')}</Button>
            <Button
              look="primary"
              data-initial-focus=""
              actionId="canvas.video-queue.confirm"
              onClick={confirm}
            >
              {t('确认排队生成')}
            </Button>
          </>
        }
      >
        <p>
          {t('按画布从上到下、同排从左到右依次生成。已有素材的节点会跳过，参考帧按当前模型和生成方式检查。')}
        </p>
        {skipped.length > 0 && <p>{t('已跳过 {count} 个已有素材的视频节点。', { count: skipped.length })}</p>}
        <p>{t('任一视频失败、取消或结果未确认时，后续任务停止。')}</p>
        {error && <p role="alert">{t(error)}</p>}
      </Dialog>
    </>
  );
}
