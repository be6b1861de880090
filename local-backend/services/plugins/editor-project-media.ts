// The project that the clip editor itself keeps in its card, once it has opened it. What is added to the card's own timeline
// from outside goes in here too, on the editor's own tracks; nothing else in it is touched.
import { randomUUID } from 'node:crypto';
import {
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import {
  captionText,
  defaultClipTransform,
  exportCaptionPresentation,
  finiteTimelineNumber as finite,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import { type ClipState, endOfClips } from '../../../config/contracts/plugins/clip-timeline.ts';

/** A caption belongs to a moment of its clip, wherever the clip comes to stand. */
export interface CaptionPlace {
  readonly clip: JsonObject;
  readonly offset: number;
}

interface Added {
  readonly addedMedia: readonly JsonObject[];
  /** The clips that were there before. */
  readonly known: ReadonlySet<unknown>;
  readonly captions: ReadonlyMap<unknown, CaptionPlace>;
}

type TrackType = 'audio' | 'text' | 'video';

const COMPACT_KEY = /^[vat]\d+$/;
const FRAME_HEIGHT = 1080;
const TRACK_NAMES = { audio: 'Audio', text: 'Captions', video: 'Video' };

export function appendToEditorProject(state: ClipState, { addedMedia, known, captions }: Added): void {
  const project = objectOf(state.brevloProject);
  const timeline = objectOf(project.timeline);
  const library = objectOf(project.mediaLibrary);
  if (!Array.isArray(timeline.tracks) || !Array.isArray(library.items)) return;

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
      const track = nativeAppendTrack(state, tracks, texts, key, type, known);
      const place = captions.get(clip.id);
      if (type === 'text') {
        if (place) clip.startTime = finite(place.clip.startTime) + place.offset;
        texts.push(editorCaption(clip, track.id, project));
        continue;
      }
      const clips = Array.isArray(track.clips) ? (track.clips as JsonObject[]) : [];
      clip.startTime = Math.max(finite(clip.startTime), endOfClips(clips));
      clips.push(editorClip(clip, track.id));
      track.clips = clips;
    }
  }
  if (texts.length > 0) project.textClips = texts;
  const duration = Math.max(endOfClips(tracks.flatMap(({ clips }) => listOf(clips))), endOfClips(texts));
  timeline.duration = duration;
  state.totalDuration = duration;
  const now = Date.now();
  project.modifiedAt = now;
  state.brevloUpdatedAt = now;
}

/** Which of the editor's tracks is meant by one of ours. What could be either is refused: nothing goes on a wrong track. */
function nativeAppendTrack(
  state: ClipState,
  tracks: JsonObject[],
  texts: readonly JsonObject[],
  key: string,
  type: TrackType,
  known: ReadonlySet<unknown>,
): JsonObject {
  const compatible = tracks.filter((track) => track.type === type);
  const before = new Set(state.tracks[key]!.map(({ id }) => id).filter((id) => known.has(id)));
  const owners = compatible.filter((track) =>
    type === 'text'
      ? texts.some(({ id, trackId }) => before.has(id) && trackId === track.id)
      : listOf(track.clips).some((clip) => before.has(objectOf(clip).id)),
  );
  const ids = trackIdsOf(state);
  const matches = ids
    ? tracks.filter(({ id }) => ids[String(id)] === key)
    : tracks.filter(({ id }) => String(id).toLowerCase() === key);
  const isGone = ids !== undefined && matches.length === 0 && Object.values(ids).includes(key);
  const [owner] = owners;
  const [match] = matches;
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
  if (
    !track &&
    !ids &&
    compatible.length === 1 &&
    !COMPACT_KEY.test(String(compatible[0]!.id).toLowerCase())
  ) {
    track = compatible[0];
  }
  if (!track && compatible.length > 0) throw identityConflict();
  const isLocked = objectOf(objectOf(state.trackStates)[key]).locked === true || track?.locked === true;
  if (isLocked) throw new Error('plugin_clip_target_track_locked');
  return track ?? addTrack(state, tracks, key, type);
}

const identityConflict = () => new Error('plugin_clip_track_identity_conflict');

function trackIdsOf({ brevloTrackIds: ids }: ClipState): Record<string, string> | undefined {
  if (ids === undefined) return undefined;
  const values = isObject(ids) ? Object.values(ids) : [undefined];
  const areKeys = values.every((key) => isText(key) && COMPACT_KEY.test(key));
  if (!areKeys || new Set(values).size !== values.length) throw identityConflict();
  return ids as Record<string, string>;
}

function addTrack(state: ClipState, tracks: JsonObject[], key: string, type: TrackType): JsonObject {
  const track: JsonObject = {
    id: `canvas-import-${key}-${randomUUID()}`,
    type,
    name: TRACK_NAMES[type],
    mode: 'standard',
    role: type === 'text' ? 'captions' : 'general',
    clips: [],
    transitions: [],
    locked: false,
    hidden: false,
    muted: false,
    solo: false,
  };
  // Captions stand in front of the picture.
  if (type === 'text') tracks.unshift(track);
  else tracks.push(track);
  if (state.brevloTrackIds !== undefined) {
    state.brevloTrackIds = { ...objectOf(state.brevloTrackIds), [String(track.id)]: key };
  }
  return track;
}

function typeOfKey(key: string): TrackType {
  if (key.startsWith('a')) return 'audio';
  return key.startsWith('t') ? 'text' : 'video';
}

function editorMediaItem(media: JsonObject, fps: unknown): JsonObject {
  const { id, name, type, path, assetId, duration, subtitleImport } = media;
  return {
    id,
    name,
    type,
    fileHandle: null,
    blob: null,
    thumbnailUrl: null,
    waveformData: null,
    isPlaceholder: true,
    originalUrl: path,
    metadata: {
      duration,
      width: 0,
      height: 0,
      frameRate: fps || 24,
      codec: '',
      sampleRate: 48_000,
      channels: 2,
      fileSize: 0,
      canvasAssetId: assetId,
      canvasPath: path,
      ...(subtitleImport !== undefined && { canvasSubtitleImport: subtitleImport }),
    },
  };
}

function editorClip(clip: JsonObject, trackId: unknown): JsonObject {
  const { id, mediaId, startTime, duration, cropStart, cropEnd } = clip;
  return {
    id,
    mediaId,
    trackId,
    startTime,
    duration,
    inPoint: cropStart,
    outPoint: cropEnd,
    effects: [],
    audioEffects: [],
    keyframes: [],
    transform: structuredClone(defaultClipTransform),
    volume: 1,
    speed: 1,
    reversed: false,
  };
}

function editorCaption(clip: JsonObject, trackId: unknown, project: JsonObject): JsonObject {
  const { height } = objectOf(project.settings);
  const { id, startTime, duration } = clip;
  return {
    id,
    trackId,
    startTime,
    duration,
    text: captionText(clip),
    ...exportCaptionPresentation(clip, isFiniteNumber(height) && height > 0 ? height : FRAME_HEIGHT),
    keyframes: [],
  };
}
