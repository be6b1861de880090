// Brings a generated picture to the size that was asked for: whole, in the middle, never cropped or stretched.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { resolveMediaBinaryCandidates } from '../../processes/media-binaries.ts';
import { type Execute, run, runWithCandidates } from '../tools/transcoder.ts';
import { QUIET } from './picture.ts';

export interface OutputSizeRequest {
  sourcePath: string;
  width?: number;
  height?: number;
  /** Where a new file is written. */
  directory: string;
  mediaProbe: Pick<MediaProbeService, 'inspect'>;
  signal?: AbortSignal;
  ffmpegCandidates?: readonly string[];
  execute?: Execute;
}

export interface OutputSizing {
  requestedWidth: number;
  requestedHeight: number;
  nativeWidth: number;
  nativeHeight: number;
  outputWidth: number;
  outputHeight: number;
  normalized: boolean;
  method: 'native' | 'scale-contain';
}

const SMALLEST_SIDE = 256;
const LARGEST_SIDE = 3840;

/** The given file when its size is right already, or none was asked for. */
export async function prepareImageOutputSize({
  sourcePath,
  width,
  height,
  directory,
  mediaProbe,
  signal,
  ffmpegCandidates = resolveMediaBinaryCandidates('ffmpeg'),
  execute = run,
}: OutputSizeRequest): Promise<{ sourcePath: string; outputSizing?: OutputSizing }> {
  // With neither side given the picture isn't probed, and the answer has no `outputSizing`.
  if (width === undefined && height === undefined) return { sourcePath };
  // One side without the other is refused too, because `isSide(undefined)` is false. After this
  // line both are numbers.
  if (!isSide(width) || !isSide(height)) throw new Error('MEDIA_IMAGE_OUTPUT_DIMENSIONS_INVALID');
  // A size the probe can't tell becomes 0, which equals no permitted side, so such a picture is
  // scaled.
  const { width: nativeWidth = 0, height: nativeHeight = 0 } = await mediaProbe.inspect(sourcePath, 'image');
  const isNative = nativeWidth === width && nativeHeight === height;
  const outputSizing: OutputSizing = {
    requestedWidth: width,
    requestedHeight: height,
    nativeWidth,
    nativeHeight,
    outputWidth: width,
    outputHeight: height,
    normalized: !isNative,
    method: isNative ? 'native' : 'scale-contain',
  };
  if (isNative) return { sourcePath, outputSizing };

  const output = join(directory, `requested-size-${randomUUID()}.png`);
  // A 1000x500 source for 1024x1024 is scaled to 1024x512, then gets (1024-512)/2 = 256 rows above
  // and below. The opacity channel has to be there before `pad`, or its `black@0` could not be
  // transparent. `setsar=1` makes the pixels square again after the sides were rounded.
  const filters = [
    'format=rgba',
    `scale=${width}:${height}:force_original_aspect_ratio=decrease:flags=lanczos`,
    `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:color=black@0`,
    'setsar=1',
  ].join(',');
  const picture = ['-vf', filters, '-frames:v', '1', '-c:v', 'png', '-threads', '1', output];
  // `-n` makes ffmpeg refuse to write over an existing file.
  const args = [...QUIET, '-n', '-i', sourcePath, ...picture];
  await runWithCandidates(ffmpegCandidates, args, execute, { signal });
  // The new file is measured before it is answered, so `outputWidth` and `outputHeight` hold for
  // what was really written.
  const written = await mediaProbe.inspect(output, 'image');
  if (written.width !== width || written.height !== height) {
    throw new Error('MEDIA_IMAGE_OUTPUT_DIMENSIONS_MISMATCH');
  }
  return { sourcePath: output, outputSizing };
}

/**
 * Whole numbers from 256 to 3840, both included; NaN and fractions fail at `isSafeInteger`.
 */
const isSide = (side: number | undefined): side is number =>
  Number.isSafeInteger(side) && Number(side) >= SMALLEST_SIDE && Number(side) <= LARGEST_SIDE;
