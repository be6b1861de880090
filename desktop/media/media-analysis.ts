// Looks into one media file of this machine: what it is, where it is silent, how it sounds and looks.
import { randomUUID } from 'node:crypto';
import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { isFiniteNumber, objectOf } from '../../config/contracts/json-values.ts';
import type {
  CapturedFrame,
  DesktopProbeResult,
  FrameRequest,
  SilenceAnalysis,
  SilenceRange,
  SilenceRequest,
  WaveformImage,
  WaveformRequest,
} from '../../config/contracts/media/desktop-media.ts';
import { PICTURE_COLORS } from '../../local-backend/assets/film-colors.ts';
import { privateTemporaryFolder } from '../../local-backend/files/private-temporary-folder.ts';
import { numberWithin, plain } from '../../local-backend/media/recipes/filter-text.ts';
import type { MediaTools } from './media-tools.ts';
import { claimFile, timeStamp, writtenTo } from './output-file.ts';
import { colorsOf } from './timeline/main-track.ts';

const SMALLEST_PICTURE_BYTES = 32;
/**
 * Fits a picture into 1920x1080 without distorting it and centres it on black: 1000x1000 becomes
 * 1080x1080 with 420 pixels of black on either side.
 */
const LETTERBOX =
  'scale=1920:1080:force_original_aspect_ratio=decrease,pad=1920:1080:(ow-iw)/2:(oh-ih)/2:black';

/**
 * The four functions share the tools, and each first sends its input through localMediaPath. What
 * isn't a usable local file therefore fails before ffmpeg or ffprobe starts.
 */
export function createMediaAnalysis(tools: MediaTools, snapshotFolder: string) {
  async function probeMedia(value: unknown): Promise<DesktopProbeResult> {
    const path = await tools.localMediaPath(value);
    const { stdout } = await tools.execMedia(tools.binary('ffprobe'), [
      ...['-v', 'error', '-show_entries'],
      'format=duration:stream=codec_type,codec_name,width,height',
      ...['-of', 'json', '-i', path],
    ]);
    // Puts the fields that ffprobe reports beside the resolved path. Empty output is read as an
    // empty object, since JSON.parse would throw on it.
    return { path, ...objectOf(JSON.parse(stdout || '{}')) };
  }

  async function analyzeSilences({
    videoUrl,
    cropStart,
    cropEnd,
    duration,
    ...settings
  }: SilenceRequest): Promise<SilenceAnalysis> {
    const path = await tools.localMediaPath(videoUrl);
    // Anything but a finite number means the beginning of the file, and so does a negative one.
    const start = isFiniteNumber(cropStart) ? Math.max(0, cropStart) : 0;
    // cropEnd wins over duration: a crop from 2 to 5 gives 3 seconds, whatever duration says. If
    // cropEnd isn't after the start and duration isn't positive, the length stays open and ffmpeg
    // reads to the end.
    const length =
      isFiniteNumber(cropEnd) && cropEnd > start
        ? cropEnd - start
        : isFiniteNumber(duration) && duration > 0
          ? duration
          : undefined;
    const thresholdDb = setting(settings.thresholdDb, -40, -90, -5);
    const minSilenceSec = setting(settings.minSilenceSec, 0.5, 0.1, 30);
    const padSec = setting(settings.padSec, 0.1, 0, 3);
    // Standing before -i, -ss and -t limit what is read, so the reported times count from the
    // start of the piece. silencedetect writes its findings to the log on stderr at the info
    // level; a quieter log level would leave readSilences nothing to read.
    const { stderr } = await tools.execMedia(tools.binary('ffmpeg'), [
      ...['-hide_banner', '-ss', plain(start)],
      ...(length === undefined ? [] : ['-t', plain(length)]),
      ...['-i', path, '-vn', '-af', `silencedetect=n=${plain(thresholdDb)}dB:d=${plain(minSilenceSec)}`],
      ...['-f', 'null', '-'],
    ]);
    return { path, thresholdDb, minSilenceSec, padSec, ranges: readSilences(stderr, start, padSec) };
  }

  async function renderWaveform({
    input,
    width: across,
    height: down,
  }: Pick<WaveformRequest, 'input' | 'width' | 'height'>): Promise<WaveformImage> {
    const path = await tools.localMediaPath(input);
    const width = Math.round(setting(across, 960, 160, 4096));
    const height = Math.round(setting(down, 160, 48, 1024));
    // A random name for each call keeps waveforms that are drawn at the same time apart.
    const image = join(privateTemporaryFolder('quillion-waveforms'), `waveform-${randomUUID()}.png`);
    const drawn = `aformat=channel_layouts=mono,showwavespic=s=${width}x${height}:colors=55aaff`;
    try {
      await tools.transcode(['-i', path, '-filter_complex', drawn, '-frames:v', '1', image]);
      const bytes = await readFile(image);
      if (bytes.length < SMALLEST_PICTURE_BYTES) throw failure('local_media_waveform_missing');
      return { input: path, dataUrl: `data:image/png;base64,${bytes.toString('base64')}`, width, height };
    } finally {
      // Runs after failures too. With force, a picture that was never written doesn't raise an
      // error of its own, which would replace the one that tells what went wrong.
      await rm(image, { force: true });
    }
  }

  async function captureMediaFrame({ input, atSec: given }: FrameRequest): Promise<CapturedFrame> {
    const path = await tools.localMediaPath(input);
    // A missing, unreadable or negative moment becomes 0. The result returns this value, not the
    // one that was asked for.
    const atSec = Math.max(0, numberOf(given) ?? 0);
    const image = await claimFile(snapshotFolder, `timeline-frame-${timeStamp()}`, '.png');
    const filters = [...(await colorsOf(path, tools)), LETTERBOX, PICTURE_COLORS].join(',');
    const outputPath = await writtenTo(image, async () => {
      await tools.transcode(['-ss', plain(atSec), '-i', path, '-frames:v', '1', '-vf', filters, image]);
      // ffmpeg can end with success and yet have written no picture, for example when atSec lies
      // behind the last frame, so the exit code alone isn't enough.
      if ((await stat(image)).size === 0) throw failure('local_media_frame_missing');
    });
    return { outputPath, atSec };
  }

  return Object.freeze({ probeMedia, analyzeSilences, renderWaveform, captureMediaFrame });
}

