// Plans the one run of ffmpeg that makes a film or a sound of a timeline. Nothing is written here.
import { extname, relative } from 'node:path';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { WRITTEN_COLORS } from '../recipes/film-colors.ts';
import { filterPath, plain } from '../recipes/filter-text.ts';
import type { CaptionFonts } from './caption-fonts.ts';
import { createAss } from './caption-script.ts';
import { type FilmColors, frameAt } from './clip-picture.ts';
import { type AudioStreams, buildAudioFilters, hasAudioStream, type SoundBinding } from './clip-sound.ts';
import type { RenderPlan } from './export-plan.ts';
import {
  assetIdOf,
  captionItemsOf,
  clipProjectCanvasSize,
  createExportTrackPolicy,
  evenSide,
  mediaItemsOf,
  type NormalizedClipTimeline,
  pathOfAsset,
  VIDEO_TRACK,
} from './export-timeline.ts';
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
const MOVING_PICTURES: ReadonlySet<string> = new Set(['.gif', '.avif', '.png']);
const USUAL = { width: 640, height: 360, fps: 24 };

export function buildPlan(
  timeline: NormalizedClipTimeline,
  places: RenderPlaces,
  settings: PictureSettings,
  fonts: Pick<CaptionFonts, 'resolveCaptionFont' | 'nativeCaptionFontDirectory'>,
): RenderPlan {
  const { state, items, duration } = timeline;
  const width = evenSide(finite(settings.width) || USUAL.width);
  const height = evenSide(finite(settings.height) || USUAL.height);
  const fps = finite(settings.fps) || USUAL.fps;
  const tracks = createExportTrackPolicy(state);
  const media = mediaItemsOf(items);
  if (!media.some(({ track }) => VIDEO_TRACK.test(track))) throw new Error('clip_video_track_empty');

  const inputs = media
    .map((item) => ({
      item,
      isVisible: VIDEO_TRACK.test(item.track) && item.media?.type !== 'audio' && tracks.visible(item.track),
      isAudible: tracks.audible(item.track) && hasAudioStream(item, places.audioStreams),
    }))
    .filter(({ isVisible, isAudible }) => isVisible || isAudible)
    .map((input, inputIndex) => ({ ...input, inputIndex }));
  const frame = { width, height, fps, colors: places.colors };
  const frames = Math.max(1, frameAt(duration, fps));
  const base = `color=c=black:s=${width}x${height}:r=${plain(fps)},trim=end_frame=${frames},format=rgb24[base]`;
  const shown = inputs.filter(({ isVisible }) => isVisible);
  const layers = layeredTracks(shown, state, frame, tracks);
  const captions = captionItemsOf(items).filter(({ track }) => tracks.visible(track));
  const canvas = clipProjectCanvasSize(state, width, height);
  const script = captions.length > 0 && createAss(captions, canvas.width, canvas.height, fonts);
  const drawn = script
    ? `subtitles=filename='${filterPath(places.temporaryAss)}'` +
      `:fontsdir='${filterPath(fonts.nativeCaptionFontDirectory())}',`
    : '';
  const film = `[${layers.picture}]${drawn}${WRITTEN_COLORS}[film]`;
  const heard = inputs.filter(({ isAudible }) => isAudible);
  const sound = heard.length > 0 ? buildAudioFilters(heard, duration, places.audioStreams) : [];
  const graph = [base, ...layers.filters, film, ...sound];
  const run = runOf(inputs, graph, places);
  const picture = ['-map', '[film]'];
  const withSound = heard.length > 0 ? ['-map', '[aout]', '-c:a', 'aac', '-b:a', '192k'] : [];
  const form = ['-r', plain(fps), '-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-movflags', '+faststart'];
  return {
    args: [...run.args, ...picture, ...withSound, '-t', plain(duration), ...form, places.outputPath],
    files: [...run.files, ...(script ? [{ path: places.temporaryAss, content: script }] : [])],
    sourceCount: inputs.length,
    captions: captions.length,
    duration,
    width,
    height,
    approximatedTransitions: [],
    renderedTransitions: layers.transitions,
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

/** A picture stands as long as its clip. One that may move has no loop of its own. */
const loopOf = (path: string): string[] =>
  MOVING_PICTURES.has(extname(path).toLowerCase()) ? ['-stream_loop', '-1'] : ['-loop', '1'];

/** What a run reads and does. */
function runOf(
  inputs: readonly SoundBinding[],
  filters: readonly string[],
  { assetPaths, assetFolder, temporaryGraph }: RenderPlaces,
): Pick<RenderPlan, 'args' | 'files'> {
  const isLong = inputs.length > MOST_USUAL_INPUTS;
  const named = inputs.flatMap(({ item }) => {
    const path = pathOfAsset(assetPaths, assetIdOf(item));
    const still = item.media?.type === 'image' ? loopOf(path) : [];
    return [...(isLong ? BOUNDED_DECODER : []), ...still, '-i', isLong ? relative(assetFolder, path) : path];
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
