/*
 * Shows a film standing still at a given moment, with marks on top and a slider to choose the
 * moment. The time belongs to the caller: the slider only reports it through onTime, and the prop
 * that comes back moves the video element.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { stillTime } from './video-tools.ts';
import './film-still.css';

export interface FilmStillProps {
  url: string | undefined;
  time: number;
  duration: number | undefined;
  disabled?: boolean;
  onTime: (time: number) => void;
  /** Lies on the picture and is as large as it. */
  children?: ReactNode;
}

const STEP = 0.04;

/** One moment of a film, to mark something on it. */
export function FilmStill({ url, time, duration = 0, disabled, onTime, children }: FilmStillProps) {
  const film = useRef<HTMLVideoElement>(null);
  // The slider's end is this rounded down to a whole step, but at least one step, so its range
  // isn't empty without a duration.
  const last = stillTime({ time: duration, duration });
  useEffect(() => {
    // Differences up to 0.02 s are left alone, which spares a needless seek.
    if (film.current && Math.abs(film.current.currentTime - time) > STEP / 2) film.current.currentTime = time;
  }, [time]);
  return (
    <div className="film-still">
      <div className="film-still-picture">
        <video
          ref={film}
          src={url}
          muted
          preload="auto"
          onLoadedMetadata={({ currentTarget }) => {
            // A new url loads without the time changing, so the effect above wouldn't run for it.
            currentTarget.currentTime = time;
          }}
        />
        <div className="film-still-marks">{children}</div>
      </div>
      <CanvasParameterSlider
        inline
        label="画面"
        value={time}
        min={0}
        max={Math.max(STEP, Math.floor(last / STEP) * STEP)}
        step={STEP}
        disabled={disabled}
        formatValue={(seconds) => `${seconds.toFixed(2)} s`}
        onChange={onTime}
      />
    </div>
  );
}
