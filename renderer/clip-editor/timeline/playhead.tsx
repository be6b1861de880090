/*
 * Draws the current time as a line across the timeline and offers a slider grip to drag it. The
 * position drawn is read from the editor's playhead store, while a drag calls seek with the time
 * under the pointer.
 */
import type { PointerEvent } from 'react';
import { useStore } from 'zustand';
import { toMilliseconds } from '../../../config/contracts/values/number-grid.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useStudio } from '../studio.ts';
import { HEAD } from './head-width.ts';
import { exactTime } from './time-text.ts';

interface PlayheadProps {
  scale: number;
  length: number;
  /** Where the part that is seen begins, in pixels: further left are the names of the tracks. */
  seenFrom: number;
}

export function Playhead({ scale, length, seenFrom }: PlayheadProps) {
  const { editor, player } = useStudio();
  const t = useTranslate();
  const time = useStore(editor.playhead);
  const drag = (event: PointerEvent<HTMLElement>) => {
    // Measured anew on each move, because scrolling shifts the content. HEAD comes off since time
    // zero lies right of the names: at 50 pixels a second, 150 pixels past them is 3 s.
    const content = event.currentTarget.closest('.film-timeline-content')!.getBoundingClientRect();
    editor.seek((event.clientX - content.left - HEAD) / scale);
  };
  return (
    <div
      className="film-playhead"
      data-covered={time * scale < seenFrom || undefined}
      style={{ transform: `translateX(${HEAD + time * scale}px)` }}
    >
      <div
        role="slider"
        className="film-playhead-grip"
        tabIndex={0}
        aria-label={t('播放头')}
        aria-valuemin={0}
        aria-valuemax={toMilliseconds(length)}
        aria-valuenow={toMilliseconds(time)}
        aria-valuetext={exactTime(time)}
        onPointerDown={(event) => {
          if (player.rate.getState() !== 0) player.pause();
          // Moves keep arriving after the pointer leaves the grip, and the capture itself tells
          // the move handler that a drag is on.
          event.currentTarget.setPointerCapture(event.pointerId);
        }}
        onPointerMove={(event) => {
          if (event.currentTarget.hasPointerCapture(event.pointerId)) drag(event);
        }}
      />
    </div>
  );
}
