// Our timeline from the clip editor's project, for exports, stories and agents. What we know of a clip and the editor doesn't
// stays with it.
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../json-values.ts';
import {
  defaultClipTransform,
  exportCaptionPresentation,
  finiteTimelineNumber as finite,
} from '../../media/clip-caption-presentation.ts';
import { type ClipTracks, captionIdOf, type DezuDezuruTimeline, endOfClips } from './clip-timeline.ts';
import { type FrameSize, frameOf, typeOfKey } from './editor-records.ts';
import { editorTracksOf, trackKeysOf } from './track-identity.ts';

/**
 * Marks the states written by this conversion and by `withEditorProject`; both store it beside the
 * project.
 */
export const BREVLO_SCHEMA = 'brevlo-project.v1';
const COLOURS = { audio: '#facc15', text: '#f97316', video: '#3b82f6', graphic: '#22c55e' };
/**
 * The side of a shape or sticker at scale 1, in pixels of the frame.
 */
const GRAPHIC_SIDE = 200;
/**
 * From top to bottom, and that order matters: a tie in `nearestCaptionPosition` goes to the one
 * that comes earlier here.
 */
const POSITIONS = ['top', 'center', 'bottom'] as const;
type CaptionPosition = (typeof POSITIONS)[number];

/**
 * Builds the tracks anew from the project, so a clip that the project no longer has is gone.
 * `current` only lends what the editor can't tell: indexes, titles, colours, known media and
 * members that aren't named here.
 */
export function clipStateFromBrevloProject(project: JsonObject, current: JsonObject): DezuDezuruTimeline {
  const keys = trackKeysOf(project, current);
  const before = clipsById(current);
  // Ids of the captions that the editor still has. `add` needs them to notice one that was
  // removed.
  const texts = new Set(listOf(project.textClips).map((text) => objectOf(text).id));
  const hadProject = isObject(current.brevloProject);
  // Each known key starts with an empty list, so a track whose last clip was taken away stays as
  // an empty track.
  const tracks: ClipTracks = Object.fromEntries(
    [...new Set([...Object.keys(objectOf(current.tracks)), ...Object.values(keys)])].map((key) => [key, []]),
  );
  const frame = frameOf(project);
  const media = mediaOf(project, current);
  const names = new Map(media.map(({ id, name }) => [id, name]));
  // Lays the new clip over the earlier one of the same id, so members that only we know survive. A
  // member that the new clip names as undefined still covers the old value: a clip that fills the
  // frame again loses its old layer. The index is kept once given; a new clip on a track with two
  // clips so far gets 3.
  const add = (key: string, clip: JsonObject) => {
    tracks[key] ??= [];
    const clipIndex = before.get(clip.id)?.clipIndex ?? tracks[key].length + 1;
    const whole = { ...before.get(clip.id), ...clip, clipIndex, track: key.toUpperCase() };
    const caption = captionIdOf(clip.id);
    // The caption over clip "x" has the id "caption:x". If it was there before and the editor has
    // it no more, its text must leave the clip as well, or the story's line would live on in
    // `subtitle`.
    const isSilenced = before.has(caption) && !texts.has(caption);
    tracks[key].push(withoutAbsent(isSilenced ? { ...whole, subtitle: undefined } : whole));
  };
  for (const track of editorTracksOf(project)) {
    const key = keys[String(track.id)]!;
    // Captions come from `textClips` below, not from the clips of a text track.
    if (typeOfKey(key) === 'text') continue;
    for (const clip of listOf(track.clips).filter(isObject)) {
      add(key, mediaClip(clip, key, { frame, names, media, hadProject, before: before.get(clip.id) }));
    }
  }
  for (const text of listOf(project.textClips).filter(isObject)) {
    add(keys[String(text.trackId)] ?? 't1', caption(text, frame, before.get(text.id)));
  }
  // Graphics come after the media clips and count on from them: with two clips on "v1", the first
  // shape there gets index 3. They don't pass through `add`, so nothing of an earlier clip is
  // merged in.
  for (const kind of ['shape', 'sticker'] as const) {
    for (const item of listOf(project[`${kind}Clips`]).filter(isObject)) {
      const key = keys[String(item.trackId)] ?? 'v1';
      tracks[key] ??= [];
      tracks[key].push(graphicClipFromEditor(item, { kind }, key, tracks[key].length, frame));
    }
  }
  // Only a real `true` sets a flag; a missing or odd value counts as false.
  const flags = editorTracksOf(project).map(({ id, name, locked, hidden, muted, solo }) => ({
    key: keys[String(id)]!,
    name,
    state: { locked: locked === true, hidden: hidden === true, muted: muted === true, solo: solo === true },
  }));
  const { frameRate } = objectOf(project.settings);
  // `current` comes first, so what isn't named below it survives. States and names are laid over
  // the old ones by key, which leaves those of other tracks alone; an empty name doesn't replace a
  // known one. A frame rate of zero or less, or markers that are no list, leave the old values
  // standing.
  return {
    ...current,
    tracks,
    mediaLibrary: media,
    trackStates: {
      ...objectOf(current.trackStates),
      ...Object.fromEntries(flags.map(({ key, state }) => [key, state])),
    },
    trackNames: {
      ...objectOf(current.trackNames),
      ...Object.fromEntries(flags.flatMap(({ key, name }) => (textOf(name) ? [[key, name]] : []))),
    },
    transitions: editorTracksOf(project).flatMap(({ transitions }) => listOf(transitions).filter(isObject)),
    totalDuration: endOfClips(Object.values(tracks).flat()),
    ...(isFiniteNumber(frameRate) && frameRate > 0 && { fps: frameRate }),
    ...(Array.isArray(project.markers) && { markers: project.markers }),
    brevloProject: project,
    brevloSchema: BREVLO_SCHEMA,
    brevloUpdatedAt: Date.now(),
    brevloTrackIds: keys,
  };
}

