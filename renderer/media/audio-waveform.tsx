/*
 * Draws a sound as a row of bars, from peaks that are handed in or else from those a subscription
 * to the url delivers. Either way they are cut to the range, made louder or quieter by the gain,
 * and only then drawn. With nothing to draw, a url gets a line of status and no url gets nothing.
 */
import { useEffect, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import './audio-waveform.css';
import type { Waveform } from './waveform-queue.ts';
import { decodeWaveform, peaksWithin, subscribeWaveform } from './waveforms.ts';

export interface AudioWaveformProps {
  url?: string;
  peaks?: readonly number[];
  /** How much of the sound has been played, from 0 to 1. */
  progress?: number;
  range?: readonly [number, number];
  resolution?: number;
  /** In decibels: shows how loud it becomes. */
  gain?: number;
}

export function AudioWaveform({ url, peaks, progress, range, resolution, gain = 0 }: AudioWaveformProps) {
  const t = useTranslate();
  const [read, setRead] = useState<Waveform | null>(null);
  const isGiven = peaks !== undefined;
  // It depends on whether peaks are given, not on the array itself, so a new array on a later
  // render starts no new subscription.
  useEffect(() => {
    setRead(null);
    if (isGiven || !url) return;
    return subscribeWaveform(url, decodeWaveform, setRead, resolution);
  }, [url, isGiven, resolution]);

  // Decibels become a factor: 20 dB is 10, so a peak of 0.05 is drawn as 0.5, and one of 0.3 stops
  // at 1.
  const loudness = 10 ** (gain / 20);
  const shown = peaksWithin(peaks ?? read?.peaks ?? [], range).map((peak) => Math.min(1, peak * loudness));
  if (shown.length === 0) {
    if (!url) return null;
    const message = read?.failed ? '波形读取失败，仍可尝试试听。' : '正在读取波形…';
    return (
      <p className="core-audio-waveform-feedback" role="status">
        {t(message)}
      </p>
    );
  }
  // A bar is played once the progress has reached its end: of 4 bars, 0.5 marks the first two.
  const isPlayed = (index: number) => progress !== undefined && (index + 1) / shown.length <= progress;
  return (
    <div className="core-audio-waveform" role="img" aria-label={t('音频波形')}>
      <div className="core-audio-waveform-plot" aria-hidden="true">
        {shown.map((peak, index) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place in time
            key={index}
            className={isPlayed(index) ? 'is-played' : undefined}
            style={{ height: `${Math.max(8, peak * 100)}%` }}
          />
        ))}
      </div>
    </div>
  );
}
