// What the operations on a timeline have in common: how each is described, and how it finds the clip that it is about.
import { UNKNOWN_SECONDS } from '../../../../config/canvas-model/kinds/card-medium.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  clipNamed,
  type EditIdentity,
  type FoundClip,
  isLocked,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import type { CanvasMediaSource } from './canvas-media-source.ts';
import { moveAlong } from './film-track.ts';
import type { TimelineOperation } from './normalize-operation.ts';

export interface EditContext {
  readonly identity: EditIdentity | undefined;
  /** Media that cards of the canvas show. */
  sourceOf(operation: TimelineOperation): CanvasMediaSource | undefined;
}

export type Effect = (
  timeline: DezuDezuruTimeline,
  operation: TimelineOperation,
  context: EditContext,
) => void;

export interface Row {
  /** Of each list at least one. */
  readonly needs: readonly (readonly string[])[];
  /** What is wrong with a value that is there. */
  fault?(operation: TimelineOperation): string | undefined;
  readonly apply: Effect;
}

export const LEAST_DURATION = 0.01;

export function clipOf(timeline: DezuDezuruTimeline, reference: unknown): FoundClip {
  const found = clipNamed(timeline, reference);
  if (!found) throw failure('CLIP_NOT_FOUND', { text: `no clip is called ${reference}` });
  requireOpen(timeline, found.key);
  return found;
}

export function requireOpen(timeline: DezuDezuruTimeline, key: string): void {
  if (isLocked(timeline, key)) throw failure('TRACK_LOCKED', { text: `track ${key} is locked` });
}

function change(timeline: DezuDezuruTimeline, { key, index }: FoundClip, patch: JsonObject): void {
  const clips = timeline.tracks[key]!;
  clips[index] = { ...clips[index], ...patch };
}

export const lengthOf = ({ duration }: TimelineOperation, otherwise: number): number =>
  Math.max(LEAST_DURATION, finite(duration, otherwise));

export const editClip =
  (
    patchOf: (found: JsonObject, operation: TimelineOperation, timeline: DezuDezuruTimeline) => JsonObject,
  ): Effect =>
  (timeline, operation) => {
    const found = clipOf(timeline, operation.trackItemId);
    change(timeline, found, patchOf(found.clip, operation, timeline));
  };

/** A film that is over would stand still. A picture lasts as long as one likes, and some lengths nobody knows. */
export function requireSource(
  media: JsonObject | undefined,
  { cropStart, duration, speed }: JsonObject,
): void {
  const whole = finite(media?.duration);
  if (!media || media.type === 'image' || whole <= 0 || whole === UNKNOWN_SECONDS) return;
  const left = (whole - finite(cropStart)) / finite(speed, 1);
  if (finite(duration) <= left + LEAST_DURATION) return;
  const text = `its medium has only ${Math.max(0, Math.floor(left * 100) / 100)} s from there on`;
  throw failure('CLIP_SOURCE_ENDS', { text });
}

/** An edit of a clip that lasts as long as before, or not: what comes after it follows. */
export const resizeClip =
  (
    patchOf: (found: JsonObject, operation: TimelineOperation, timeline: DezuDezuruTimeline) => JsonObject,
  ): Effect =>
  (timeline, operation) => {
    const found = clipOf(timeline, operation.trackItemId);
    const patch = patchOf(found.clip, operation, timeline);
    change(timeline, found, patch);
    moveAlong(timeline, found, { ...found.clip, ...patch });
  };

export const oneOf = (name: string, kinds: readonly string[]) => `${name} must be one of ${kinds.join(', ')}`;
export const CLIP = [['clipId', 'trackItemId']];