/**
 * Clips of all tracks by id; of two with the same id, the later one wins.
 */
export const clipsById = ({ tracks }: JsonObject): ReadonlyMap<unknown, JsonObject> =>
  new Map(
    Object.values(objectOf(tracks))
      .flatMap(listOf)
      .filter(isObject)
      .map((clip) => [clip.id, clip]),
  );

interface MediaClipSources {
  frame: FrameSize;
  names: ReadonlyMap<unknown, unknown>;
  media: readonly JsonObject[];
  before: JsonObject | undefined;
  hadProject: boolean;
}

/**
 * Turns a media clip of the editor into ours; `add` then lays it over the earlier clip. Without an
 * out point, the end of the crop follows from the rest: in point 2, duration 3 and speed 2 give 2
 * + 3 * 2 = 8. The title that was known before wins over the name of the medium, and that over the
 * id.
 */
function mediaClip(clip: JsonObject, key: string, sources: MediaClipSources): JsonObject {
  const { frame, names, media, before, hadProject } = sources;
  const { id, mediaId, startTime, duration, inPoint, outPoint, speed, reversed, volume, transform } = clip;
  const type = typeOfKey(key);
  const path = media.find((item) => item.id === mediaId)?.path;
  const layer = layerFrom(objectOf(transform), frame);
  return {
    id,
    title: before?.title ?? names.get(mediaId) ?? String(id),
    startTime: finite(startTime),
    duration: finite(duration),
    speed: finite(speed, 1),
    cropStart: finite(inPoint),
    cropEnd: finite(outPoint, finite(inPoint) + finite(duration) * finite(speed, 1)),
    // The first project has taken it along.
    transition: (hadProject && before?.transition) || 'cut',
    color: before?.color ?? COLOURS[type],
    [type === 'audio' ? 'audioUrl' : 'videoUrl']: path,
    mediaId,
    volume: finite(volume, 1),
    reverse: reversed === true,
    effects: listOf(clip.effects),
    keyframes: listOf(clip.keyframes),
    layerTransform: layer,
  };
}