/** ffmpeg counts from where it begins to read, and writes the very first moments as 4.5e-05. */
export function readSilences(report: string, cropStart: number, padSec: number): SilenceRange[] {
  const ranges: SilenceRange[] = [];
  // The start of a silence whose end hasn't been read yet. An end without a start is passed over,
  // and a start that no end follows gives no range.
  let open: number | undefined;
  for (const line of report.split(/\r?\n/)) {
    // Without the exponent in the pattern, 4.5e-05 would be read as 4.5 seconds.
    const start = /silence_start:\s*([\d.]+(?:e-?\d+)?)/.exec(line)?.[1];
    if (start !== undefined) {
      open = Number(start);
      continue;
    }
    const end = /silence_end:\s*([\d.]+)/.exec(line)?.[1];
    if (end === undefined || open === undefined) continue;
    // The padding shortens the silence on both sides, so that a little of it stays next to the
    // sound. With cropStart 5 and padding 0.2, a silence from 2 to 2.3 would run from 7.2 to 7.1;
    // toSec is raised to 7.2 and the empty range is dropped.
    const fromSec = Math.max(0, cropStart + open + padSec);
    const toSec = Math.max(fromSec, cropStart + Number(end) - padSec);
    if (toSec > fromSec) ranges.push({ fromSec, toSec, durationSec: toSec - fromSec });
    open = undefined;
  }
  return ranges;
}

function numberOf(value: unknown): number | undefined {
  // Objects are refused before conversion because Number would turn null into 0 and [5] into 5.
  // Text with digits counts as a number.
  const number = typeof value === 'object' ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}

/** 0 counts as not set. */
const setting = (value: unknown, usual: number, least: number, most: number): number =>
  numberWithin(numberOf(value) || usual, least, most);
