import { CircleAlert, Download, SquareSplitHorizontal, Star, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { isFiniteNumber, textOf } from '../../../../config/contracts/json-values.ts';
import { lockedLabelOr } from '../../../canvas-engine/edits/canvas-lock.ts';
import { AssetRowThumbnail } from '../../../canvas-view/assets/asset-row-thumbnail.tsx';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Icon } from '../../../ui/controls/icon.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import type { MediaSlot } from '../../media/media-slots.ts';
import './video-slot-card.css';

export interface VideoSlotCardProps {
  slot: MediaSlot;
  index: number;
  isPrimary: boolean;
  /** Of the node, where the result has none. */
  duration: unknown;
  onSelect: () => void;
  onDownload: (assetId: string) => Promise<void>;
  onSplit: () => void;
  onRemove: () => void;
}

const ACTION = 'canvas.video-node.sub-video-card';

/** One of the films that a node holds side by side. */
export function VideoSlotCard(props: VideoSlotCardProps) {
  const { slot, index, isPrimary, onSelect, onDownload, onSplit, onRemove } = props;
  const t = useTranslate();
  const { locked } = useCanvasCards();
  const [isBusy, setBusy] = useState(false);
  const round = slot.round || index + 1;
  const seconds = [slot.duration, props.duration].find(isFiniteNumber) ?? 0;
  const { assetId } = slot;
  const download = async () => {
    setBusy(true);
    await onDownload(assetId!);
    setBusy(false);
  };
  return (
    <figure
      className="video-slot"
      data-primary={isPrimary || undefined}
      data-slot-index={index}
      data-slot-status={slot.status}
      data-action-ui-id={ACTION}
    >
      <div className="video-slot-picture">
        <SlotPicture slot={slot} />
        <span className="video-slot-label">
          R{round} · {Math.round(seconds * 10) / 10}s
        </span>
      </div>
      <figcaption>
        <IconButton
          icon={Star}
          label={isPrimary ? '主视频' : '设为主视频'}
          pressed={isPrimary}
          disabled={locked || isPrimary}
          actionId={`${ACTION}.set-primary`}
          onClick={onSelect}
        />
        <IconButton
          icon={Download}
          label="下载视频"
          disabled={!assetId || isBusy}
          actionId={`${ACTION}.download`}
          onClick={() => void download()}
        />
        <IconButton
          icon={SquareSplitHorizontal}
          label={t('独立第 {round} 轮视频', { round })}
          hoverLabel={lockedLabelOr(locked, '拆成独立节点')}
          disabled={locked || isPrimary || slot.status !== 'ready'}
          actionId={`${ACTION}.split`}
          onClick={onSplit}
        />
        <IconButton
          icon={Trash2}
          label={t('删除第 {round} 轮视频', { round })}
          disabled={locked}
          actionId={`${ACTION}.delete`}
          onClick={onRemove}
        />
      </figcaption>
    </figure>
  );
}

function SlotPicture({ slot: { assetId, status, error } }: { slot: MediaSlot }) {
  const t = useTranslate();
  const { projectId } = useCanvasCards().editing;
  if (assetId) return <AssetRowThumbnail projectId={projectId} row={{ assetId, kind: 'video' }} />;
  if (status === 'generating' || status === 'queued') {
    return (
      <span role="status">
        <Spinner />
        {t('处理中')}
      </span>
    );
  }
  if (status === 'ready') return <span role="status" aria-label={t('视频元数据处理中')} />;
  const problem = t(textOf(error) || '没有可用结果');
  return (
    <span title={problem}>
      <Icon icon={CircleAlert} />
      {problem}
    </span>
  );
}