/** Nothing for a clip that fills the frame. */
function layerFrom(transform: JsonObject, { width, height }: FrameSize): JsonObject | undefined {
  // The default position means the centre, whatever its numbers are, and is read as no offset. Any
  // other position is an offset in pixels from the centre of the frame.
  const position = objectOf(transform.position);
  const scale = objectOf(transform.scale);
  const isCentred =
    position.x === defaultClipTransform.position.x && position.y === defaultClipTransform.position.y;
  const [x, y] = isCentred ? [0, 0] : [finite(position.x), finite(position.y)];
  const [across, down] = [finite(scale.x, 1), finite(scale.y, 1)];
  const { crop, fitMode = 'contain' } = transform;
  const rotationDeg = finite(transform.rotation);
  const opacity = finite(transform.opacity, 1);
  const isPlain =
    x === 0 &&
    y === 0 &&
    across === 1 &&
    down === 1 &&
    rotationDeg === 0 &&
    opacity === 1 &&
    fitMode === 'contain';
  if (isPlain && crop === undefined) return undefined;
  // From centre and scale to a corner and a size, the reverse of `editorTransformOfClip`. In a
  // frame of 1920 by 1080, scale 0.5 and position (100, 0) give 960 by 540 at x = 960 + 100 - 480
  // = 580 and y = 540 - 270 = 270. A negative scale becomes a flip, so the size stays positive.
  const size = { width: Math.abs(across) * width, height: Math.abs(down) * height };
  return {
    x: width / 2 + x - size.width / 2,
    y: height / 2 + y - size.height / 2,
    ...size,
    opacity,
    rotationDeg,
    fitMode,
    ...(across < 0 && { flipX: true }),
    ...(down < 0 && { flipY: true }),
    ...(crop !== undefined && { crop }),
  };
}

/**
 * A caption runs at speed 1, so its crop is simply 0 to its duration. The earlier style stays
 * beneath, and the editor's font, size and colour cover it only where they are given; a weight
 * from 600 up becomes the bold preset. The position is worked out each time.
 */
function caption(item: JsonObject, frame: FrameSize, before: JsonObject | undefined): JsonObject {
  const { fontSize, fontFamily, color, fontWeight } = objectOf(item.style);
  const text = textOf(item.text);
  const duration = finite(item.duration);
  return {
    id: item.id,
    title: text,
    subtitle: text,
    startTime: finite(item.startTime),
    duration,
    speed: 1,
    cropStart: 0,
    cropEnd: duration,
    transition: 'cut',
    color: before?.color ?? COLOURS.text,
    subtitleStyle: {
      ...objectOf(before?.subtitleStyle),
      ...(fontSize !== undefined && { fontSizePx: finite(fontSize) }),
      ...(textOf(fontFamily) && { fontFamily }),
      ...(textOf(color) && { color }),
      ...(Number(fontWeight) >= 600 && { preset: 'bold' }),
      position: captionPositionOfTextClip(item, frame.height, before),
    },
  };
}

/** Which of the three places of a caption is where the editor shows it; what was known before, where it doesn't say. */
export function captionPositionOfTextClip(
  item: JsonObject,
  frameHeight: number,
  compact?: JsonObject,
): CaptionPosition {
  // A position from the editor decides. Without one, the earlier place holds if it is one of the
  // three, else the caption goes to the bottom.
  if (isFiniteNumber(heightOf(item))) return nearestCaptionPosition(item, frameHeight);
  const known = objectOf(compact?.subtitleStyle).position;
  return POSITIONS.find((position) => position === known) ?? 'bottom';
}

const heightOf = ({ transform }: JsonObject): unknown => objectOf(objectOf(transform).position).y;

/** Of two that are as near, the upper one. */
export function nearestCaptionPosition(item: JsonObject, frameHeight: number): CaptionPosition {
  const y = finite(heightOf(item), 1);
  const fontSizePx = finite(objectOf(item.style).fontSize, 48);
  // Measures against where `exportCaptionPresentation` would put the same text at the same size.
  // `editorCaption` places captions by that function too, so both directions share one measure.
  const distance = (position: CaptionPosition) => {
    const clip = { subtitle: item.text, subtitleStyle: { fontSizePx, position } };
    return Math.abs(exportCaptionPresentation(clip, frameHeight).transform.position.y - y);
  };
  // The strict comparison keeps the earlier place when two are equally near.
  return POSITIONS.reduce((nearest, position) =>
    distance(position) < distance(nearest) ? position : nearest,
  );
}

