/*
 * Draws one result of an image or video node as a figure: the picture passed in as children, a
 * badge with its round, and buttons to make it primary, split it off or remove it. The frame
 * changes no data itself; each button calls back to its owner. The kind picks the labels and the
 * prefix of the action ids, and the canvas lock switches off the buttons drawn here.
 */
import { SquareSplitHorizontal, Star, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { MediaSlot } from '../../../config/contracts/node-data/node-data.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import './media-slot-card.css';

export interface MediaSlotCardProps {
  slot: MediaSlot;
  index: number;
  isPrimary: boolean;
  onSelect: () => void;
  /** Gives the result a node of its own. */
  onSplit: () => void;
  onRemove: () => void;
}

interface MediaSlotFrameProps extends MediaSlotCardProps {
  kind: 'image' | 'video';
  /** Beside the number of its round. */
  note?: string;
  /** Tools that only this kind has. */
  tools?: ReactNode;
  children: ReactNode;
}

/**
 * `{round}` is filled in when the split and remove labels are translated, so a new wording has to
 * keep that placeholder.
 */
const WORDS = {
  image: {
    action: 'canvas.image-node.sub-image-card',
    primary: '主图',
    choose: '设为主图',
    split: '独立第 {round} 轮',
    remove: '删除第 {round} 轮',
  },
  video: {
    action: 'canvas.video-node.sub-video-card',
    primary: '主视频',
    choose: '设为主视频',
    split: '独立第 {round} 轮视频',
    remove: '删除第 {round} 轮视频',
  },
};

/**
 * A missing round, or round 0, falls back to the place in the list counted from one: index 2
 * without a round reads as 3.
 */
export const roundOfSlot = ({ round }: MediaSlot, index: number): number => round || index + 1;

/** One of the results that a node holds side by side, with what can be done with it. */
export function MediaSlotFrame(props: MediaSlotFrameProps) {
  const { kind, slot, index, isPrimary, note, tools, onSelect, onSplit, onRemove, children } = props;
  const t = useTranslate();
  // The lock disables all three buttons. The primary result also can't be chosen again or split
  // off, and a split needs status `ready`; removal stays open for the primary and for failed
  // results.
  const { locked } = useCanvasCards();
  // `action` is taken out so that `words` holds labels alone; it is the stem of the ids, as in
  // `canvas.image-node.sub-image-card.split`.
  const { action, ...words } = WORDS[kind];
  const round = roundOfSlot(slot, index);
  return (
    <figure
      className="media-slot"
      data-kind={kind}
      data-primary={isPrimary || undefined}
      data-slot-index={index}
      data-slot-status={slot.status}
      data-action-ui-id={action}
    >
      <div className="media-slot-picture">
        {children}
        <span className="media-slot-round">
          R{round}
          {note && ` · ${note}`}
        </span>
      </div>
      <figcaption data-action-ui-id={`${action}.action-badges`}>
        <IconButton
          icon={Star}
          label={isPrimary ? words.primary : words.choose}
          pressed={isPrimary}
          disabled={locked || isPrimary}
          actionId={`${action}.set-primary`}
          onClick={onSelect}
        />
        {tools}
        <IconButton
          icon={SquareSplitHorizontal}
          label={t(words.split, { round })}
          hoverLabel={lockedLabelOr(locked, '拆成独立节点')}
          disabled={locked || isPrimary || slot.status !== 'ready'}
          actionId={`${action}.split`}
          onClick={onSplit}
        />
        <IconButton
          icon={Trash2}
          label={t(words.remove, { round })}
          disabled={locked}
          actionId={`${action}.delete`}
          onClick={onRemove}
        />
      </figcaption>
    </figure>
  );
}
