// Decodes single moments of a picture or a film into small JPEGs, straight from the decoder's output.
import type {
  InspectedPicture,
  MediaInspectionFrame,
  MediaInspectionRegionView,
} from '../../../config/contracts/media/media-inspection.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { withSingleFiles } from '../../processes/single-file.ts';
import { plain } from '../recipes/filter-text.ts';
import { QUIET } from '../recipes/picture.ts';
import { lastFrameTimes } from '../recipes/video-frame.ts';

/** Answers what a program has printed; throws when it failed. */
export type RunDecoder = (command: string, args: readonly string[]) => Promise<Buffer>;

export interface VisualFramesOptions {
  file: string;
  kind: 'image' | 'video';
  /** Of a video, in seconds: its sound may go on. */
  pictureEnd?: number;
  colors?: readonly string[];
  times: readonly number[];
  maxDim: number;
  ffmpegCandidates: readonly string[];
  execute?: RunDecoder;
  regionView?: MediaInspectionRegionView;
  /** Shows the moments in other colours. */
  graded?: { colorRecipe: MediaInspectionFrame['colorPreview']; render: RenderPicture };
}

/** `filter` brings the picture to its size. */
export type RenderPicture = (command: string, atSec: number, filter: string) => Promise<Buffer>;

export interface VisualFrames {
  frames: MediaInspectionFrame[];
  contentItems: InspectedPicture[];
}

interface DecodedMoment {
  picture: Buffer;
  /** Where another moment was decoded than the one asked for. */
  seekAtSec?: number;
}

export const MAX_FRAME_BYTES = 1024 ** 2;
const MAX_BATCH_BYTES = 4 * 1024 ** 2;
const DECODER_TIMEOUT_MS = 30_000;
/** Of a film whose last moments can't be decoded, an earlier one is shown. */
const TAIL_SECONDS = 0.5;
const AT_ONCE = 3;

const SQUARES = 'if(mod(floor(X/16)+floor(Y/16),2),208,240)';
/** JPEG has no transparency, and a background that was removed must not look as if it were still there. */
const OVER_CHECKERBOARD = [
  ',format=rgba,split[foreground][canvas]',
  `[canvas]geq=r='${SQUARES}':g='${SQUARES}':b='${SQUARES}':a=255[background]`,
  '[background][foreground]overlay=shortest=1:format=auto',
].join(';');

/** Newer programs otherwise call it an error when no frame begins any more. */
const JPEG_COLORS = 'format=yuvj420p|yuvj422p|yuvj444p';
export const ONE_JPEG = ['-frames:v', '1', '-q:v', '3', '-f', 'image2pipe', '-vcodec', 'mjpeg', 'pipe:1'];

export const fittingFilter = (maxDim: number): string =>
  `scale=w='min(${maxDim},iw)':h='min(${maxDim},ih)':force_original_aspect_ratio=decrease`;

export async function runDecoder(command: string, args: readonly string[]): Promise<Buffer> {
  const limits = { timeout: DECODER_TIMEOUT_MS, maxBytes: MAX_FRAME_BYTES };
  const { stdout, exit, endedBy } = await runCaptured(command, withSingleFiles(args), limits);
  if (exit.code !== 0 || endedBy) throw new Error('MEDIA_INSPECTION_DECODE_FAILED');
  return stdout;
}

