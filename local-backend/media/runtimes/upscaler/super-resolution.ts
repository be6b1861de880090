// Enlarges a film on the user's graphics card: ffmpeg takes it apart, the enlarger makes each frame four times larger, and
// ffmpeg joins them in the size that was asked for.
import { mkdir, statfs } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { COLOR_ENTRIES, PICTURE_COLORS, shownColors, WRITTEN_COLORS } from '../../../assets/film-colors.ts';
import { isTurned, readProbeReport } from '../../../assets/probe-report.ts';
import { isFile } from '../../../files/path-facts.ts';
import { resolveMediaBinaryCandidates } from '../../../processes/media-binaries.ts';
import { writeWithKnownSound } from '../../recipes/known-sound.ts';
import { type RunWorker, runWorker, type WorkerOutput } from '../run-worker.ts';
import type { WorkerFolders } from '../worker-folders.ts';
import { completedFrameCount, FRAME_PATTERN, frameSequence } from './frame-files.ts';
import { ENGINE, findUpscaler, type PinnedRelease, readPinnedRelease } from './upscaler-files.ts';
import {
  buildSuperResolutionMuxArgs,
  LONG_EDGES,
  planSuperResolutionScale,
  positiveRate,
  selectedGpuArguments,
  selectedResolution,
  selectedThreadCounts,
  selectedTileSize,
} from './upscaler-settings.ts';

export interface SuperResolutionOptions extends WorkerFolders {
  /** Holds `media-tools.json`, which names the reviewed release. */
  readonly configRoot?: string;
  /**
   * When given, it is used instead of the release read from configRoot.
   */
  readonly pinned?: PinnedRelease;
  readonly execute?: RunWorker;
  readonly ffmpegCandidates?: readonly string[];
  readonly ffprobeCandidates?: readonly string[];
}

export interface Enlargement {
  readonly source: string;
  readonly output: string;
  /**
   * Gets the folders frames and upscaled, which enhance leaves in place. It must hold no pictures
   * of an earlier run, since those would be counted with the new ones.
   */
  readonly workDir: string;
  readonly resolution?: unknown;
  readonly tileSize?: unknown;
  readonly threadCounts?: unknown;
  /** A folder with the enlarger that the user has chosen. */
  readonly runtimeRoot?: unknown;
  readonly gpuId?: unknown;
  readonly signal?: AbortSignal;
  /**
   * Gets 10 before the film is probed, 25 once it lies in frames, up to 62 while they are
   * enlarged, and 75 when the new film is written.
   */
  onProgress?(percent: number): void;
}

export type VideoSuperResolver = ReturnType<typeof createVideoSuperResolutionRuntime>;

const MODEL = 'realesrgan-x4plus';
const NATIVE_SCALE = 4;
/**
 * Limits the area and not the sides, so an upright 1080x1920 film passes as well.
 */
const MAX_PIXELS = 1920 * 1080;
const TIMEOUT_MS = 4 * 60 * 60_000;
const MAX_OUTPUT_BYTES = 1024 ** 2;
const MAX_REASON = 16 * 1024;
const QUIET = ['-hide_banner', '-loglevel', 'error', '-y'];
/**
 * The rotation tells whether the sides must be swapped, and duration_ts with time_base gives the
 * length when the stream names no duration.
 */
const PROBED = `stream=${COLOR_ENTRIES},width,r_frame_rate,avg_frame_rate,duration,duration_ts,time_base:stream_side_data=rotation`;

