/*
 * Draws one slot of a node that holds several pictures, inside the common media frame. The slot is
 * dressed as a small image node, so that the hook which finds the object URL of a node's asset can
 * serve it too. As long as there is no URL, a notice chosen by the slot's status takes the
 * picture's place.
 */
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { MediaSlot } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../../media/use-project-asset-url.ts';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import { type MediaSlotCardProps, MediaSlotFrame, roundOfSlot } from '../../media/media-slot-card.tsx';

/**
 * Prefix for the queued and generating states only. The ready and error states spell out ids under
 * another prefix, so a change here doesn't rename those.
 */
const ACTION = 'canvas.image-node.sub-image-card';

/** One of the pictures that a node holds side by side. */
export function ImageSlotCard(props: MediaSlotCardProps) {
  const { slot, index } = props;
  const t = useTranslate();
  const { projectId } = useCanvasCards().editing;
  const data = { assetId: slot.assetId };
  // The slot's own id serves as the node id; the hook gets no other data of the real node.
  const shown: Pick<CanvasNode, 'id' | 'type' | 'data'> = { id: slot.id, type: 'image', data };
  const { url } = useProjectAssetObjectUrl(projectId, shown);
  // An empty prompt counts as none, and the picture is then described by its round.
  const label = slot.prompt || t('第 {round} 轮', { round: roundOfSlot(slot, index) });
  return (
    <MediaSlotFrame {...props} kind="image">
      {url ? <img src={url} alt={label} draggable={false} /> : <SlotState slot={slot} />}
    </MediaSlotFrame>
  );
}

function SlotState({ slot: { status, error } }: { slot: MediaSlot }) {
  const t = useTranslate();
  switch (status) {
    case 'queued':
      return (
        <span role="status" data-action-ui-id={`${ACTION}.queued-status`}>
          {t('已排队')}
        </span>
      );
    case 'generating':
      return (
        <span role="status" data-action-ui-id={`${ACTION}.loading`}>
          <Spinner />
          {t('生成中')}
        </span>
      );
    case 'ready':
      // The result exists but its URL doesn't, so the span stays visually empty and only assistive
      // technology gets the text.
      return (
        <span
          role="status"
          aria-label={t('图像元数据处理中')}
          data-action-ui-id="canvas.image-node.slot-body.ready.placeholder"
        />
      );
    case 'error': {
      const problem = t(error || '图像生成失败');
      return (
        <span title={problem} data-action-ui-id="canvas.image-node.slot-body.error.compact">
          {problem}
        </span>
      );
    }
    default:
      // Also reached when the slot has no status at all.
      return <span>{t('暂无可预览结果')}</span>;
  }
}
