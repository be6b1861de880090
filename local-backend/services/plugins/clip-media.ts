// Brings media onto the tracks of a clip editor's card, behind what is there already. The same part of the same medium is
// taken once. Works on a copy of the canvas.
import { randomUUID } from 'node:crypto';
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { withNewestMedia } from '../../../config/canvas-model/story/newest-media.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  clone,
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { projectClipSubtitleCues } from '../../../config/contracts/media/clip-subtitle-cues.ts';
import { withFade, withQuieting } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import {
  captionIdOf,
  type DezuDezuruTimeline,
  defaultClipState,
  endOfClips,
  mediumIdOf,
} from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { nextKey } from '../../../config/contracts/plugins/clip-project/track-identity.ts';
import { clipStateOf, withClipState } from '../../repositories/plugins/clip-state.ts';
import type { ClipMediaEntry } from './clip-media-entries.ts';
import { appendToEditorProject, type CaptionPlace } from './editor-project-media.ts';
import { withNarration } from './narrated-pictures.ts';

export interface ClipAttachResult {
  readonly document: CanvasDocument;
  readonly addedMedia: number;
  /**
   * Captions count too: a shot with one line over it makes two.
   */
  readonly addedClips: number;
  readonly addedDependencies: number;
  /** Nothing was added. */
  readonly idempotent: boolean;
}

/**
 * The longest fade-out; a clip under 4 seconds fades over half its length instead.
 */
const FADE_SECONDS = 2;
/**
 * These are there even in an empty timeline, and they come first. With v1, v2 and a1 before t1,
 * clips on them have their final start before appendToEditorProject places the captions.
 */
const TRACKS = ['v1', 'v2', 'a1', 't1'] as const;

/**
 * Works on the opened state: renews old media, adds a clip for each entry that is missing, cuts
 * the music to the film, then copies what is new into the editor's project. The clip node must be
 * on the canvas. A locked track or an unclear editor track throws, and then no document is
 * returned, not even with the entries handled before.
 */
export function attachClipMedia(
  document: CanvasDocument,
  clipNode: Pick<CanvasNode, 'id'>,
  entries: readonly ClipMediaEntry[],
  sourceIds: readonly string[] = entries.map(({ sourceNodeId }) => sourceNodeId),
): ClipAttachResult {
  const node = document.nodes.find(({ id }) => id === clipNode.id)!;
  // A card that was made anew takes the place of what it had there.
  const state = openState(clipStateOf(withNewestMedia(document, node, sourceIds)));
  const usedBefore = mediaIdsOf(openState(clipStateOf(node)));
  // Media that the timeline didn't use before but does now came in by renewal, so they already
  // stand where the old ones stood.
  const renewed = mediaIdsOf(state).difference(usedBefore);
  // Taken before the first clip is added: appendToEditorProject treats every clip with another id
  // as new.
  const before = new Set(Object.values(state.tracks).flatMap((clips) => clips.map(({ id }) => id)));
  const musicTracks = new Set<string>();
  const knownMedia = state.mediaLibrary.length;
  const captions = new Map<unknown, CaptionPlace>();
  let addedClips = 0;
  let hasCaptions = false;

  // Where each card's clip begins, for the narration that starts with it. This works because
  // withNarration puts narrations behind the pictures.
  const starts = new Map<string | undefined, number>();
  for (const entry of withNarration(document, entries)) {
    const media = mediaFor(state, entry);
    // Whoever adds several at once wants what is missing.
    const isAdded = entries.length > 1 && usedBefore.has(media.id);
    // A chosen part is compared by its bounds below instead. Take a 5 second shot cut to 1–3 by
    // hand: alone, it can be added again as a whole; among several entries it is left as it is.
    if (entry.trim === undefined && (isAdded || renewed.has(media.id))) continue;
    const usual = entry.kind === 'audio' ? 'a1' : 'v1';
    const { start, end } = entry.trim ?? { start: 0, end: entry.duration };
    // Of music less may have been taken.
    const isThere = Object.entries(state.tracks).some(([each, clips]) =>
      entry.isMusic
        ? each.startsWith('a') && clips.some(({ mediaId }) => mediaId === media.id)
        : each === usual && clips.some((clip) => isSamePart(clip, media.id, start, end)),
    );
    if (isThere) continue;
    const key = entry.isMusic ? musicTrack(state) : usual;
    if (entry.isMusic) musicTracks.add(key);
    const clip = clipOf(state, entry, media, key, start, end);
    // A sound goes behind its track's last clip, but not before its picture. With a1 empty and the
    // picture at 5, it starts at 5. An entry without a partner gets 0 here, so only the track's
    // end counts.
    const startTime = Math.max(finite(clip.startTime), starts.get(entry.startsWith) ?? 0);
    clip.startTime = startTime;
    starts.set(entry.sourceNodeId, startTime);
    add(state, key, clip);
    addedClips += 1;
    // Set only for entries that were really added; a subtitle file on a skipped one leaves no
    // mark.
    hasCaptions ||= listOf(entry.captions).length > 0;
    for (const caption of captionsOf(entry, clip)) {
      add(state, 't1', { ...caption });
      // Keeps the clip object itself, not its start, because the editor's track may still push the
      // clip back.
      captions.set(caption.id, { clip, offset: finite(caption.startTime) - finite(clip.startTime) });
      addedClips += 1;
    }
  }

  // Has to wait until all pictures and lines are placed, as their end is the end of the music, and
  // to come before the editor's project takes over the clips.
  layUnderFilm(state, musicTracks);

  // A card that already has a derivation edge to this one gets no second.
  const edges = sourceIds.filter(
    (id) =>
      !document.edges.some(
        (edge) =>
          edge.sourceNodeId === id && edge.targetNodeId === node.id && edge.semanticType === 'derivation',
      ),
  );
  // Stands for a card without an editor's project; otherwise appendToEditorProject sets it anew
  // from the editor's own tracks.
  state.totalDuration = endOfClips(Object.values(state.tracks).flat());
  const addedMedia = state.mediaLibrary.slice(knownMedia);
  appendToEditorProject(state, { addedMedia, known: before, captions, musicTracks });
  // Whoever speaks in a recording may be a stranger, and agents read the captions. Names and lines are those of the cards.
  const isOfOthers =
    hasCaptions || document.nodes.some((each) => sourceIds.includes(each.id) && isTheirs(each));
  const marks = { ...(isOfOthers && { ofOthers: true }) };
  return {
    document: {
      ...withClipState(document, node.id, state, marks),
      edges: [...document.edges, ...edges.map((id) => derivationEdge(id, node.id))],
    },
    addedMedia: addedMedia.length,
    addedClips,
    addedDependencies: edges.length,
    idempotent: renewed.size + addedMedia.length + addedClips + edges.length === 0,
  };
}

