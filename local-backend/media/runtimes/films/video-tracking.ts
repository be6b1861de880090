// Follows things through a video and puts effects on them: a program draws every frame, and ffmpeg takes the pixels and the
// sound of the source.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { callerText, failure, failureOf, finding, messageOf } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import type {
  TrackingMotion,
  VideoTrackingRecipe,
} from '../../../../config/contracts/media/video-tracking-recipe.ts';
import {
  firstUsableBinary,
  mediaToolsSection,
  resolveMediaBinaryCandidates,
} from '../../../processes/media-binaries.ts';
import { createPythonFinder, missingPython, type PythonModule } from '../find-python.ts';
import { findFont, findWorker, type WorkerFolders } from '../worker-folders.ts';
import { encodeWithSound } from './film-sound.ts';
import { type FrameProgram, runFramePipe } from './frame-pipe.ts';
import { readTimeline, type VideoTimeline } from './video-timeline.ts';

/**
 * Candidate lists given here replace the usual search for the binaries.
 */
export interface VideoTrackingOptions extends WorkerFolders {
  /** Holds `media-tools.json`. */
  readonly configRoot?: string;
  readonly ffmpegCandidates?: readonly string[];
  readonly ffprobeCandidates?: readonly string[];
}

/**
 * The job is written out whole for the worker. With generatedRegion the frames come from
 * editedSource and not from source, and the recipe no longer decides the size.
 */
export interface VideoTrackingJob {
  readonly source: string;
  readonly output: string;
  /** Where the places of all objects are written. */
  readonly trace: string;
  readonly workDir: string;
  readonly recipe: VideoTrackingRecipe;
  /** The files of its pictures, by asset. */
  readonly images: Readonly<Record<string, string>>;
  readonly sourceSha256: string;
  readonly recipeSha256: string;
  /** A part of a film that a model has made anew: it is only brought to the size of that part. */
  readonly generatedRegion?: {
    readonly editedSource: string;
    readonly width: number;
    readonly height: number;
  };
}

/**
 * Derived from the factory, so the type follows whatever the factory returns.
 */
export type VideoTracker = ReturnType<typeof createVideoTrackingRuntime>;

/** What the worker says of an object that it can't find again. */
const LOST = /在 ([\d.]+) 秒跟丢“([^”]+)”/;
const MISSING = 'tracking_tools_missing';
const MODULES: readonly PythonModule[] = ['cv2', 'numpy', 'PIL'];
const TIMEOUT_MS = 15 * 60_000;
/**
 * One thread each for the numeric libraries, and a cap on the pixels of an image OpenCV will open:
 * 16,777,216 is 4096 × 4096.
 */
const LIMITS = { OMP_NUM_THREADS: '1', OPENBLAS_NUM_THREADS: '1', OPENCV_IO_MAX_IMAGE_PIXELS: '16777216' };
/**
 * For a part made by a model: no sound, and the lossless FFV1 codec, so this step adds no
 * compression loss.
 */
const LOSSLESS = ['-an', '-c:v', 'ffv1', '-level', '3', '-pix_fmt', 'bgr0', '-threads', '1'];

/**
 * Holds the Python finder for all jobs; worker, font and binaries are looked up again for each
 * one.
 */
