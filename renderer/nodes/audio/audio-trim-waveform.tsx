/*
 * Draws a sound with a handle at each edge of the kept part, and a button for its loudness.
 * Nothing here remembers the edges or the gain: a drag or a key press works out a new value and
 * reports it, and the picture changes when the caller passes that value back. Pointer capture is
 * what marks a drag, for the handles and the gain button alike.
 */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { AudioWaveform } from '../../media/audio-waveform.tsx';
import { soundTime } from './audio-time.ts';
import './audio-trim.css';

export interface AudioTrimWaveformProps {
  url?: string;
  peaks?: readonly number[];
  /** In seconds, as the edges are. */
  duration: number;
  start: number;
  end: number;
  /** In decibels. */
  gain?: number;
  disabled: boolean;
  /** The caller keeps the edges apart, and within the sound. */
  onBoundary: (edge: 'start' | 'end', seconds: number) => void;
  onGain?: (gain: number) => void;
}

/**
 * In seconds, for one press of an arrow key.
 */
const STEP = 0.05;
const PIXELS_PER_DECIBEL = 2;
const LEAST_GAIN = -24;
const MOST_GAIN = 12;

/** A sound with its two edges, which are dragged or moved by the arrow keys, and how loud it is. */
export function AudioTrimWaveform(props: AudioTrimWaveformProps) {
  const { url, peaks, duration, start, end, gain, disabled, onBoundary, onGain } = props;
  const t = useTranslate();
  const wave = useRef<HTMLDivElement>(null);
  // Written as a negation so that NaN is turned away along with zero and negative lengths; the
  // divisions below rely on it. It stands after the hooks, which have to run on every render.
  if (!(duration > 0)) return null;
  // With a duration of 12, second 3 lies at 25%, so the marks keep their place when the card
  // changes its width.
  const share = (seconds: number) => `${(seconds / duration) * 100}%`;
  // For a wave that starts at 100 and is 400 wide, with a duration of 20, a pointer at 200 gives 5
  // seconds. Beyond the wave the result is negative or larger than the duration, and the caller
  // has to limit it.
  const secondsAt = ({ clientX }: PointerEvent) => {
    const { left, width } = wave.current!.getBoundingClientRect();
    return ((clientX - left) * duration) / width;
  };
  const edge = (name: 'start' | 'end', seconds: number, label: string) => (
    <button
      type="button"
      className="audio-trim-edge"
      data-edge={name}
      style={{ left: share(seconds) }}
      aria-label={t(label)}
      data-hover-label={soundTime(seconds)}
      disabled={disabled}
      onPointerDown={(event) => event.button === 0 && event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={(event) => isHeld(event) && onBoundary(name, secondsAt(event))}
      onKeyDown={(event) => {
        const moved = { ArrowLeft: -STEP, ArrowRight: STEP }[event.key];
        // Other keys keep what the browser does with them, such as Tab moving the focus.
        if (moved === undefined) return;
        event.preventDefault();
        onBoundary(name, seconds + moved);
      }}
    />
  );
  return (
    <div className="audio-trim">
      <div ref={wave} className="audio-trim-wave">
        <AudioWaveform {...(peaks ? { peaks } : { url })} gain={gain} />
        <span className="audio-trim-kept" style={{ left: share(start), width: share(end - start) }} />
        {edge('start', start, '拖动剪辑入点')}
        {edge('end', end, '拖动剪辑出点')}
      </div>
      {onGain && gain !== undefined && <GainButton gain={gain} disabled={disabled} onGain={onGain} />}
    </div>
  );
}

/**
 * Tells a drag from mere hovering: the browser lets go of the capture when the pointer is
 * released, and later moves are ignored.
 */
const isHeld = ({ currentTarget, pointerId }: PointerEvent<HTMLElement>): boolean =>
  currentTarget.hasPointerCapture(pointerId);

export interface GainButtonProps {
  gain: number;
  disabled: boolean;
  onGain: (gain: number) => void;
}

/** How loud a sound is: dragged up and down, or moved by the arrow keys. */
export function GainButton({ gain, disabled, onGain }: GainButtonProps) {
  const t = useTranslate();
  // Where the pointer was and how loud the sound was when the drag began. A ref will do, since
  // nothing drawn depends on it.
  const drag = useRef({ y: 0, gain });
  // Whole decibels from -24 to 12 are all that the caller is told: 11.6 becomes 12, and so does
  // 15.
  const tell = (next: number) => onGain(Math.min(MOST_GAIN, Math.max(LEAST_GAIN, Math.round(next))));
  const onKeyDown = (event: KeyboardEvent) => {
    const moved = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (moved === undefined) return;
    event.preventDefault();
    tell(gain + moved);
  };
  return (
    <button
      type="button"
      className="audio-trim-gain"
      aria-label={t('调整音量，当前 {gain} dB', { gain })}
      data-hover-label={t('上下拖动调整音量')}
      disabled={disabled}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = { y: event.clientY, gain };
      }}
      onPointerMove={(event) => {
        if (!isHeld(event)) return;
        // Measured from the start of the drag and not from the last move, so that rounding does
        // not add up. From -3 dB, 9 pixels upwards give -3 + 4.5 = 1.5, which is told as 2.
        // clientY grows downwards, hence the order of the subtraction.
        tell(drag.current.gain + (drag.current.y - event.clientY) / PIXELS_PER_DECIBEL);
      }}
      onKeyDown={onKeyDown}
    >
      {gain} dB
    </button>
  );
}
