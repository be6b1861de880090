// Where the colour table of an adjustment comes from: a file of the project, or another picture whose colours are matched.
import { readFile, rm, stat } from 'node:fs/promises';
import { failure } from '../../../config/contracts/failure.ts';
import { IDENTIFIER } from '../../../config/contracts/identifiers.ts';
import { isDigest, isFiniteNumber, type JsonObject } from '../../../config/contracts/json-values.ts';
import { MAX_LUT_BYTES } from '../../../config/contracts/limits.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { utf8LengthExceeds } from '../../../config/contracts/values/utf8-length.ts';
import { shownColors } from '../../assets/film-colors.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { createFileDigests, type FileDigests } from '../../files/file-digests.ts';
import type { ActionRun, RunProject } from '../transform/media-action.ts';
import { colorStatistics, createColorMatchCube } from './color-match.ts';
import { plain } from './filter-text.ts';

/**
 * Settles the colour table of an adjustment and puts its text into `lutData` of the settings.
 * resolveMediaColorLut chooses the way: a reference picture leads to matchedSettings, which
 * measures one frame of each medium and computes a table, and a named table file leads to
 * cubeFile, which reads it from disk. Both ways end in validateCubeData, and settings with neither
 * pass through as they are. Stored digests are compared with the files themselves, so a result
 * belongs to the bytes that were asked for. readColorAnalysisFrame makes the packed bytes of one
 * small frame.
 */
interface StoredMedia {
  asset: ProjectAsset;
  file: string;
}

export interface ColorLutRequest extends Pick<ActionRun, 'settings' | 'source' | 'readAsset' | 'signal'> {
  /** The packed red, green and blue bytes of one small frame. */
  readFrame(media: StoredMedia, time: number): Promise<Uint8Array>;
  /** For those who ask often. */
  digests?: FileDigests;
}

const LATEST_FRAME = 86_400;
const FRAME_TIMEOUT_MS = 30_000;
const CUBE_INVALID = 'MEDIA_TRANSFORM_LUT_INVALID';
const IDENTITY_MISMATCH = 'MEDIA_COLOR_LUT_IDENTITY_MISMATCH';

/** The settings with the text of the table in them. */
export async function resolveMediaColorLut(request: ColorLutRequest): Promise<JsonObject> {
  const { settings } = request;
  // A table named beside the reference is not ignored: matchedSettings refuses the pair when
  // `lutAssetId` is set.
  if (settings.referenceAssetId !== undefined) return matchedSettings(request);
  // One of the two is enough to enter cubeFile, which demands both, so half a reference fails
  // instead of being passed over.
  const namesFile = settings.lutAssetId !== undefined || settings.lutAssetSha256 !== undefined;
  return namesFile ? { ...settings, lutData: await cubeFile(request) } : settings;
}

/** The filters read the rest. */
export function validateCubeData(value: unknown): string {
  const text = String(value ?? '');
  // The limit counts UTF-8 bytes, not characters. Null, undefined and empty text fail here, while
  // a text with "LUT_3D_SIZE 33" in it passes, whatever its other lines hold.
  const isCube = text !== '' && !utf8LengthExceeds(text, MAX_LUT_BYTES) && /LUT_[13]D_SIZE\s+\d/i.test(text);
  if (!isCube) throw new Error(CUBE_INVALID);
  return text;
}

/** At most 256 pixels wide and high. */
export async function readColorAnalysisFrame(
  { asset, file }: StoredMedia,
  time: number,
  { transcode, place, mediaProbe }: Pick<ActionRun, 'transcode' | 'place'> & Pick<RunProject, 'mediaProbe'>,
): Promise<Uint8Array> {
  const output = place('colors.rgb');
  // The arguments below carry no -y, so ffmpeg isn't told to overwrite what an earlier frame left
  // here. With `force`, a file that isn't there is no error.
  await rm(output, { force: true });
  // At the end of a film, and while only its sound goes on, its last picture still stands.
  const report = asset.kind === 'video' ? await mediaProbe.probe(file).catch(() => undefined) : undefined;
  // A frame of 1920 by 1080 comes out as 256 by 144. tpad repeats the last picture without end, so
  // a time past the end still finds one, and `-frames:v 1` stops the run.
  const standing = [
    ...shownColors(report),
    'scale=256:256:force_original_aspect_ratio=decrease',
    'tpad=stop=-1:stop_mode=clone',
  ].join(',');
  // Seeking after the input is exact.
  const frame = ['-ss', plain(time), '-vf', standing, '-frames:v', '1'];
  // Raw rgb24 has no header: the file is width times height times 3 bytes, the form that
  // colorStatistics counts on.
  const raw = ['-threads', '1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', output];
  await transcode(['-v', 'error', '-i', file, ...frame, ...raw], { timeout: FRAME_TIMEOUT_MS });
  return readFile(output);
}