/** A shape or a sticker as a clip of ours: exports pass it over, and the editor gets it back. */
export function graphicClipFromEditor(
  item: JsonObject,
  graphic: JsonObject,
  key: string,
  index: number,
  frame: FrameSize,
): JsonObject {
  // Here a position is a share of the frame, not pixels as for a media clip, and 0.5 is the
  // middle. Scale 1.5 without a position, in 1920 by 1080, gives a side of 300 at x = 960 - 150 =
  // 810 and y = 540 - 150 = 390. `index` counts from 0, `clipIndex` from 1.
  const transform = objectOf(item.transform);
  const [scale, position] = [objectOf(transform.scale), objectOf(transform.position)];
  const width = GRAPHIC_SIDE * finite(scale.x, 1);
  const height = GRAPHIC_SIDE * finite(scale.y, 1);
  const duration = finite(item.duration);
  return {
    id: item.id,
    clipIndex: index + 1,
    title: textOf(item.name) || textOf(graphic.kind),
    startTime: finite(item.startTime),
    duration,
    track: key,
    speed: 1,
    cropStart: 0,
    cropEnd: duration,
    transition: 'cut',
    effects: listOf(item.effects),
    layerTransform: {
      x: finite(position.x, 0.5) * frame.width - width / 2,
      y: finite(position.y, 0.5) * frame.height - height / 2,
      width,
      height,
      opacity: finite(transform.opacity, 1),
      rotationDeg: finite(transform.rotation),
      blendMode: textOf(item.blendMode) || 'normal',
    },
    graphic,
    color: COLOURS.graphic,
  };
}

const editorMediaOf = ({ mediaLibrary }: JsonObject): JsonObject[] =>
  listOf(objectOf(mediaLibrary).items).filter(isObject);

const mediaIdOf = (clip: unknown): unknown => objectOf(clip).mediaId;

/**
 * Joins our list of media with the editor's: first the kept entries that the editor doesn't list,
 * then the editor's items in their order. No id that the editor lists is taken from the first
 * group, so none comes twice on that account.
 */
function mediaOf(project: JsonObject, current: JsonObject): JsonObject[] {
  const known = new Map(
    listOf(current.mediaLibrary)
      .filter(isObject)
      .map((media) => [media.id, media]),
  );
  const items = editorMediaOf(project);
  const listed = new Set(items.map(({ id }) => id));
  // What the project listed last time tells a medium that was removed in the editor from one that
  // never got there.
  const wasListed = new Set(editorMediaOf(objectOf(current.brevloProject)).map(({ id }) => id));
  const used = new Set(editorTracksOf(project).flatMap(({ clips }) => listOf(clips).map(mediaIdOf)));
  // A medium that was listed last time and isn't now is dropped, unless a clip on a track still
  // uses it.
  return [
    // Its user took away what the editor knew; what it never knew stays on the card, and so does what a clip shows.
    ...[...known.values()].filter(({ id }) => !listed.has(id) && (!wasListed.has(id) || used.has(id))),
    ...items.map(({ id, name, type, originalUrl, metadata }) => {
      // `editorMediaItem` put the asset and path into the metadata, and here they come back. A
      // path that we know already wins over both of the editor's.
      const { canvasAssetId, canvasPath, duration } = objectOf(metadata);
      const before = known.get(id);
      return withoutAbsent({
        ...before,
        id,
        name: name ?? before?.name,
        type: type ?? before?.type,
        ...(textOf(canvasAssetId) && { assetId: canvasAssetId }),
        path: before?.path ?? (textOf(canvasPath) || originalUrl),
        duration: finite(duration, finite(before?.duration)),
        available: Boolean(canvasAssetId ?? before?.assetId),
      });
    }),
  ];
}