/**
 * Music makes room for who speaks, and ends with the film: behind the last picture there would be nothing but black, unless somebody
 * still speaks there.
 */
function layUnderFilm({ tracks }: DezuDezuruTimeline, keys: ReadonlySet<string>): void {
  // The music tracks of this call are left out, or a long song would itself set the end of the
  // film.
  const clipsBeside = (kind: string) =>
    Object.entries(tracks).flatMap(([key, clips]) => (key.startsWith(kind) && !keys.has(key) ? clips : []));
  const [pictures, spoken] = [clipsBeside('v'), clipsBeside('a')];
  // Without pictures there is no film to end with, and an infinite end leaves the music at full
  // length.
  const end = pictures.length > 0 ? endOfClips([...pictures, ...spoken]) : Number.POSITIVE_INFINITY;
  for (const key of keys) {
    tracks[key] = tracks[key]!.map((given) => {
      const clip = spoken.length > 0 ? { ...given, effects: withQuieting(given.effects, true) } : given;
      const duration = end - finite(clip.startTime);
      // Music that starts at or after the end, or is over before it, keeps its length and gets no
      // fade.
      if (duration <= 0 || duration >= finite(clip.duration)) return clip;
      // It would break off in the middle of a bar.
      const effects = withFade(clip.effects, 'fade-out', Math.min(FADE_SECONDS, duration / 2));
      // The crop shrinks with the length. A song of 90 seconds under a film of 52 gets duration 52
      // and, cropped from 0, cropEnd 52.
      return { ...clip, duration, cropEnd: finite(clip.cropStart) + duration, effects };
    });
  }
}

/** An empty one besides that of the spoken lines. */
function musicTrack({ tracks, brevloTrackIds }: DezuDezuruTimeline): string {
  // Music only gets an empty track, so each piece has one to itself: with a1 and a2 in use, the
  // next goes on a new one.
  const empty = Object.keys(tracks).find(
    (key) => /^a\d+$/.test(key) && key !== 'a1' && tracks[key]!.length === 0,
  );
  // Keys that the editor's tracks are mapped to count as taken, even when the card's own timeline
  // has no such track.
  const taken = new Set([...Object.keys(tracks), ...Object.values(objectOf(brevloTrackIds)).map(String)]);
  const key = empty ?? nextKey('a', taken);
  tracks[key] ??= [];
  return key;
}

