/*
 * Shows how far the video queue of a project and each of its node batches are, with a button on
 * each banner that stops what still waits. Progress comes in through hooks, and the buttons call
 * the queue or the batches directly, so no state is held here. With neither a queue nor a batch,
 * nothing is rendered.
 */
import { ListVideo, Square } from 'lucide-react';
import { useTranslate } from '../i18n/language.tsx';
import { pageNodeBatches } from '../media-generation/batches/node-batches.ts';
import { useNodeBatches } from '../media-generation/batches/use-node-batch.ts';
import { useActiveVideoQueue } from '../media-generation/batches/use-video-queue.ts';
import { stopVideoQueue } from '../media-generation/batches/video-queue.ts';
import { Icon } from '../ui/controls/icon.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import './generation-status.css';

/** How far the project's queue of films is, and whatever else is made one after another. */
export function BatchBanners({ projectId }: { projectId: string }) {
  const t = useTranslate();
  const queue = useActiveVideoQueue(projectId);
  // Batches of other projects are left out, so their progress can't be seen or stopped from here.
  const batches = useNodeBatches().filter((batch) => batch.projectId === projectId);
  if (!queue && batches.length === 0) return null;
  // Skipped films count as dealt with: 2 completed and 1 skipped of 5 show as 3/5.
  return (
    <div className="batch-banners">
      {queue && (
        <Banner
          text={`${t('视频队列')} ${queue.completed + queue.skipped}/${queue.nodeIds.length} · ${t(queue.message)}`}
          isStopping={queue.phase === 'stopping'}
          actionId="shell.video-queue"
          onStop={() => stopVideoQueue(projectId)}
        />
      )}
      {batches.map(({ id, done, nodeIds, current, isStopping }) => {
        // The item in work is the one after those done: with 2 of 5 done, the text says 3 of 5.
        // While a batch is stopping, the notice about it takes the place of the current item's
        // name.
        const at = t('正在生成 {at}/{count}', { at: done + 1, count: nodeIds.length });
        const what = isStopping ? t('完成当前内容后停止') : current;
        return (
          <Banner
            key={id}
            text={what ? `${at} · ${what}` : at}
            isStopping={isStopping}
            actionId="shell.generation-batch"
            onStop={() => pageNodeBatches.stopNodeBatch(id)}
          />
        );
      })}
    </div>
  );
}

/**
 * The button is disabled once stopping has begun, so it can't ask a second time. Its action id is
 * built from the banner's: 'shell.video-queue' gives 'shell.video-queue.stop'. The status role
 * lets screen readers announce progress.
 */
function Banner(props: { text: string; isStopping: boolean; actionId: string; onStop: () => void }) {
  const { text, isStopping, actionId, onStop } = props;
  return (
    <div className="batch-banner" role="status" data-action-ui-id={actionId}>
      <Icon icon={ListVideo} size="menu" />
      <span>{text}</span>
      <IconButton
        icon={Square}
        label="停止后续排队"
        disabled={isStopping}
        actionId={`${actionId}.stop`}
        onClick={onStop}
      />
    </div>
  );
}
