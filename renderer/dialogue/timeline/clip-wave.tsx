/*
 * Draws the part of a take that is heard as a waveform. The shape covers the whole take and is
 * kept per blob, so trimming or a new gain only changes the view box and the scale, without
 * decoding again.
 */
import { memo, useEffect, useState } from 'react';
import type { TimeSpan } from '../../../config/contracts/media/dialogue-draft.ts';
import { decodeWaveform } from '../../media/waveforms.ts';

export interface ClipWaveProps {
  sound: Blob;
  durationMs: number;
  used: TimeSpan;
  /** In decibels. */
  gain: number;
}

const PEAKS_PER_SECOND = 30;
const MOST_PEAKS = 900;
const drawn = new WeakMap<Blob, Promise<string>>();

/** The loudness of a sound as one shape, a unit high and as many units long as it has peaks. */
async function shapeOf(sound: Blob, durationMs: number): Promise<string> {
  // A take of 10 s gets 300 peaks, from 30 s on it is 900, and a very short one still gets 8.
  const count = Math.min(MOST_PEAKS, Math.max(8, Math.round((durationMs * PEAKS_PER_SECOND) / 1000)));
  const peaks = await decodeWaveform(await sound.arrayBuffer(), count);
  const edge = peaks.map(
    (peak, at) => `${((at + 0.5) / count).toFixed(4)} ${Math.max(0.02, peak).toFixed(3)}`,
  );
  const back = peaks.map(
    (peak, at) => `${((at + 0.5) / count).toFixed(4)} ${Math.min(-0.02, -peak).toFixed(3)}`,
  );
  // Along the upper edge and back along the lower one, hence the reversal. Lengthwise it runs from
  // 0 to 1.
  return `M0 0L${edge.join('L')}L1 0L${back.toReversed().join('L')}Z`;
}

/** What is heard of a take. */
export const ClipWave = memo(function ClipWave({ sound, durationMs, used, gain }: ClipWaveProps) {
  const [shape, setShape] = useState('');
  useEffect(() => {
    let isShown = true;
    const drawing = drawn.get(sound) ?? shapeOf(sound, durationMs);
    drawn.set(sound, drawing);
    drawing.then(
      (path) => isShown && setShape(path),
      () => {},
    );
    return () => {
      isShown = false;
    };
  }, [sound, durationMs]);
  // -20 dB gives 0.1; from about 6 dB on it stays at 2.
  const loudness = Math.min(2, 10 ** (gain / 20));
  // For 200 to 800 of 1000 ms the view starts at 0.2 and is 0.6 wide.
  const [from, length] = [used.startMs / durationMs, (used.endMs - used.startMs) / durationMs];
  return (
    <svg
      className="dialogue-wave"
      viewBox={`${from} -1 ${length} 2`}
      preserveAspectRatio="none"
      aria-hidden="true"
    >
      <path d={shape} transform={`scale(1 ${loudness})`} />
    </svg>
  );
});
