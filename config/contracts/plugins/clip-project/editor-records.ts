// What the clip editor's own project holds of a medium, a clip, a caption and a track, made from ours. Whatever the editor adds to
// them is its own.
import { isFiniteNumber, type JsonObject, objectOf } from '../../json-values.ts';
import {
  captionText,
  exportCaptionPresentation,
  finiteTimelineNumber as finite,
} from '../../media/clip-caption-presentation.ts';

export type EditorTrackType = 'audio' | 'text' | 'video';

export interface FrameSize {
  readonly width: number;
  readonly height: number;
}

/**
 * Used where a project gives no size. `exportDimensions` also takes exactly this size as one that
 * nobody chose. Frozen, because it is shared.
 */
export const FRAME: FrameSize = Object.freeze({ width: 1920, height: 1080 });
const FRAME_RATE = 24;
const TRACK_NAMES = { audio: 'Audio', text: 'Captions', video: 'Video' };

/** Of one of our keys, such as "a1". */
export function typeOfKey(key: string): EditorTrackType {
  // Only the first letter counts, and anything but "a" or "t" is video.
  if (key.startsWith('a')) return 'audio';
  return key.startsWith('t') ? 'text' : 'video';
}

/** On which the editor's project is laid out. */
export function frameOf(project: JsonObject): FrameSize {
  const { width, height } = objectOf(project.settings);
  // Each side falls back by itself: a width of 1280 with a height of 0 gives 1280 by 1080.
  const side = (value: unknown, otherwise: number) =>
    isFiniteNumber(value) && value > 0 ? value : otherwise;
  return { width: side(width, FRAME.width), height: side(height, FRAME.height) };
}

/** At which it is cut. */
export const frameRateOf = ({ settings }: JsonObject): number =>
  finite(objectOf(settings).frameRate) || FRAME_RATE;

/**
 * `more` comes last and may replace any of the defaults, as the name does for an added track.
 */
export function editorTrack(id: string, type: EditorTrackType, more: JsonObject = {}): JsonObject {
  return {
    id,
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
    ...more,
  };
}

/** Its file comes to the editor later. */
export function editorMediaItem(media: JsonObject, fps: unknown): JsonObject {
  // The `canvas` members of the metadata carry our asset and path through the editor; `mediaOf`
  // reads them back from there. A missing or zero `fps` becomes 24.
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
      frameRate: fps || FRAME_RATE,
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

/**
 * The reverse of `mediaClip`. `withEditorProject` calls it for the old and the new clip and
 * compares the results, so it must depend on its arguments alone. A constant such as the empty
 * `audioEffects` never differs between the two, and thus never overwrites what the editor holds.
 */
export function editorClip(clip: JsonObject, trackId: unknown, frame: FrameSize): JsonObject {
  const { id, mediaId, startTime, duration, cropStart, cropEnd, volume, speed, reverse } = clip;
  return {
    id,
    mediaId,
    trackId,
    startTime,
    duration,
    inPoint: cropStart,
    outPoint: cropEnd,
    effects: clip.effects ?? [],
    audioEffects: [],
    keyframes: clip.keyframes ?? [],
    transform: editorTransformOfClip(clip, frame),
    volume: volume ?? 1,
    speed: speed ?? 1,
    reversed: reverse === true,
  };
}

/**
 * Compared in the same way as the result of `editorClip`. Of the frame only the height is used.
 */
export function editorCaption(clip: JsonObject, trackId: unknown, { height }: FrameSize): JsonObject {
  const { id, startTime, duration } = clip;
  return {
    id,
    trackId,
    startTime,
    duration,
    text: captionText(clip),
    ...exportCaptionPresentation(clip, height),
    keyframes: [],
  };
}

/** Where a layer stands: from the centre of the frame, in its pixels. A clip without a layer fills the frame. */
export function editorTransformOfClip({ layerTransform, graphic }: JsonObject, frame: FrameSize): JsonObject {
  const layer = objectOf(layerTransform);
  // At least one pixel, so that the scale never becomes zero.
  const width = Math.max(1, Math.abs(finite(layer.width, frame.width)));
  const height = Math.max(1, Math.abs(finite(layer.height, frame.height)));
  // The layer gives its upper left corner, the editor wants the centre. In 1920 by 1080, a layer
  // 960 wide at x = 580 has its centre at 1060, which is position 100 and scale 0.5.
  const centre = { x: finite(layer.x) + width / 2, y: finite(layer.y) + height / 2 };
  const scale = { x: width / frame.width, y: height / frame.height };
  // A graphic's position is a share of the frame, any other is pixels from its centre. Flips
  // travel as a negative scale, and the crop is cloned so that project and timeline don't share
  // one object.
  return {
    position: graphic
      ? { x: centre.x / frame.width, y: centre.y / frame.height }
      : { x: centre.x - frame.width / 2, y: centre.y - frame.height / 2 },
    scale: { x: layer.flipX ? -scale.x : scale.x, y: layer.flipY ? -scale.y : scale.y },
    rotation: finite(layer.rotationDeg),
    anchor: { x: 0.5, y: 0.5 },
    opacity: finite(layer.opacity, 1),
    fitMode: layer.fitMode ?? 'contain',
    ...(layer.crop !== undefined && { crop: structuredClone(layer.crop) }),
  };
}
