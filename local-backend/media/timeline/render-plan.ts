// Plans the one run of ffmpeg that makes a film or a sound of a timeline. Nothing is written here.
import { extname, relative } from 'node:path';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { WRITTEN_COLORS } from '../../assets/film-colors.ts';
import { filterPath, plain } from '../recipes/filter-text.ts';
import type { CaptionFonts } from './caption-fonts.ts';
import { createAss } from './caption-script.ts';
import { clipLength, clipStart, type FilmColors, frameAt } from './clip-picture.ts';
import { type AudioStreams, buildAudioFilters, hasAudioStream, type SoundBinding } from './clip-sound.ts';
import type { RenderPlan } from './export-plan.ts';
import {
  assetIdOf,
  type ClipTimelineItem,
  captionItemsOf,
  clipProjectCanvasSize,
  createExportTrackPolicy,
  evenSide,
  mediaItemsOf,
  type NormalizedClipTimeline,
  pathOfAsset,
  VIDEO_TRACK,
} from './export-timeline.ts';
import { byStart } from './interchange.ts';
import { isMovingPng } from './moving-png.ts';
import { smallPhotos } from './small-photos.ts';
import { layeredTracks } from './video-layers.ts';

/** Where a run finds and leaves its files. */
export interface RenderPlaces {
  readonly assetPaths: ReadonlyMap<string, string>;
  /** All asset files lie below it. */
  readonly assetFolder: string;
  readonly audioStreams: AudioStreams;
  readonly colors: FilmColors;
  /** Names for files that only this run needs. */
  readonly temporaryAss: string;
  readonly temporaryGraph: string;
  /** A new one each time, for a PNG. Where there is none, photos are read as they are. */
  readonly temporaryPicture?: () => string;
  readonly outputPath: string;
}

export interface PictureSettings {
  readonly width?: unknown;
  readonly height?: unknown;
  readonly fps?: unknown;
}

/** With more inputs, each decoder gets one thread, and what is named gets short: memory and command lines have an end. */
export const MOST_USUAL_INPUTS = 16;
export const BOUNDED_DECODER = ['-threads', '1'];
/** Hundreds of filters would wait for each other's threads most of the time. */
export const BOUNDED_FILTERS = ['-filter_complex_threads', '1'];
const MOVING_PICTURES: ReadonlySet<string> = new Set(['.gif', '.avif']);
const USUAL = { width: 640, height: 360, fps: 24 };
/** A time that was added up may lie just before its frame. */
const SAME_FRAME = 1e-6;

type Fonts = Pick<CaptionFonts, 'resolveCaptionFont' | 'nativeCaptionFontDirectory'>;

export function buildPlan(
  timeline: NormalizedClipTimeline,
  given: RenderPlaces,
  settings: PictureSettings,
  fonts: Fonts,
): RenderPlan {
  const { state, duration } = timeline;
  const fps = finite(settings.fps) || USUAL.fps;
  const { audible } = createExportTrackPolicy(state);
  const isVisible = visibleIn(timeline);
  const media = mediaItemsOf(timeline.items);
  if (!media.some(({ track }) => VIDEO_TRACK.test(track))) throw new Error('clip_video_track_empty');
  const inputs = media
    .map((item) => ({
      item,
      isVisible: isVisible(item),
      isAudible: audible(item.track) && hasAudioStream(item, given.audioStreams),
    }))
    .filter((input) => input.isVisible || input.isAudible)
    .map((input, inputIndex) => ({ ...input, inputIndex }));
  const shown = inputs.filter((input) => input.isVisible);
  const photos = shown.map(({ item }) => item).filter((item) => stands(item, given));
  const small =
    photos.length > MOST_USUAL_INPUTS &&
    given.temporaryPicture &&
    smallPhotos(photos, { state, ...sizeOf(settings) }, given.assetPaths, given.temporaryPicture);
  const places = small ? { ...given, assetPaths: small.assetPaths } : given;
  const frames = `trim=end_frame=${Math.max(1, frameAt(duration, fps))}`;
  const drawn = drawnTimeline(shown, timeline, places, { ...settings, fps, frames }, fonts);
  const heard = inputs.filter(({ isAudible }) => isAudible);
  const sound = heard.length > 0 ? buildAudioFilters(heard, duration, places.audioStreams) : [];
  const run = runOf(inputs, [...drawn.filters, `${drawn.picture}${WRITTEN_COLORS}[film]`, ...sound], places);
  const withSound = heard.length > 0 ? ['-map', '[aout]', '-c:a', 'aac', '-b:a', '192k'] : [];
  const form = ['-r', plain(fps), '-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-movflags', '+faststart'];
  const { files, captions, width, height, transitions: renderedTransitions } = drawn;
  // The phone of whoever took the first clip has noted where.
  const made = ['-map', '[film]', ...withSound, '-map_metadata', '-1', '-t', plain(duration), ...form];
  return {
    ...(small && { before: small.runs }),
    args: [...run.args, ...made, places.outputPath],
    files: [...run.files, ...files],
    sourceCount: inputs.length,
    captions,
    duration,
    width,
    height,
    approximatedTransitions: [],
    renderedTransitions,
  };
}

