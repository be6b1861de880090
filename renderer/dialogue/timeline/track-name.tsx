/*
 * Shows the label of one track, with a button to remove it and an edge that sets its height. While
 * the edge is dragged, onHeight reports a height for display only, and null when the drag is over.
 * The track itself changes through onChange, once on release or at each arrow key. A disabled
 * track offers neither the button nor the edge.
 */
import { X } from 'lucide-react';
import { type PointerEvent, useRef, useState } from 'react';
import type { AudioDialogueTrack } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { Translate } from '../../i18n/translate.ts';
import { EditableTitle } from '../../ui/controls/editable-title.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';

export interface TrackNameProps {
  track: AudioDialogueTrack;
  number: number;
  disabled: boolean;
  /** Absent while something lies on it. */
  onRemove?: () => void;
  onChange: (patch: Partial<AudioDialogueTrack>) => void;
  /** While its edge is held. */
  onHeight: (height: number | null) => void;
}

/** A track that nobody has named is called by its number, in the language of the reader. */
function shownLabel(label: string, place: number, t: Translate): string {
  // A stored label of the default form is treated like an empty one, but keeps its own number. In
  // place 2, '' shows number 2, '配音轨 5' shows number 5 in the reader's language, and another name
  // is shown as it stands.
  const number = label === '' ? place : /^配音轨 (\d+)$/.exec(label)?.[1];
  return number === undefined ? label : t('配音轨 {number}', { number });
}

/**
 * Heights in pixels: the drag adds pointer distances to them directly.
 */
const [LEAST, MOST] = [36, 420];
const LONGEST_NAME = 32;
const KEY_STEP = 12;

/** The name of a track, and the edge by which its row becomes higher. */
export function TrackName({ track, number, disabled, onRemove, onChange, onHeight }: TrackNameProps) {
  const t = useTranslate();
  // Where the drag began, or null while nothing is held. Heights are worked out from here, not
  // from the previous move, so clamping doesn't build up an offset.
  const [from, setFrom] = useState<{ y: number; height: number } | null>(null);
  // The height reached so far, kept in a ref so that release can read it without waiting for a
  // render.
  const last = useRef(track.height);
  const clamped = (height: number) => Math.round(Math.min(MOST, Math.max(LEAST, height)));
  const pull = ({ clientY }: PointerEvent) => {
    if (!from) return;
    // Held at y 300 with height 72, a pointer at 350 gives 122. At 200 it gives -28, which is
    // raised to 36.
    last.current = clamped(from.height + clientY - from.y);
    onHeight(last.current);
  };
  // Runs on pointer up and again when the capture is lost. Once the drag is cleared, the later
  // call returns at once.
  const release = () => {
    if (!from) return;
    setFrom(null);
    onHeight(null);
    // A press that ends at the old height changes nothing, so it doesn't mark the track as sized
    // by hand.
    if (last.current !== track.height) onChange({ height: last.current, manualHeight: true });
  };
  return (
    <div className="dialogue-track-name" data-track-name="">
      <EditableTitle
        title={shownLabel(track.label, number, t)}
        editLabel="轨道名称"
        renameLabel="重命名轨道"
        maxLength={LONGEST_NAME}
        disabled={disabled}
        activation="double-click"
        actionId="dialogue.track-name"
        inputActionId="dialogue.track-name-input"
        onTitleChange={(label) => onChange({ label })}
      />
      {onRemove && !disabled && <IconButton icon={X} label="移除空轨道" onClick={onRemove} />}
      {!disabled && (
        <span
          className="dialogue-track-edge"
          role="slider"
          tabIndex={0}
          aria-label={t('轨道高度')}
          aria-orientation="vertical"
          aria-valuemin={LEAST}
          aria-valuemax={MOST}
          aria-valuenow={track.height}
          onPointerDown={(event) => {
            if (event.button !== 0) return;
            // Without the capture, a fast pull would leave the thin edge and its moves would go
            // elsewhere.
            event.currentTarget.setPointerCapture(event.pointerId);
            // Starts from the present height, or a press without a move would hand on the result
            // of an earlier drag.
            last.current = track.height;
            setFrom({ y: event.clientY, height: track.height });
          }}
          onPointerMove={pull}
          onPointerUp={release}
          onLostPointerCapture={release}
          onKeyDown={(event) => {
            // Other keys yield undefined and pass through. ArrowDown takes 72 to 84, and at 420
            // the height stays.
            const by = { ArrowUp: -KEY_STEP, ArrowDown: KEY_STEP }[event.key];
            if (by === undefined) return;
            event.preventDefault();
            event.stopPropagation();
            onChange({ height: clamped(track.height + by), manualHeight: true });
          }}
        />
      )}
    </div>
  );
}