export function createVideoSuperResolutionRuntime(options: SuperResolutionOptions = {}) {
  const { configRoot, env = process.env, execute = runWorker } = options;

  // Takes the first usable candidate. An absolute path must be a file, but a bare name such as
  // 'ffmpeg' is taken unseen, because only the start of the process can look it up.
  function binary(name: 'ffmpeg' | 'ffprobe', given?: readonly string[]): string {
    const candidates = given ?? resolveMediaBinaryCandidates(name, { env });
    const found = candidates.find((path) => !isAbsolute(path) || isFile(path));
    if (!found) throw new Error(`VIDEO_SUPER_RESOLUTION_${name.toUpperCase()}_UNAVAILABLE`);
    return found;
  }

  async function resolveRuntime({ runtimeRoot }: Pick<Enlargement, 'runtimeRoot'> = {}) {
    const pinned = options.pinned ?? readPinnedRelease(configRoot);
    if (!pinned) throw new Error('VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE');
    return findUpscaler(runtimeRoot, pinned, options);
  }

  // Finds the enlarger and settles each setting before the first process is started through run,
  // so a bad value fails early. After that each step feeds the next: probe, frames, enlarged
  // frames, film.
  async function enhance(wanted: Enlargement) {
    const { source, output, workDir, signal, onProgress } = wanted;
    const runtime = await resolveRuntime(wanted);
    const device = selectedGpuArguments(wanted.gpuId ?? env.FABRIO_REALESRGAN_GPU_ID);
    const threadCounts = selectedThreadCounts(wanted.threadCounts);
    const tileSize = selectedTileSize(wanted.tileSize);
    const resolution = selectedResolution(wanted.resolution);
    const requireOpen = () => {
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    };
    requireOpen();
    const ffmpeg = binary('ffmpeg', options.ffmpegCandidates);
    const ffprobe = binary('ffprobe', options.ffprobeCandidates);
    const run = (command: string, args: readonly string[], cwd?: string): Promise<WorkerOutput> =>
      execute({
        command,
        args,
        env,
        signal,
        timeout: TIMEOUT_MS,
        maxBytes: MAX_OUTPUT_BYTES,
        keepsEnd: true,
        ...(cwd && { cwd }),
        // Keeps the last part of what the process said, in step with keepsEnd, as the cause of a
        // failure tends to come last.
        failed: (words) => new Error(`VIDEO_SUPER_RESOLUTION_PROCESS_FAILED:${words.slice(-MAX_REASON)}`),
      });
    onProgress?.(10);

    const entries = ['-v', 'error', '-select_streams', 'v:0', '-show_entries', PROBED, '-of', 'json', source];
    const probed = objectOf(JSON.parse((await run(ffprobe, entries)).stdout));
    const stream = shownStream(probed);
    const { width, height, sourceStream } = stream;
    if (width * height > MAX_PIXELS) throw new Error('VIDEO_SUPER_RESOLUTION_INPUT_LIMIT:1920x1080');
    const targetLongEdge = LONG_EDGES[resolution];
    // Throws when a side isn't a positive whole number. The plan itself is only reported in the
    // result; the sizes come from the enlarger's -s and the scale filter below.
    const scalePlan = planSuperResolutionScale({ width, height, targetLongEdge, nativeScale: NATIVE_SCALE });
    const [frames, upscaled] = [join(workDir, 'frames'), join(workDir, 'upscaled')];
    for (const folder of [frames, upscaled]) await mkdir(folder, { recursive: true });
    // With passthrough ffmpeg neither repeats nor drops frames to even out the rate. The number of
    // pictures is then the number of frames, from which the rate of the new film is worked out.
    const apart = [...QUIET, '-i', source, '-map', '0:v:0', '-fps_mode', 'passthrough'];
    const colors = [...shownColors({ raw: probed }), PICTURE_COLORS].join(',');
    await run(ffmpeg, [...apart, '-vf', colors, join(frames, FRAME_PATTERN)]);
    onProgress?.(25);
    const { count, bytes } = await frameSequence(frames);
    // Has to wait until the frames are written, since their size is the base of the estimate, and
    // comes before the enlarger fills the disk.
    await requireSpace(workDir, bytes);

    // After a cancel the left side is true, so no more progress is told.
    const watch = watchFrames(upscaled, count, (percent) => signal?.aborted || onProgress?.(percent));
    try {
      await run(
        runtime.executable,
        [
          ...['-i', frames, '-o', upscaled, '-s', String(NATIVE_SCALE), '-n', MODEL],
          ...[
            '-m',
            runtime.modelDirectory,
            '-j',
            threadCounts,
            '-f',
            'png',
            '-t',
            String(tileSize),
            ...device,
          ],
        ],
        runtime.workingDirectory,
      );
    } finally {
      // Stops the timer also when the enlarger fails, and looks a last time so that the progress
      // of its final second isn't lost.
      await watch.end();
    }
    requireOpen();
    onProgress?.(62);
    const made = await frameSequence(upscaled);
    // Both sequences are already known to be without gaps, so a different count means that frames
    // are lacking or left over at the end.
    if (made.count !== count) {
      throw new Error(`VIDEO_SUPER_RESOLUTION_FRAME_COUNT_MISMATCH:${count}:${made.count}`);
    }
    const edge = targetLongEdge;
    // The longer side gets the wanted edge, and -2 lets ffmpeg work out the other in proportion,
    // rounded to an even number as yuv420p needs. An upright 1080x1920 film at 2K becomes
    // 1440x2560.
    const scale = `scale=w='if(gte(iw,ih),${edge},-2)':h='if(gte(iw,ih),-2,${edge})':flags=lanczos,${WRITTEN_COLORS}`;
    const film = {
      source,
      output,
      framesPattern: join(upscaled, FRAME_PATTERN),
      frameCount: count,
      sourceStream,
      scale,
    };
    // The sound arguments are chosen from the probe report and land right after '-c:a'.
    await writeWithKnownSound(await readProbeReport(ffprobe, source), (sound) =>
      run(ffmpeg, buildSuperResolutionMuxArgs({ ...film, sound })),
    );
    onProgress?.(75);
    return {
      output,
      frameCount: count,
      source: { width, height, frameRate: sourceStream.r_frame_rate },
      engine: ENGINE,
      model: MODEL,
      scalePlan,
      resolution,
      tileSize,
      threadCounts,
      ...(device.length > 0 && { gpuId: Number(device[1]) }),
    };
  }

  return Object.freeze({ resolveRuntime, enhance });
}

