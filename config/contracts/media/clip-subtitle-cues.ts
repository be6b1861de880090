// The subtitles of a video as captions of a timeline: cut to what its clip shows, at the clip's own pace.
import { isFiniteNumber, textOf } from '../json-values.ts';
import { randomUUID } from '../values/random-uuid.ts';
import { finiteTimelineNumber } from './clip-caption-presentation.ts';
import type { TimedText } from './subtitle-codec.ts';

/** Members as they are stored: a timeline comes from outside. */
export interface SubtitledClip {
  readonly startTime?: unknown;
  readonly duration?: unknown;
  readonly speed?: unknown;
  readonly cropStart?: unknown;
  readonly cropEnd?: unknown;
  readonly reverse?: unknown;
  readonly color?: unknown;
}

export interface ProjectedCaption {
  readonly id: string;
  /** The place of the cue among all that were given, from 1. */
  readonly clipIndex: number;
  readonly track: 't1';
  readonly title: string;
  readonly subtitle: string;
  readonly startTime: number;
  readonly duration: number;
  readonly speed: 1;
  readonly cropStart: 0;
  readonly cropEnd: number;
  readonly transition: 'cut';
  readonly color: string;
  readonly subtitleStyle?: { readonly position: 'top' | 'center' };
}

/** In the order of the cues, also for a clip that plays backwards. */
export function projectClipSubtitleCues(cues: readonly TimedText[], clip: SubtitledClip): ProjectedCaption[] {
  const speed = isFiniteNumber(clip.speed) && clip.speed > 0 ? clip.speed : 1;
  const start = finiteTimelineNumber(clip.cropStart);
  const end = isFiniteNumber(clip.cropEnd)
    ? clip.cropEnd
    : start + finiteTimelineNumber(clip.duration) * speed;
  return cues.flatMap(({ text, startTime, endTime, position }, index) => {
    const [from, to] = [Math.max(start, startTime), Math.min(end, endTime)];
    if (!(to > from)) return [];
    const offset = (clip.reverse === true ? end - to : from - start) / speed;
    const duration = (to - from) / speed;
    return {
      id: `t1_${randomUUID()}`,
      clipIndex: index + 1,
      track: 't1',
      title: text,
      subtitle: text,
      startTime: finiteTimelineNumber(clip.startTime) + offset,
      duration,
      speed: 1,
      cropStart: 0,
      cropEnd: duration,
      transition: 'cut',
      color: textOf(clip.color) || '#ffffff',
      ...(position && { subtitleStyle: { position } }),
    };
  });
}
