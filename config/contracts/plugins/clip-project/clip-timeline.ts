// What the card of a clip editor holds: a timeline of our own, which exports and agents read, and beside it the project that
// the editor itself keeps.
import { type JsonObject, objectOf, textOf } from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';

export type ClipTracks = Record<string, JsonObject[]>;

/** As they are made here. What is stored may come from elsewhere, and say less or more. All times are seconds. */
export interface TimelineClip extends JsonObject {
  id: string;
  /** The place that it got on its track, from 1 on. */
  clipIndex: number;
  title: string;
  startTime: number;
  duration: number;
  /** The key of its track, in capitals. */
  track: string;
  speed: number;
  /** The part of its medium: as long as the clip lasts at its speed. */
  cropStart: number;
  cropEnd: number;
  transition: string;
  color: string;
  subtitle?: string;
  videoUrl?: string;
  audioUrl?: string;
  mediaId?: string;
}

export interface TimelineMediaEntry extends JsonObject {
  id: string;
  name: string;
  path: string;
  /** Of an asset, or "node:" and the card that shows it. */
  assetId: string;
  type: 'video' | 'audio' | 'image';
  duration: number;
  available: boolean;
}

export interface TimelineTransition extends JsonObject {
  id: string;
  /** The one that ends, and the one that begins. */
  clipAId: string;
  clipBId: string;
  type: string;
  duration: number;
}

/** One batch of edits of an agent. */
export interface TimelineOperationLogEntry extends JsonObject {
  id: string;
  createdAt: number;
  beforeRevision: number | undefined;
  afterRevision: number;
  summary: string;
  operations: readonly JsonObject[];
}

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

/** Of the caption that shows what a story writes over a clip. */
export const captionIdOf = (clipId: unknown): string => `caption:${clipId}`;

/** Of an asset in the list of a timeline's media. */
export const mediumIdOf = (assetId: string): string => `media_${assetId.replaceAll(/[^a-zA-Z0-9_-]/g, '_')}`;

/** Clips closer than this touch, in seconds. */
export const TOUCH = 0.001;
export const USUAL_TRANSITION = 0.35;

/** How a clip goes over into the next one where no transition is listed between the two. */
export function ownWayOut({ transition, duration }: JsonObject) {
  const type = textOf(transition);
  if (type === '' || type === 'cut') return undefined;
  return { type, duration: Math.min(USUAL_TRANSITION, finite(duration) / 3) };
}

export function endOfClips(clips: Iterable<unknown>): number {
  let end = 0;
  for (const clip of clips) {
    const { startTime, duration } = objectOf(clip);
    end = Math.max(end, finite(startTime) + finite(duration));
  }
  return end;
}
