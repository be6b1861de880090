import { SquareSplitHorizontal, Star, Trash2 } from 'lucide-react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { textOf } from '../../../../config/contracts/json-values.ts';
import { lockedLabelOr } from '../../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../../media/use-project-asset-url.ts';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import type { MediaSlot } from '../../media/media-slots.ts';
import './image-slot-card.css';

export interface ImageSlotCardProps {
  slot: MediaSlot;
  index: number;
  isPrimary: boolean;
  onSelect: () => void;
  /** Gives the result a node of its own. */
  onSplit: () => void;
  onRemove: () => void;
}

const ACTION = 'canvas.image-node.sub-image-card';

/** One of the pictures that a node holds side by side. */
export function ImageSlotCard({ slot, index, isPrimary, onSelect, onSplit, onRemove }: ImageSlotCardProps) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const data = { assetId: slot.assetId };
  const shown: Pick<CanvasNode, 'id' | 'type' | 'data'> = { id: slot.id, type: 'image', data };
  const { url } = useProjectAssetObjectUrl(editing.projectId, shown);
  const round = slot.round || index + 1;
  return (
    <figure className="image-slot" data-primary={isPrimary || undefined} data-action-ui-id={ACTION}>
      <div className="image-slot-picture">
        {url ? (
          <img src={url} alt={textOf(slot.prompt) || t('第 {round} 轮', { round })} draggable={false} />
        ) : (
          <SlotState slot={slot} />
        )}
        <span className="image-slot-round">R{round}</span>
      </div>
      <figcaption data-action-ui-id={`${ACTION}.action-badges`}>
        <IconButton
          icon={Star}
          label={isPrimary ? '主图' : '设为主图'}
          pressed={isPrimary}
          disabled={locked || isPrimary}
          actionId={`${ACTION}.set-primary`}
          onClick={onSelect}
        />
        <IconButton
          icon={SquareSplitHorizontal}
          label={t('独立第 {round} 轮', { round })}
          hoverLabel={lockedLabelOr(locked, '拆成独立节点')}
          disabled={locked || isPrimary || slot.status !== 'ready'}
          actionId={`${ACTION}.split`}
          onClick={onSplit}
        />
        <IconButton
          icon={Trash2}
          label={t('删除第 {round} 轮', { round })}
          disabled={locked}
          actionId={`${ACTION}.delete`}
          onClick={onRemove}
        />
      </figcaption>
    </figure>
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
      return (
        <span
          role="status"
          aria-label={t('图像元数据处理中')}
          data-action-ui-id="canvas.image-node.slot-body.ready.placeholder"
        />
      );
    case 'error': {
      const problem = t(textOf(error) || '图像生成失败');
      return (
        <span title={problem} data-action-ui-id="canvas.image-node.slot-body.error.compact">
          {problem}
        </span>
      );
    }
    default:
      return <span>{t('暂无可预览结果')}</span>;
  }
}
