/*
 * Shows the progress of a project's active video queue and offers to stop it, and renders nothing
 * while there is none. The stop button stays disabled during the stopping phase, so the order
 * isn't given twice.
 */
import { ListVideo, Square } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { useActiveVideoQueue } from '../../media-generation/batches/use-video-queue.ts';
import { stopVideoQueue } from '../../media-generation/batches/video-queue.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import './generation-status.css';

/** How far the queue of the project's films is. */
export function VideoQueueBanner({ projectId }: { projectId: string }) {
  const t = useTranslate();
  const queue = useActiveVideoQueue(projectId);
  if (!queue) return null;
  // Skipped nodes count as dealt with: 3 completed and 1 skipped of 10 nodes read 4/10.
  const { phase, completed, skipped, nodeIds, message } = queue;
  return (
    <div className="video-queue-banner" role="status" data-action-ui-id="shell.video-queue">
      <Icon icon={ListVideo} size="menu" />
      <span>
        {t('视频队列')} {completed + skipped}/{nodeIds.length} · {t(message)}
      </span>
      <IconButton
        icon={Square}
        label="停止后续排队"
        disabled={phase === 'stopping'}
        actionId="shell.video-queue.stop"
        onClick={() => stopVideoQueue(projectId)}
      />
    </div>
  );
}