export function createVideoTrackingRuntime(options: VideoTrackingOptions = {}) {
  const { resourceRoot, configRoot, env = process.env } = options;
  const findPython = createPythonFinder(options);
  const binary = (name: 'ffmpeg' | 'ffprobe', candidates?: readonly string[]) =>
    firstUsableBinary(candidates ?? resolveMediaBinaryCandidates(name, { resourcesRoot: resourceRoot, env }));

  // A missing font isn't an error here, as only recipes with text need one. It is returned as
  // found, and track decides.
  async function resolveRuntime() {
    const python = await findPython({ variable: 'FABRIO_VIDEO_TRACKING_PYTHON', modules: MODULES });
    const worker = findWorker('video-tracking/process.py', options);
    const font = findFont('FABRIO_VIDEO_TRACKING_FONT', options);
    const ffmpeg = binary('ffmpeg', options.ffmpegCandidates);
    const ffprobe = binary('ffprobe', options.ffprobeCandidates);
    if (!worker || !ffmpeg || !ffprobe) throw failure(MISSING);
    if (!python) throw missingPython(MODULES, { configRoot, text: callerText(finding(MISSING)) });
    return { python, worker, font, ffmpeg, ffprobe };
  }

  // Measures the frames, settles the output size, writes the job and lets the worker draw into
  // ffmpeg, then reads the summary from the trace. The folder workDir has to exist already, since
  // nothing here creates it.
  async function track(
    job: VideoTrackingJob,
    { signal, onProgress }: { signal?: AbortSignal; onProgress?(percent: number): void } = {},
  ): Promise<VideoTimeline & { outputSize: readonly [number, number]; summary: unknown }> {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const { python, worker, font, ffmpeg, ffprobe } = await resolveRuntime();
    const { source, output, workDir, recipe, generatedRegion } = job;
    // Found out before any frame is drawn. A part made by a model gets no text, so it passes
    // without a font.
    if (!generatedRegion && !font && recipe.targets.some(hasText)) {
      throw failure('tracking_font_missing');
    }
    const film = generatedRegion?.editedSource ?? source;
    const isRegion = generatedRegion !== undefined;
    const timeline = await readTimeline(ffprobe, film, signal, { generatedRegion: isRegion });
    // Needs the measured frame count, so it can't come before readTimeline.
    if (!isRegion) requireKeyframes(recipe, timeline);
    const size = generatedRegion
      ? ([generatedRegion.width, generatedRegion.height] as const)
      : outputSize(timeline.width, timeline.height, recipe.motion);
    // The limit for the boundary comes from the section of the subtitle removal, so a change to
    // maximumModelSide there also reaches this job. For a whole film region is undefined and adds
    // nothing to the job.
    const region = generatedRegion && {
      width: generatedRegion.width,
      height: generatedRegion.height,
      boundaryMaximumSide: mediaToolsSection('burnedSubtitles', configRoot).maximumModelSide,
    };
    const file = join(workDir, 'job.json');
    // The order matters: region comes last, so its width and height replace those measured in the
    // edited film.
    await writeFile(file, JSON.stringify({ ...job, ...timeline, font, outputSize: size, ...region }));

    // Failures are plain errors here, with the name and the words of the program. The catch below
    // reads those words and turns them into codes.
    const program = (name: string, command: string, args: readonly string[]): FrameProgram => ({
      command,
      args,
      env: { ...env, ...LIMITS },
      failed: (words, { error }) => new Error(`${name}: ${error?.message ?? words}`),
    });
    // The worker hands over frames already in the output size, so this size and not that of the
    // source describes the pipe.
    const pixels = ['-f', 'rawvideo', '-pix_fmt', 'bgr24', '-s:v', size.join('x')];
    const input = ['-hide_banner', '-loglevel', 'error', '-y', ...pixels, '-r', timeline.fpsExpression];
    const timedOut = isRegion ? 'film_region_timeout' : 'film_tracking_timeout';
    try {
      // A whole film takes its codec and sound options from the callback. For a part they are
      // passed over in favour of LOSSLESS.
      await encodeWithSound({ ...timeline, source, ffprobe }, (film) =>
        runFramePipe({
          encoder: program('FFmpeg', ffmpeg, [
            ...[...input, '-i', 'pipe:0', ...(isRegion ? LOSSLESS : film)],
            output,
          ]),
          artist: program('CPU', python, ['-I', '-B', '-X', 'utf8', worker, '--job', file]),
          signal,
          timeout: TIMEOUT_MS,
          timedOut,
          onProgress,
        }),
      );
    } catch (error) {
      // A cancelled run and a timeout keep their own error, so callers can tell them from a worker
      // that failed.
      const reason = failureOf(error);
      if (signal?.aborted || reason.code === timedOut) throw error;
      // If the worker says 在 3.2 秒跟丢“杯子”, seconds is "3.2" and label is "杯子", and the user learns
      // where to correct. Other words don't match, both stay undefined, and the general failure
      // follows.
      const [, seconds, label] = LOST.exec(messageOf(error)) ?? [];
      if (seconds && label)
        throw failure('tracked_object_lost', { seconds, label, reason }, { cause: error });
      throw failure(isRegion ? 'film_region_failed' : 'film_tracking_failed', { reason }, { cause: error });
    }
    // Only there once the worker has finished, hence after the pipe. A missing or broken trace
    // throws outside the catch and so keeps its raw error.
    const { summary } = objectOf(JSON.parse(await readFile(job.trace, 'utf8')) as JsonObject);
    return { ...timeline, outputSize: size, summary };
  }

  // The method is offered as process, though it is called track inside.
  return Object.freeze({ resolveRuntime, process: track });
}

/** H.264 has only even sides. */
export function outputSize(
  width: number,
  height: number,
  { mode, aspect }: Pick<TrackingMotion, 'mode' | 'aspect'>,
): [width: number, height: number] {
  // Unchanged framing adds at most one pixel a side, 1279 × 719 becoming 1280 × 720, and ignores
  // the aspect.
  if (mode === 'none') return [width + (width % 2), height + (height % 2)];
  const ratio = { source: width / height, '9:16': 9 / 16, '16:9': 16 / 9, '1:1': 1 }[aspect];
  // Takes the largest height at which both sides still fit, then rounds down to even. For 1080 ×
  // 1920 in 16:9 the width allows 607.5, which becomes 606.
  const high = 2 * Math.floor(Math.min(height, width / ratio) / 2);
  // Worked out from the rounded height, to stay near the ratio: 606 × 16 / 9 is 1077.3, which
  // becomes 1076.
  return [2 * Math.floor((high * ratio) / 2), high];
}

/**
 * A text layer that is switched off needs no font.
 */
const hasText = ({ layers }: VideoTrackingRecipe['targets'][number]): boolean =>
  layers.some(({ type, enabled }) => type === 'text' && enabled);

/**
 * Frames count from 0, so the rounded frame must be below the count. With 100 frames at 25 a
 * second, 3.96 s is frame 99 and passes; 4 s would be frame 100 and is refused.
 */
function requireKeyframes({ targets }: VideoTrackingRecipe, { fps, expectedFrames }: VideoTimeline): void {
  const times = targets.flatMap(({ keyframes }) => keyframes.map(({ time }) => time));
  if (times.some((time) => Math.round(time * fps) >= expectedFrames)) {
    throw failure('tracking_correction_outside');
  }
}
