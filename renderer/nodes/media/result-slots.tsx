/*
 * Lays out the results of a node as a row of small cards, each with a preview and buttons to
 * choose, split off or remove it. `ResultSlots` passes its own props on to each card and adds the
 * slot and its index, which the cards hand back through the callbacks. Ready images with an asset
 * get a picture, loaded through a hook that needs the open project; everything else gets a spinner
 * or a line of text. Nothing here changes the slots: the owner does that and passes in a new list.
 */
import { SquareSplitHorizontal, Trash2 } from 'lucide-react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import type { MediaSlot } from './media-slots.ts';

export interface ResultSlotsProps {
  kind: 'image' | 'video';
  slots: readonly MediaSlot[];
  /**
   * Index into `slots`; when undefined, no card is marked as primary and none is barred from being
   * chosen or split for that reason.
   */
  primary: number | undefined;
  onSelect(index: number): void;
  onRemove(index: number): void;
  /** Gives the result a node of its own. */
  onSplit(index: number): void;
}

/** The results of a node side by side, one of which it shows. */
export function ResultSlots(props: ResultSlotsProps) {
  // Cards are keyed by slot id, not by index, so a loaded picture stays with its slot when an
  // earlier one is removed and the indexes shift. The ids have to be unique within the node.
  return (
    <div className="media-slots nodrag">
      {props.slots.map((slot, index) => (
        <ResultSlot key={slot.id} {...props} slot={slot} index={index} />
      ))}
    </div>
  );
}

function ResultSlot({
  kind,
  slot,
  index,
  primary,
  onSelect,
  onRemove,
  onSplit,
}: ResultSlotsProps & { slot: MediaSlot; index: number }) {
  const t = useTranslate();
  const { locked } = useCanvasCards();
  // For images this gives `canvas.image-node.sub-image-card`, the stem of the button ids below.
  const action = `canvas.${kind}-node.sub-${kind}-card`;
  // A slot without a round is numbered by its place: index 0 shows R1.
  const round = slot.round || index + 1;
  // The primary card can't be chosen or split, but it can be removed. Splitting also asks for
  // status `ready`, and the lock disables all three buttons.
  const isPrimary = index === primary;
  const isImage = kind === 'image';
  return (
    <figure className="media-slot" data-primary={isPrimary || undefined} data-action-ui-id={action}>
      <div className="media-slot-picture">
        {isImage && slot.status === 'ready' && slot.assetId ? (
          <SlotPicture slot={slot} label={textOf(slot.prompt) || t('第 {round} 轮', { round })} />
        ) : (
          <SlotStatus slot={slot} isImage={isImage} />
        )}
      </div>
      <figcaption className="media-slot-actions" data-action-ui-id={`${action}.action-badges`}>
        <button
          type="button"
          className="media-slot-choose"
          data-action-ui-id={`${action}.set-primary`}
          disabled={locked || isPrimary}
          aria-label={t(isPrimary ? '主图' : '设为主图')}
          onClick={() => onSelect(index)}
        >
          R{round}
        </button>
        <IconButton
          icon={SquareSplitHorizontal}
          label={t('独立第 {round} 轮', { round })}
          title={t(lockedLabelOr(locked, '拆成独立节点'))}
          disabled={locked || isPrimary || slot.status !== 'ready'}
          actionId={`${action}.split`}
          onClick={() => onSplit(index)}
        />
        <IconButton
          icon={Trash2}
          label={`${t('删除')} R${round}`}
          disabled={locked}
          actionId={`${action}.delete`}
          onClick={() => onRemove(index)}
        />
      </figcaption>
    </figure>
  );
}

/**
 * A component of its own, so that the URL hook runs just for slots that have a picture to load.
 */
function SlotPicture({ slot, label }: { slot: MediaSlot; label: string }) {
  const { editing } = useCanvasCards();
  const data = { assetId: slot.assetId };
  // The hook expects a node, so the slot is dressed up as an image node with the slot's id and
  // asset.
  const shown: Pick<CanvasNode, 'id' | 'type' | 'data'> = { id: slot.id, type: 'image', data };
  const { url } = useProjectAssetObjectUrl(editing.projectId, shown);
  // Until there is a URL the place stays empty.
  return url ? <img src={url} alt={label} draggable={false} /> : null;
}

/**
 * A spinner stands for a generating slot. A failed one shows its own error text if it has some,
 * else a general sentence by kind; a status not listed here ends in the last text.
 */
function SlotStatus({ slot, isImage }: { slot: MediaSlot; isImage: boolean }) {
  const t = useTranslate();
  if (slot.status === 'generating') return <Spinner />;
  const text =
    slot.status === 'queued'
      ? '已排队'
      : slot.status === 'error'
        ? textOf(slot.error) || (isImage ? '图像生成失败' : '生成失败')
        : slot.status === 'ready'
          ? '视频'
          : '暂无可预览结果';
  return <span title={t(text)}>{t(text)}</span>;
}
