// The project that the clip editor itself keeps in its card, once it has opened it. What is added to the card's own timeline
// from outside goes in here too, on the editor's own tracks; nothing else in it is touched.
import { randomUUID } from 'node:crypto';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import {
  type DezuDezuruTimeline,
  endOfClips,
} from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  type EditorTrackType,
  editorCaption,
  editorClip,
  editorMediaItem,
  editorTrack,
  frameOf,
  typeOfKey,
} from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { COMPACT_KEY } from '../../../config/contracts/plugins/clip-project/track-identity.ts';

/** A caption belongs to a moment of its clip, wherever the clip comes to stand. */
export interface CaptionPlace {
  /**
   * The same object that lies on the track, so a start changed there is seen here.
   */
  readonly clip: JsonObject;
  readonly offset: number;
}

interface Added {
  readonly addedMedia: readonly JsonObject[];
  /** The clips that were there before. */
  readonly known: ReadonlySet<unknown>;
  readonly captions: ReadonlyMap<unknown, CaptionPlace>;
  /** Each is only for what was added: where the editor has none for it, it gets another one. */
  readonly musicTracks: ReadonlySet<string>;
}

/**
 * Changes the state in place, project included. Clips that are new go track by track onto the
 * editor's tracks, and their starts are written back, so that both timelines agree.
 */
export function appendToEditorProject(
  state: DezuDezuruTimeline,
  { addedMedia, known, captions, musicTracks }: Added,
): void {
  const project = objectOf(state.brevloProject);
  const timeline = objectOf(project.timeline);
  const library = objectOf(project.mediaLibrary);
  // The editor hasn't stored a usable project here; the card's own timeline is then all there is
  // to update.
  if (!Array.isArray(timeline.tracks) || !Array.isArray(library.items)) return;

  const frame = frameOf(project);
  const items = library.items as JsonObject[];
  const listed = new Set(items.map((item) => objectOf(item).id));
  items.push(
    ...addedMedia.filter(({ id }) => !listed.has(id)).map((media) => editorMediaItem(media, state.fps)),
  );
  const tracks = timeline.tracks as JsonObject[];
  const texts = Array.isArray(project.textClips) ? (project.textClips as JsonObject[]) : [];
  for (const [key, added] of Object.entries(state.tracks)) {
    const type = typeOfKey(key);
    for (const clip of added) {
      if (known.has(clip.id)) continue;
      // Music with no counterpart gets a new track at once. By the usual search it could land on
      // the editor's only audio track, among the spoken lines, or be refused as unclear.
      const track =
        musicTracks.has(key) && !isKnown(state, tracks, key)
          ? addTrack(state, tracks, key, type)
          : nativeAppendTrack(state, tracks, texts, key, type, known);
      const place = captions.get(clip.id);
      if (type === 'text') {
        // The clip may have moved since the caption was made: if it went from 9 to 12, a caption 1
        // second into it now starts at 13.
        if (place) clip.startTime = finite(place.clip.startTime) + place.offset;
        texts.push(editorCaption(clip, track.id, frame));
        continue;
      }
      const clips = Array.isArray(track.clips) ? (track.clips as JsonObject[]) : [];
      // The editor's track may be fuller than the card's. A clip meant for 5 on a track that ends
      // at 8 starts at 8, and nothing overlaps.
      clip.startTime = Math.max(finite(clip.startTime), endOfClips(clips));
      clips.push(editorClip(clip, track.id, frame));
      track.clips = clips;
    }
  }
  if (texts.length > 0) project.textClips = texts;
  // Captions are kept apart from the tracks' clips, so both are asked for the last end.
  const duration = Math.max(endOfClips(tracks.flatMap(({ clips }) => listOf(clips))), endOfClips(texts));
  timeline.duration = duration;
  state.totalDuration = duration;
  // One moment for both marks, so project and card carry the same time of change.
  const now = Date.now();
  project.modifiedAt = now;
  state.brevloUpdatedAt = now;
}

/**
 * A key is known if the mapping names it, or if an editor's track has it as its id, in upper or
 * lower case.
 */