/** One picture of the film that `buildPlan` makes: only what can be seen at that time is read. */
export function buildFramePlan(
  timeline: NormalizedClipTimeline,
  places: RenderPlaces,
  { atSec, ...settings }: PictureSettings & { readonly atSec: number },
  fonts: Fonts,
): RenderPlan {
  const fps = finite(timeline.state.fps) || USUAL.fps;
  const at = Math.min(Math.floor(atSec * fps + SAME_FRAME), Math.max(0, frameAt(timeline.duration, fps) - 1));
  const inputs = seenAt(timeline, at / fps).map((item, inputIndex) => ({ item, inputIndex }));
  const frames = `trim=end_frame=1,setpts=${at}/${plain(fps)}/TB`;
  const drawn = drawnTimeline(inputs, timeline, places, { ...settings, fps, frames }, fonts);
  const run = runOf(inputs, [...drawn.filters, `${drawn.picture}format=rgb24[film]`], places);
  const { files, captions, width, height, transitions: renderedTransitions } = drawn;
  return {
    args: [...run.args, '-map', '[film]', '-frames:v', '1', '-q:v', '3', '-update', '1', places.outputPath],
    files: [...run.files, ...files],
    sourceCount: inputs.length,
    captions,
    duration: 0,
    width,
    height,
    approximatedTransitions: [],
    renderedTransitions,
  };
}

/** The clips over that time, and of each track the one that may come in meanwhile. */
export function seenAt(timeline: NormalizedClipTimeline, time: number): ClipTimelineItem[] {
  const pictures = mediaItemsOf(timeline.items).filter(visibleIn(timeline));
  const tracks = Map.groupBy(pictures, ({ track }) => track);
  return [...tracks.values()].flatMap((items) => {
    const left = items.toSorted(byStart).filter((item) => clipStart(item) + clipLength(item) > time);
    return left.length > 0 && clipStart(left[0]!) <= time ? left.slice(0, 2) : [];
  });
}

function visibleIn({ state }: NormalizedClipTimeline): (item: ClipTimelineItem) => boolean {
  const { visible } = createExportTrackPolicy(state);
  return ({ track, media }) => VIDEO_TRACK.test(track) && media?.type !== 'audio' && visible(track);
}

const sizeOf = ({ width, height }: PictureSettings) => ({
  width: evenSide(finite(width) || USUAL.width),
  height: evenSide(finite(height) || USUAL.height),
});

const stands = (item: ClipTimelineItem, { assetPaths }: RenderPlaces): boolean =>
  item.media?.type === 'image' && !replayOf(pathOfAsset(assetPaths, assetIdOf(item)));