/** Those of its subtitle file, and what a story has written over the shot. */
function captionsOf({ captions = [], subtitle }: ClipMediaEntry, clip: JsonObject): JsonObject[] {
  // Cues from the subtitle file win; the written line is used only when none of them yields a
  // caption for this clip.
  const cues = projectClipSubtitleCues(captions, clip).map((caption) => ({ ...caption }));
  if (subtitle === undefined || cues.length > 0) return cues;
  // The line has no end of its own, so only the clip can bound it.
  const [whole] = projectClipSubtitleCues([{ text: subtitle, startTime: 0, endTime: Infinity }], clip);
  return whole ? [{ ...whole, id: captionIdOf(clip.id) }] : [];
}

const mediaIdsOf = ({ tracks }: DezuDezuruTimeline): Set<unknown> =>
  new Set(Object.values(tracks).flatMap((clips) => clips.map(({ mediaId }) => mediaId)));

export const derivationEdge = (sourceNodeId: string, targetNodeId: string) => ({
  id: randomUUID(),
  sourceNodeId,
  sourcePortId: 'canvas-source',
  targetNodeId,
  targetPortId: 'canvas-target',
  dataType: 'asset',
  semanticType: 'derivation',
  animated: false,
});

/**
 * Gives a timeline that the rest can rely on: a copy of what is stored, or the default for an
 * empty one, with the usual tracks present and entries that aren't objects dropped.
 */
function openState(stored: JsonObject): DezuDezuruTimeline {
  const state = Object.keys(stored).length > 0 ? clone(stored) : defaultClipState();
  const tracks = objectOf(state.tracks);
  const clips = (key: string) => listOf(tracks[key]).filter(isObject);
  return {
    ...state,
    tracks: Object.fromEntries(
      [...new Set([...TRACKS, ...Object.keys(tracks)])].map((key) => [key, clips(key)]),
    ),
    mediaLibrary: listOf(state.mediaLibrary).filter(isObject),
  };
}

function mediaFor(state: DezuDezuruTimeline, entry: ClipMediaEntry): JsonObject {
  const { assetId, name, path, kind, duration, subtitleSnapshot, sourceNodeId, size } = entry;
  // One asset is listed once, and the record found is returned unchanged, with the id that
  // existing clips refer to.
  const known = state.mediaLibrary.find((media) => media.assetId === assetId);
  if (known) return known;
  const media = {
    id: mediumIdOf(assetId),
    name,
    path,
    assetId,
    type: kind,
    duration,
    available: true,
    sourceNodeId,
    ...size,
    ...(subtitleSnapshot && { subtitleImport: subtitleSnapshot }),
  };
  state.mediaLibrary.push(media);
  return media;
}

/**
 * A clip without crop bounds counts as uncropped: with duration 5 and no cropEnd it equals the
 * part 0 to 5. The bounds must match exactly.
 */
function isSamePart(clip: JsonObject, mediaId: unknown, start: number, end: number): boolean {
  const from = isFiniteNumber(clip.cropStart) ? clip.cropStart : 0;
  const to = isFiniteNumber(clip.cropEnd) ? clip.cropEnd : finite(clip.duration);
  return clip.mediaId === mediaId && from === start && to === end;
}

/**
 * The new clip starts where the last one on its track ends. At speed 1 its duration equals the
 * cropped stretch, so a part from 2 to 6 lasts 4.
 */
function clipOf(
  { tracks }: DezuDezuruTimeline,
  { kind, path }: ClipMediaEntry,
  media: JsonObject,
  key: string,
  cropStart: number,
  cropEnd: number,
): JsonObject {
  const clips = tracks[key]!;
  return {
    id: `${key}_${randomUUID()}`,
    clipIndex: clips.length + 1,
    title: media.name,
    startTime: endOfClips(clips),
    duration: cropEnd - cropStart,
    track: key.toUpperCase(),
    speed: 1,
    cropStart,
    cropEnd,
    transition: 'cut',
    color: kind === 'audio' ? '#facc15' : '#3b82f6',
    [kind === 'audio' ? 'audioUrl' : 'videoUrl']: path,
    mediaId: media.id,
  };
}

function add({ tracks, trackStates }: DezuDezuruTimeline, key: string, clip: JsonObject): void {
  if (objectOf(objectOf(trackStates)[key]).locked === true)
    throw new Error('plugin_clip_target_track_locked');
  tracks[key]!.push(clip);
}