const isKnown = (
  { brevloTrackIds }: DezuDezuruTimeline,
  tracks: readonly JsonObject[],
  key: string,
): boolean =>
  Object.values(objectOf(brevloTrackIds)).includes(key) ||
  tracks.some(({ id }) => String(id).toLowerCase() === key);

/** Which of the editor's tracks is meant by one of ours. What could be either is refused: nothing goes on a wrong track. */
function nativeAppendTrack(
  state: DezuDezuruTimeline,
  tracks: JsonObject[],
  texts: readonly JsonObject[],
  key: string,
  type: EditorTrackType,
  known: ReadonlySet<unknown>,
): JsonObject {
  const compatible = tracks.filter((track) => track.type === type);
  // Clips that were on our track before show which editor's track belongs to it: the one that
  // holds them too.
  const before = new Set(state.tracks[key]!.map(({ id }) => id).filter((id) => known.has(id)));
  const owners = compatible.filter((track) =>
    type === 'text'
      ? texts.some(({ id, trackId }) => before.has(id) && trackId === track.id)
      : listOf(track.clips).some((clip) => before.has(objectOf(clip).id)),
  );
  const ids = trackIdsOf(state);
  // Where there is a mapping, it alone decides by name; otherwise the id of the track is compared
  // with our key.
  const matches = ids
    ? tracks.filter(({ id }) => ids[String(id)] === key)
    : tracks.filter(({ id }) => String(id).toLowerCase() === key);
  // The mapping still names our key, but the editor no longer has that track.
  const isGone = ids !== undefined && matches.length === 0 && Object.values(ids).includes(key);
  const [owner] = owners;
  const [match] = matches;
  // Refused when the track is gone, when several fit, when the type differs, or when the name
  // points to one track and the earlier clips to another.
  if (
    isGone ||
    owners.length > 1 ||
    matches.length > 1 ||
    (match && match.type !== type) ||
    (match && owner && match !== owner)
  ) {
    throw identityConflict();
  }
  let track = match ?? owner;
  // Without a mapping, the only track of the right type is taken, unless its id is itself a key in
  // our style: it would then stand for another track of ours.
  if (
    !track &&
    !ids &&
    compatible.length === 1 &&
    !COMPACT_KEY.test(String(compatible[0]!.id).toLowerCase())
  ) {
    track = compatible[0];
  }
  // There are tracks of this type, but nothing tells which is meant. A new one is made only where
  // there is none.
  if (!track && compatible.length > 0) throw identityConflict();
  // A lock on either side is enough to refuse.
  const isLocked = objectOf(objectOf(state.trackStates)[key]).locked === true || track?.locked === true;
  if (isLocked) throw new Error('plugin_clip_target_track_locked');
  return track ?? addTrack(state, tracks, key, type);
}

const identityConflict = () => new Error('plugin_clip_track_identity_conflict');

/**
 * Undefined means that there is no mapping, and track ids are compared instead. Anything else must
 * map to distinct, well-formed keys, or it throws. An empty mapping is valid, but rules out
 * falling back to the only track of a type.
 */
function trackIdsOf({ brevloTrackIds: ids }: DezuDezuruTimeline): Record<string, string> | undefined {
  if (ids === undefined) return undefined;
  const values = isObject(ids) ? Object.values(ids) : [undefined];
  const areKeys = values.every((key) => isText(key) && COMPACT_KEY.test(key));
  if (!areKeys || new Set(values).size !== values.length) throw identityConflict();
  return ids as Record<string, string>;
}

function addTrack(
  state: DezuDezuruTimeline,
  tracks: JsonObject[],
  key: string,
  type: EditorTrackType,
): JsonObject {
  const track = editorTrack(`canvas-import-${key}-${randomUUID()}`, type);
  // Captions stand in front of the picture.
  if (type === 'text') tracks.unshift(track);
  else tracks.push(track);
  // A mapping is extended but not begun: one that named just this track would stop the others from
  // being found by their ids.
  if (state.brevloTrackIds !== undefined) {
    state.brevloTrackIds = { ...objectOf(state.brevloTrackIds), [String(track.id)]: key };
  }
  return track;
}