async function matchedSettings(request: ColorLutRequest): Promise<JsonObject> {
  const { settings, source, readAsset, signal, readFrame, digests = createFileDigests() } = request;
  const { referenceAssetId, lutAssetId, lutData, lutName, colorStyle } = settings;
  // Empty text and null count as absent; only a value that is truthy clashes with the reference.
  const isAlone = [lutAssetId, lutData, lutName, colorStyle].every((look) => !look);
  if (!isAlone || typeof referenceAssetId !== 'string' || !IDENTIFIER.test(referenceAssetId)) {
    throw failure('color_reference_with_lut');
  }
  // The source comes first and the reference second, as in `media` and `statistics` below; the
  // loop pairs them by index.
  const times = [settings.matchFrameTime ?? 0, settings.referenceFrameTime ?? 0];
  if (!times.every((time) => isFiniteNumber(time) && time >= 0 && time <= LATEST_FRAME)) {
    throw failure('color_reference_time_invalid');
  }
  // The source may be a copy with subtitles in its picture: what is measured is the stored film.
  const media = [await readAsset(source.asset.assetId), await readAsset(referenceAssetId)];
  if (!media.every(isMatchable)) throw failure('color_reference_missing');
  const { sha256 } = media[1]!.asset;
  // Settings without a digest take the present one, and the result records it. Run again with
  // those settings, a changed reference is refused.
  const { referenceAssetSha256 = sha256 } = settings;
  if (referenceAssetSha256 !== sha256) throw failure('color_reference_changed');

  const { digestOf } = digests;
  await requireUnchanged(media, digestOf);
  const statistics = [];
  // One after the other, because readColorAnalysisFrame asks for the same output name each time
  // and two at once could overwrite each other. A cancelled run stops before the next frame.
  for (const [index, each] of media.entries()) {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const frame = await readFrame(each, each.asset.kind === 'image' ? 0 : Number(times[index]));
    statistics.push(colorStatistics(frame));
  }
  await requireUnchanged(media, digestOf);
  const [own, wanted] = statistics;
  const cube = validateCubeData(createColorMatchCube(own!, wanted!));
  // The intensity is set to 100 whatever the settings said, so the computed table applies in full.
  return { ...settings, referenceAssetSha256: sha256, lutData: cube, lutIntensity: 100 };
}

function isMatchable(media: StoredMedia | undefined): media is StoredMedia {
  // An asset that wasn't found has no kind here and fails the test, so callers need no check of
  // their own.
  const { kind, sha256 } = media?.asset ?? {};
  return (kind === 'image' || kind === 'video') && isDigest(sha256);
}

/** A file that is replaced while it is measured would leave its colours under another one's name. */
async function requireUnchanged(
  media: readonly StoredMedia[],
  digestOf: FileDigests['digestOf'],
): Promise<void> {
  for (const { asset, file } of media) {
    const { sha256 } = await digestOf(file);
    if (sha256 !== asset.sha256) throw failure('color_reference_file_changed');
  }
}

async function cubeFile({ settings, readAsset }: ColorLutRequest): Promise<string> {
  const { lutAssetId, lutAssetSha256, lutData } = settings;
  // `lutData` has to be undefined, not merely empty: text beside a named file would leave two
  // tables to choose from.
  const isReference =
    typeof lutAssetId === 'string' &&
    IDENTIFIER.test(lutAssetId) &&
    isDigest(lutAssetSha256) &&
    lutData === undefined;
  if (!isReference) throw new Error('MEDIA_COLOR_LUT_REFERENCE_INVALID');
  const found = await readAsset(lutAssetId);
  if (found?.asset.kind !== 'file') throw new Error('MEDIA_COLOR_LUT_ASSET_UNAVAILABLE');
  if (found.asset.sha256 !== lutAssetSha256) throw new Error(IDENTITY_MISMATCH);
  // The size is checked before reading, so that a huge file never gets into memory.
  const status = await stat(found.file);
  if (!status.isFile() || status.size < 1 || status.size > MAX_LUT_BYTES) throw new Error(CUBE_INVALID);
  const bytes = await readFile(found.file);
  // The file may change between stat and reading, so the bytes actually read are measured and
  // hashed again.
  if (bytes.length > MAX_LUT_BYTES || sha256(bytes) !== lutAssetSha256) {
    throw new Error(IDENTITY_MISMATCH);
  }
  return validateCubeData(bytes.toString('utf8'));
}
