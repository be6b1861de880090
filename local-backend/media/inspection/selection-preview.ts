// Shows exactly which pixels an edit of a marked region would touch, or hands their mask to whoever prepares that edit.
import { mkdtemp, rm, rmdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  isDigest,
  isPositiveWhole,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { normalizeImageProcessingSettings } from '../../../config/contracts/media/image-processing/recipe.ts';
import type {
  InspectedAsset,
  MediaInspectionReport,
} from '../../../config/contracts/media/media-inspection.ts';
import { shownColors } from '../../assets/film-colors.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { pictureEndOf } from '../../assets/probe-report.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { QUIET } from '../recipes/picture.ts';
import { frameExtractionArgs } from '../recipes/video-frame.ts';
import { SELECTION_INSTRUCTION } from './reader-texts.ts';
import {
  earlierFrameTimes,
  fittingFilter,
  inputImage,
  MAX_FRAME_BYTES,
  type RunDecoder,
} from './visual-frames.ts';

/** What draws the mask. */
export interface ImageProcessor {
  process(job: {
    source: string;
    sourceSha256: string;
    actionId: string;
    settings: JsonObject;
    workDir: string;
  }): Promise<unknown>;
}

/** The processor's record of its work. */
export interface MaskProvenance extends JsonObject {
  selectionMaskSha256: string;
  sourceDimensions: readonly [width: number, height: number];
  selectedPixels: number;
}

/** What a consumer of a mask is given. */
export interface AnnotationMaskHandoff {
  /** A PNG that is gone once the consumer has answered. */
  path: string;
  settings: JsonObject;
  provenance: MaskProvenance;
  asset: InspectedAsset;
  atSec: number;
}

export type MaskConsumer = (mask: AnnotationMaskHandoff) => unknown;

export interface SelectionInspection {
  asset: InspectedAsset;
  file: string;
  annotationSettings: JsonObject;
  atSec: number;
  maxDim: number;
  imageProcessor?: ImageProcessor;
  mediaProbe: Pick<MediaProbeService, 'inspect' | 'probe'>;
  ffmpegCandidates: readonly string[];
  execute: RunDecoder;
  digestOf(file: string): Promise<{ sha256: string }>;
  requireUnchanged(): Promise<void>;
}

interface DrawnMask {
  path: string;
  provenance: MaskProvenance;
  width: number;
  height: number;
  selectedPixels: number;
  /**
   * Copied from the processor's provenance; the file is not hashed here.
   */
  maskSha256: string;
}

const ACTION = 'image.annotation-selection-preview';
const MASK_FILE = 'result.png';
const FRAME_FILE = 'frame.png';
/**
 * withDrawnMask deletes just these names. A further file in the working folder makes rmdir fail
 * quietly, and the folder stays.
 */
const OWN_FILES = ['job.json', 'result.json', MASK_FILE, FRAME_FILE];
const PNG_START = Buffer.from('89504e470d0a1a0a', 'hex');
const SMALLEST_PNG_BYTES = 16;

type SelectionReport = Omit<MediaInspectionReport, 'ok' | 'schema' | 'inspectionId'>;

/**
 * Draws the mask, renders it as a small grey PNG and reports that. The asset's width and height
 * are replaced by those the processor recorded. In the frame, sha256 and byteSize belong to the
 * rendered preview, maskSha256 to the mask itself.
 */
export async function inspectAnnotationSelection(inspection: SelectionInspection): Promise<SelectionReport> {
  return withDrawnMask(inspection, async (mask, settings) => {
    const { asset, atSec, requireUnchanged } = inspection;
    const { width, height, maskSha256, selectedPixels } = mask;
    const picture = await shownMask(mask.path, inspection);
    // Checked after the last decoding, so a source that changed in the meantime yields an error
    // instead of a report.
    await requireUnchanged();
    const settingsSha256 = sha256(JSON.stringify(settings));
    return {
      asset: { ...asset, width, height },
      frames: [
        {
          atSec,
          mimeType: 'image/png',
          sha256: sha256(picture),
          byteSize: picture.length,
          annotationSelection: { settingsSha256, maskSha256, selectedPixels },
        },
      ],
      contentItems: [inputImage('image/png', picture)],
      instruction: SELECTION_INSTRUCTION,
    };
  });
}

/**
 * Lends the mask file itself. The consumer must have read or copied it before its promise settles,
 * because the file is deleted right after.
 */
export function handOverMask(inspection: SelectionInspection, consumer: MaskConsumer): Promise<unknown> {
  return withDrawnMask(inspection, async ({ path, provenance }, settings) => {
    const { asset, atSec, requireUnchanged } = inspection;
    await requireUnchanged();
    const answer = await consumer({ path, settings, provenance, asset, atSec });
    // The second check covers the time the consumer took. If it rejects, the answer is dropped,
    // though whatever the consumer did elsewhere remains.
    await requireUnchanged();
    return answer;
  });
}

async function withDrawnMask<Answer>(
  inspection: SelectionInspection,
  use: (mask: DrawnMask, settings: JsonObject) => Promise<Answer>,
): Promise<Answer> {
  const { asset, file, imageProcessor, annotationSettings, digestOf } = inspection;
  if (asset.kind === 'audio' || !imageProcessor) throw new Error('MEDIA_INSPECTION_SELECTION_UNAVAILABLE');
  // Runs before the folder exists, so settings that are refused leave nothing to clean up.
  const settings = normalizeImageProcessingSettings(ACTION, annotationSettings);
  const workDir = await mkdtemp(join(tmpdir(), 'Quillion-selection-preview-'));
  try {
    const isFilm = asset.kind === 'video';
    if (!isFilm && inspection.atSec !== 0) throw new Error('MEDIA_INSPECTION_IMAGE_TIMES_INVALID');
    const source = isFilm ? await extractedFrame(inspection, join(workDir, FRAME_FILE)) : file;
    // An extracted frame is a new file with a digest of its own; a still picture is passed on
    // under the digest its asset already carries.
    const sourceSha256 = isFilm ? (await digestOf(source)).sha256 : asset.sha256;
    const job = { source, sourceSha256, actionId: ACTION, settings, workDir };
    // The await matters: without it the finally block would delete the mask while use is still
    // reading it.
    return await use(drawnMask(await imageProcessor.process(job), join(workDir, MASK_FILE)), settings);
  } finally {
    // With force, files that were never written cause no error, such as the frame of a still
    // picture.
    await Promise.all(OWN_FILES.map((name) => rm(join(workDir, name), { force: true })));
    // Nothing else belongs in there; what does is not ours to remove.
    await rmdir(workDir).catch(() => {});
  }
}

async function extractedFrame(
  { file, atSec, mediaProbe, ffmpegCandidates, execute }: SelectionInspection,
  frame: string,
): Promise<string> {
  const film = await mediaProbe.probe(file);
  // Written as a negation so that NaN on either side is refused too.
  if (!(atSec < film.duration)) throw new Error('MEDIA_INSPECTION_TIME_OUTSIDE_ASSET');
  // Each time is tried with every program before an earlier time gets its turn. Earlier times come
  // up only within the last half second of the picture: with an end at 10, second 9.2 is tried
  // alone, while 9.8 may be followed by times below it.
  for (const time of [atSec, ...earlierFrameTimes(atSec, pictureEndOf(film))]) {
    for (const command of ffmpegCandidates) {
      try {
        await execute(command, frameExtractionArgs(time, { file, colors: shownColors(film) }, frame));
        // A program can end without an error and yet write no usable frame, so the file is probed
        // before it counts. A failing probe lands in the catch as well.
        if ((await mediaProbe.inspect(frame, 'image')).mimeType === 'image/png') return frame;
      } catch {
        // The next program may know this film.
      }
      await rm(frame, { force: true });
    }
  }
  throw new Error('MEDIA_INSPECTION_DECODER_UNAVAILABLE');
}

function drawnMask(answer: unknown, path: string): DrawnMask {
  const { outputs, provenance } = objectOf(answer);
  const [output, ...more] = listOf(outputs).map(objectOf);
  const { sourceDimensions, selectedPixels, selectionMaskSha256 } = objectOf(provenance);
  const [width, height, ...others] = listOf(sourceDimensions) as number[];
  // Exactly one output at the expected path is accepted, with exactly two dimensions. The
  // selection can't exceed the area: 64 by 32 allows at most 2048 pixels.
  const isValid =
    output?.path === path &&
    more.length + others.length === 0 &&
    [width, height, selectedPixels].every(isPositiveWhole) &&
    Number(selectedPixels) <= width! * height! &&
    isDigest(selectionMaskSha256);
  if (!isValid) throw new Error('MEDIA_INSPECTION_SELECTION_INVALID');
  return {
    path,
    provenance: provenance as MaskProvenance,
    width: width!,
    height: height!,
    selectedPixels: Number(selectedPixels),
    maskSha256: selectionMaskSha256,
  };
}

async function shownMask(
  mask: string,
  { maxDim, ffmpegCandidates, execute }: SelectionInspection,
): Promise<Buffer> {
  // Adds one more option to the scale filter. Nearest neighbour copies mask values instead of
  // blending them, so shrinking adds no in-between greys at the edges.
  const filter = `${fittingFilter(maxDim)}:flags=neighbor`;
  const grey = ['-frames:v', '1', '-pix_fmt', 'gray', '-f', 'image2pipe', '-vcodec', 'png', 'pipe:1'];
  for (const command of ffmpegCandidates) {
    const picture = await execute(command, [...QUIET, '-i', mask, '-vf', filter, ...grey]).catch(
      () => undefined,
    );
    if (picture && isPng(picture)) return picture;
  }
  throw new Error('MEDIA_INSPECTION_SELECTION_DECODER_UNAVAILABLE');
}

/**
 * Looks at the size and the first eight bytes only; the picture is not decoded. Empty output
 * already fails at the length.
 */
const isPng = (bytes: Buffer): boolean =>
  bytes.length >= SMALLEST_PNG_BYTES &&
  bytes.length <= MAX_FRAME_BYTES &&
  bytes.subarray(0, PNG_START.length).equals(PNG_START);
