/*
 * Keeps the shown time and, while playing, derives it on each animation frame from the clock, so
 * slow rendering skips frames instead of slowing the drawing down. A change of looping, duration
 * or rate restarts the clock from the time shown.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';

export interface Playing {
  time: number;
  isPlaying: boolean;
  loops: boolean;
  /** Stops playing as well. */
  seek(time: number): void;
  toggle(): void;
  toggleLoop(): void;
}

/** The moment that is shown. While it plays, it moves on from frame to frame of the drawing. */
export function usePlaying({ duration, fps }: Pick<DrawingScene, 'duration' | 'fps'>): Playing {
  const [time, setTime] = useState(0);
  const [isPlaying, setPlaying] = useState(false);
  const [loops, setLoops] = useState(true);
  // Lets the effect read its starting time without depending on `time`, which would restart it at
  // each frame.
  const newest = useRef(0);
  // A drawing that has become shorter shows its new end.
  const shown = Math.min(time, duration);
  newest.current = shown;

  useEffect(() => {
    if (!isPlaying) return undefined;
    const from = newest.current;
    const start = performance.now();
    let request = requestAnimationFrame(function step(now) {
      // The frame's timestamp can lie before `start`, hence the floor of 0.
      const passed = from + Math.max(0, now - start) / 1000;
      if (passed >= duration && !loops) {
        setTime(duration);
        setPlaying(false);
        return;
      }
      // Wraps at the end and rounds down to a frame: at 24 frames and 3 seconds, 3.52 becomes
      // 0.52, then frame 12, which is 0.5. The small addend keeps a product just below a whole
      // number from falling one frame back.
      setTime(Math.floor((passed % duration) * fps + 1e-6) / fps);
      request = requestAnimationFrame(step);
    });
    return () => cancelAnimationFrame(request);
  }, [isPlaying, loops, duration, fps]);

  const seek = useCallback((next: number) => {
    setPlaying(false);
    setTime(next);
  }, []);
  return {
    time: shown,
    isPlaying,
    loops,
    seek,
    toggle() {
      // At the end there is nothing left to play.
      if (!isPlaying && shown >= duration) {
        newest.current = 0;
        setTime(0);
      }
      setPlaying(!isPlaying);
    },
    toggleLoop: () => setLoops(!loops),
  };
}
