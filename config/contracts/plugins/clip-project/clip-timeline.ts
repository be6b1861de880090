// What the card of a clip editor holds: a timeline of our own, which exports and agents read, and beside it the project that
// the editor itself keeps.
import { isNonBlank, type JsonObject, objectOf } from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';

export type ClipTracks = Record<string, JsonObject[]>;

/** The members that the system reads and writes. Whatever else is there stays as it is. */
export interface DezuDezuruTimeline extends JsonObject {
  /** By keys such as "v1", "a1" and "t1". */
  tracks: ClipTracks;
  mediaLibrary: JsonObject[];
}

export const defaultClipState = (): DezuDezuruTimeline => ({
  title: '剪辑台',
  totalDuration: 0,
  fps: 24,
  tracks: { v1: [], v2: [], a1: [], t1: [] },
  mediaLibrary: [],
  exportFormat: 'mp4_2k',
  status: 'idle',
  progress: 0,
});

/** Of a film that is made of the timeline: as its user has called it, if he has. */
export const filmName = ({ title }: JsonObject): string =>
  isNonBlank(title) && title !== defaultClipState().title ? title.trim() : '成片';

export function endOfClips(clips: Iterable<unknown>): number {
  let end = 0;
  for (const clip of clips) {
    const { startTime, duration } = objectOf(clip);
    end = Math.max(end, finite(startTime) + finite(duration));
  }
  return end;
}