export async function inspectVisualFrames(options: VisualFramesOptions): Promise<VisualFrames> {
  const { kind, times, regionView, graded } = options;
  const shown: VisualFrames = { frames: [], contentItems: [] };
  // Graded moments follow each other, for only one of them is kept in memory.
  const atOnce = graded ? 1 : AT_ONCE;
  let bytes = 0;
  for (let start = 0; start < times.length; start += atOnce) {
    const group = times.slice(start, start + atOnce);
    const decoded = await Promise.allSettled(group.map((atSec) => decodeMoment(options, atSec)));
    for (const [index, found] of decoded.entries()) {
      if (found.status === 'rejected') throw found.reason;
      const { picture, seekAtSec } = found.value;
      bytes += picture.length;
      if (bytes > MAX_BATCH_BYTES) throw new Error('MEDIA_INSPECTION_BATCH_TOO_LARGE');
      shown.frames.push({
        atSec: group[index]!,
        ...(seekAtSec !== undefined && { seekAtSec, selection: 'tail-boundary-fallback' }),
        ...(graded && { colorPreview: graded.colorRecipe }),
        mimeType: 'image/jpeg',
        sha256: sha256(picture),
        byteSize: picture.length,
        ...(kind === 'image' && { alphaPreview: 'checkerboard' }),
        ...(regionView && { view: regionView }),
      });
      shown.contentItems.push(inputImage('image/jpeg', picture));
    }
  }
  return shown;
}

export const inputImage = (mimeType: string, bytes: Buffer): InspectedPicture => ({
  type: 'inputImage',
  imageUrl: `data:${mimeType};base64,${bytes.toString('base64')}`,
});

/** The first program that yields a whole picture counts. */
async function decodeMoment(options: VisualFramesOptions, atSec: number): Promise<DecodedMoment> {
  let wasInvalid = false;
  for (const command of options.ffmpegCandidates) {
    const found = await decodeWith(command, options, atSec).catch((error: Error) => {
      if (error.message === 'MEDIA_INSPECTION_FRAME_INVALID') wasInvalid = true;
      return undefined;
    });
    if (found && isWholeJpeg(found.picture)) return found;
    wasInvalid ||= found !== undefined;
  }
  throw new Error(wasInvalid ? 'MEDIA_INSPECTION_FRAME_INVALID' : 'MEDIA_INSPECTION_DECODER_UNAVAILABLE');
}

/** Where to look next when no frame begins any more: the last one stands until the film is over. */
export const earlierFrameTimes = (atSec: number, pictureEnd: number): number[] =>
  atSec < pictureEnd - TAIL_SECONDS ? [] : lastFrameTimes(pictureEnd).filter((time) => time < atSec);

async function decodeWith(
  command: string,
  {
    file,
    kind,
    pictureEnd = 0,
    colors = [],
    maxDim,
    regionView,
    graded,
    execute = runDecoder,
  }: VisualFramesOptions,
  atSec: number,
): Promise<DecodedMoment> {
  const sized = regionView ? regionFilter(regionView) : fittingFilter(maxDim);
  const filter = kind === 'image' ? sized + OVER_CHECKERBOARD : sized;
  if (graded) return { picture: await graded.render(command, atSec, filter) };
  const decode = (time: number) => {
    const input = kind === 'video' ? ['-ss', plain(time), '-i', file] : ['-i', file];
    const filtered =
      kind === 'video' ? ['-vf', [...colors, filter, JPEG_COLORS].join(',')] : ['-filter_complex', filter];
    return execute(command, [...QUIET, ...input, ...filtered, ...ONE_JPEG]);
  };
  const picture = await decode(atSec);
  if (picture.length > 0 || kind !== 'video') return { picture };
  for (const seekAtSec of earlierFrameTimes(atSec, pictureEnd)) {
    const earlier = await decode(seekAtSec);
    if (earlier.length > 0) return { picture: earlier, seekAtSec };
  }
  return { picture };
}

function regionFilter({ sourceRectanglePixels, previewWidth, previewHeight }: MediaInspectionRegionView) {
  const { width, height, x, y } = sourceRectanglePixels;
  return `crop=${width}:${height}:${x}:${y}:exact=1,scale=${previewWidth}:${previewHeight}`;
}

const isWholeJpeg = (bytes: Buffer): boolean =>
  bytes.length >= 4 &&
  bytes.length <= MAX_FRAME_BYTES &&
  bytes.readUInt16BE(0) === 0xffd8 &&
  bytes.readUInt16BE(bytes.length - 2) === 0xffd9;