interface DrawnFrames extends PictureSettings {
  readonly fps: number;
  /** The filter that leaves of an endless black film the frames to draw on. */
  readonly frames: string;
}

function drawnTimeline(
  shown: readonly SoundBinding[],
  { state, items }: NormalizedClipTimeline,
  places: RenderPlaces,
  { fps, frames, ...settings }: DrawnFrames,
  fonts: Fonts,
) {
  const { width, height } = sizeOf(settings);
  const tracks = createExportTrackPolicy(state);
  const base = `color=c=black:s=${width}x${height}:r=${plain(fps)},${frames},format=rgb24[base]`;
  const frame = {
    ...{ width, height, fps, colors: places.colors },
    stands: (item: ClipTimelineItem) => stands(item, places),
  };
  const layers = layeredTracks(shown, state, frame, tracks);
  const captions = captionItemsOf(items).filter(({ track }) => tracks.visible(track));
  const canvas = clipProjectCanvasSize(state, width, height);
  const script = captions.length > 0 && createAss(captions, canvas.width, canvas.height, fonts);
  const written = script
    ? `subtitles=filename='${filterPath(places.temporaryAss)}'` +
      `:fontsdir='${filterPath(fonts.nativeCaptionFontDirectory())}',`
    : '';
  return {
    filters: [base, ...layers.filters],
    /** Begins the last chain of filters. */
    picture: `[${layers.picture}]${written}`,
    files: script ? [{ path: places.temporaryAss, content: script }] : [],
    captions: captions.length,
    transitions: layers.transitions,
    width,
    height,
  };
}

export function buildAudioPlan(timeline: NormalizedClipTimeline, places: RenderPlaces): RenderPlan {
  const { state, items, duration } = timeline;
  const tracks = createExportTrackPolicy(state);
  const inputs = mediaItemsOf(items)
    .filter((item) => tracks.audible(item.track) && hasAudioStream(item, places.audioStreams))
    .map((item, inputIndex) => ({ item, inputIndex }));
  if (inputs.length === 0) throw new Error('clip_audio_track_empty');
  const run = runOf(inputs, buildAudioFilters(inputs, duration, places.audioStreams), places);
  const sound = ['-map', '[aout]', '-t', plain(duration), '-c:a', 'pcm_s16le'];
  return {
    args: [...run.args, ...sound, places.outputPath],
    files: run.files,
    sourceCount: inputs.length,
    captions: 0,
    duration,
    approximatedTransitions: [],
    renderedTransitions: [],
  };
}

/** A picture that moves does so as long as its clip; nothing for one that stands. */
function replayOf(path: string): string[] | undefined {
  const type = extname(path).toLowerCase();
  // Newer programs can't decode it when it is read once more, and would never come to an end: here its reader goes on by itself.
  if (type === '.png') return isMovingPng(path) ? ['-f', 'apng', '-ignore_loop', '0'] : undefined;
  return MOVING_PICTURES.has(type) ? ['-stream_loop', '-1'] : undefined;
}

/** What a run reads and does. */
function runOf(
  inputs: readonly SoundBinding[],
  filters: readonly string[],
  { assetPaths, assetFolder, temporaryGraph }: RenderPlaces,
): Pick<RenderPlan, 'args' | 'files'> {
  const isLong = inputs.length > MOST_USUAL_INPUTS;
  const named = inputs.flatMap(({ item }) => {
    const path = pathOfAsset(assetPaths, assetIdOf(item));
    const replay = (item.media?.type === 'image' && replayOf(path)) || [];
    return [...(isLong ? BOUNDED_DECODER : []), ...replay, '-i', isLong ? relative(assetFolder, path) : path];
  });
  const graph = filters.join(';');
  const filtering = isLong
    ? [...BOUNDED_FILTERS, '-filter_complex_script', temporaryGraph]
    : ['-filter_complex', graph];
  return {
    args: ['-hide_banner', '-y', ...named, ...filtering],
    files: isLong ? [{ path: temporaryGraph, content: graph }] : [],
  };
}