/** As people see it, however it lies in the file. */
function shownStream(report: unknown) {
  // Swaps the sides of a turned film, so 1920x1080 counts as 1080x1920. A missing side becomes NaN
  // and is refused like zero, and one usable rate of the two is enough.
  const { streams } = objectOf(report);
  const sourceStream = objectOf(Array.isArray(streams) ? streams[0] : undefined);
  const [width, height] = [Number(sourceStream.width), Number(sourceStream.height)];
  const rate = positiveRate(sourceStream.avg_frame_rate) ?? positiveRate(sourceStream.r_frame_rate);
  if (!width || !height || rate === undefined) throw new Error('VIDEO_SUPER_RESOLUTION_SOURCE_INVALID');
  return { sourceStream, ...(isTurned(sourceStream) ? { width: height, height: width } : { width, height }) };
}

/** All enlarged frames lie there at once, and a full disk would keep projects from being saved. */
async function requireSpace(folder: string, frameBytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(folder);
  // Four times the width and height are sixteen times the pixels, and the enlarged files are taken
  // to grow alike. Frames of 500 MB ask for 8 GB; with 6.5 GB free, 1.5 GB are missing, which is
  // told as 2 GB.
  const missing = frameBytes * NATIVE_SCALE ** 2 - bavail * bsize;
  if (missing <= 0) return;
  const [size, unit] = missing < 1e9 ? [missing / 1e6, 'MB'] : [missing / 1e9, 'GB'];
  const room = `${Math.ceil(size)} ${unit}`;
  throw failure('film_enlarging_needs_room', { room });
}

/** Tells once a second how far the enlarger has come. */
function watchFrames(folder: string, count: number, onProgress: (percent: number) => unknown) {
  // The highest count told so far. A look that finds no more than this stays silent, so the
  // progress never runs backwards.
  let known = 0;
  const look = async () => {
    // A folder that can't be read counts as empty, and the next look tries again.
    const done = Math.min(count, await completedFrameCount(folder).catch(() => 0));
    if (done <= known) return;
    known = done;
    // Spreads the frames over the 37 points from 25 to 62: 100 of 200 done gives 25 + 18 = 43.
    onProgress(25 + Math.floor((37 * done) / count));
  };
  // unref lets the program exit while the timer still runs. Errors are swallowed because nobody
  // awaits a look, and one thrown by onProgress would be an unhandled rejection.
  const timer = setInterval(() => void look().catch(() => {}), 1000).unref();
  return {
    async end(): Promise<void> {
      clearInterval(timer);
      await look().catch(() => {});
    },
  };
}
