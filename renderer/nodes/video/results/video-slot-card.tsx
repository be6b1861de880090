/*
 * Shows one result of a video node: its picture or state, its length, and a button that downloads
 * it. The caller does the downloading through `onDownload`; the card only keeps the button
 * disabled while that promise is pending. The shared frame gets the remaining props unchanged.
 */
import { CircleAlert, Download } from 'lucide-react';
import { useState } from 'react';
import { isFiniteNumber } from '../../../../config/contracts/json-values.ts';
import type { MediaSlot } from '../../../../config/contracts/node-data/node-data.ts';
import { AssetRowThumbnail } from '../../../canvas-view/assets/asset-row-thumbnail.tsx';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Icon } from '../../../ui/controls/icon.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import { type MediaSlotCardProps, MediaSlotFrame } from '../../media/media-slot-card.tsx';

export interface VideoSlotCardProps extends MediaSlotCardProps {
  /** Of the node, where the result has none. */
  duration: unknown;
  /**
   * Should settle only when the download is over, because the button becomes usable again after
   * it.
   */
  onDownload: (assetId: string) => Promise<void>;
}

/** One of the films that a node holds side by side. */
export function VideoSlotCard({ duration, onDownload, ...props }: VideoSlotCardProps) {
  const { slot } = props;
  const { assetId } = slot;
  const [isBusy, setBusy] = useState(false);
  // The first finite number wins, so a slot length of 0 hides the node's. The note keeps one
  // decimal at most: 12.34 becomes 123 tenths and reads `12.3s`, while 4.96 reads `5s`.
  const seconds = [slot.duration, duration].find(isFiniteNumber) ?? 0;
  const download = async () => {
    setBusy(true);
    // The assertion holds because the button is disabled while the slot has no asset.
    await onDownload(assetId!);
    setBusy(false);
  };
  return (
    <MediaSlotFrame
      {...props}
      kind="video"
      note={`${Math.round(seconds * 10) / 10}s`}
      tools={
        <IconButton
          icon={Download}
          label="下载视频"
          disabled={!assetId || isBusy}
          actionId="canvas.video-node.sub-video-card.download"
          onClick={() => void download()}
        />
      }
    >
      <SlotPicture slot={slot} />
    </MediaSlotFrame>
  );
}

/**
 * The order of the checks matters: an asset is shown whatever the status says, and only a slot
 * without one is judged by its status.
 */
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
  // Ready but still without an asset: an empty element that carries its message only as a label.
  if (status === 'ready') return <span role="status" aria-label={t('视频元数据处理中')} />;
  // Reached by any other status; the slot's own error comes before the general text.
  const problem = t(error || '没有可用结果');
  return (
    <span title={problem}>
      <Icon icon={CircleAlert} />
      {problem}
    </span>
  );
}
