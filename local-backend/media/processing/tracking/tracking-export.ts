// Takes what was followed through a video to other programs. Nothing is followed again: it is all in the saved data.
import { open, writeFile } from 'node:fs/promises';
import { failure } from '../../../../config/contracts/failure.ts';
import { isDigest, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import type { ActionRun, MediaTransformPlan } from '../../transform/media-action.ts';
import { CORNER_PIN_FORMATS, type TrackingDocument, trackingExportDocuments } from './export-documents.ts';
import { validateTrackingTrace } from './tracking-trace.ts';

/**
 * The text may also be bytes, because the JSON export passes on the tracking data exactly as it
 * was read.
 */
type Exported = Omit<TrackingDocument, 'text'> & { readonly text: string | Uint8Array };
/**
 * The sha256 here is measured from the file's bytes, so the same file can be compared with it
 * again at the end.
 */
interface Stored {
  readonly asset: ProjectAsset;
  readonly file: string;
  readonly sha256: string;
}

/**
 * The first entry is the default when the settings name no format.
 */
const FORMATS: readonly string[] = [...CORNER_PIN_FORMATS, 'mocha-sfx', 'json'];
/**
 * In bytes: 33,554,432. Tracking data is held in memory as a whole, so its size is limited before
 * it is read.
 */
const LARGEST = 32 * 1024 * 1024;
const ACTION = 'video.track-composite';
const ORIGINAL_CHANGED = 'tracked_film_exchanged';

/**
 * Needs three things that belong together: the composite, the video it was made from and the
 * tracking data. They are verified first, then the documents are written, and then the three files
 * are hashed again before the plans are returned.
 */
export async function trackingExportPlans(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, signal, place } = run;
  const format = textOf(settings.trackingExportFormat) || FORMATS[0]!;
  if (!FORMATS.includes(format)) throw failure('tracking_export_format_unsupported');
  const composite = await readComposite(source);
  const original = await readOriginal(run);
  const data = await readTrackingData(run);
  // The trace must carry the same source and recipe hashes as the composite's provenance,
  // otherwise it describes another run.
  const trace = validateTrackingTrace(data.trace, objectOf(source.asset.provenance));
  const whole = {
    text: data.bytes,
    extension: '.json',
    mimeType: 'application/json',
    suffix: 'tracking-data',
  };
  // For 'json' the bytes go out unchanged, so the exported file has the same digest as the
  // tracking data. The other formats are built from the validated trace.
  const documents: readonly Exported[] =
    format === 'json' ? [whole] : trackingExportDocuments(trace, original.file, format)[format]!;

  const plans: MediaTransformPlan[] = [];
  // The text goes into the file and targetId into the provenance. What remains of the document is
  // spread into the plan. Names count from 1: the first is tracking-export-1.
  for (const [index, { text, targetId, ...document }] of documents.entries()) {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const output = place(`tracking-export-${index + 1}${document.extension}`);
    // With 'wx' the write fails when the file exists already, so an earlier export is not
    // overwritten.
    await writeFile(output, text, { flag: 'wx', signal });
    plans.push({
      kind: 'file',
      prepared: true,
      output,
      ...document,
      provenance: {
        sourceSha256: composite.sha256,
        trackingOriginalAssetId: original.asset.assetId,
        trackingOriginalSha256: original.sha256,
        trackingDataAssetId: data.asset.assetId,
        trackingDataSha256: data.sha256,
        recipeSha256: trace.recipeSha256,
        trackingExportFormat: format,
        ...(targetId !== undefined && { trackingTargetId: targetId }),
      },
    });
  }
  // The provenance above names these three hashes. If a file changed while the documents were
  // written, no plan is returned.
  for (const { file, sha256: before } of [composite, original, data]) {
    if ((await hashInBlocks(file)).sha256 !== before) {
      throw failure('tracking_export_changed_meanwhile');
    }
  }
  return plans;
}

/**
 * Accepts a film only when its provenance says that the tracking action made it and holds both
 * digests, since the other two readers search by these. Its bytes must still match the asset's
 * recorded hash.
 */
async function readComposite({ asset, file }: ActionRun['source']): Promise<Stored> {
  const { actionId, sourceSha256, recipeSha256 } = objectOf(asset.provenance);
  if (actionId !== ACTION || !isDigest(sourceSha256) || !isDigest(recipeSha256)) {
    throw failure('tracking_export_film_untracked');
  }
  const { sha256: digest } = await hashInBlocks(file);
  if (asset.sha256 !== digest) throw failure('tracking_export_film_changed');
  return { asset, file, sha256: digest };
}

/**
 * Finds the tracked video through the composite's provenance. The recorded hash is compared first,
 * which shows an exchanged asset without reading it, and then the bytes themselves.
 */
async function readOriginal({ source, readAsset }: ActionRun): Promise<Stored> {
  const { sourceAssetId, sourceSha256 } = objectOf(source.asset.provenance);
  const found = await readAsset(textOf(sourceAssetId));
  if (found?.asset.kind !== 'video' || found.asset.sha256 !== sourceSha256) throw failure(ORIGINAL_CHANGED);
  const { sha256: digest } = await hashInBlocks(found.file);
  if (digest !== sourceSha256) throw failure('tracked_film_changed');
  return { ...found, sha256: digest };
}

/**
 * The tracking data is not linked from the composite. It is found as the file asset of the same
 * action whose source asset, source hash and recipe hash equal the composite's.
 */
async function readTrackingData({ source, readAsset, listAssets, signal }: ActionRun) {
  const of = objectOf(source.asset.provenance);
  const matches = (await listAssets()).filter(({ kind, tombstoned, available, provenance }) => {
    const { actionId, outputRole, ...from } = objectOf(provenance);
    return (
      kind === 'file' &&
      !tombstoned &&
      available === true &&
      actionId === ACTION &&
      outputRole === 'tracking-data' &&
      ['sourceAssetId', 'sourceSha256', 'recipeSha256'].every((field) => from[field] === of[field])
    );
  });
  const found = matches[0] && (await readAsset(matches[0].assetId));
  // Several matches are fine as long as they share one hash, as when the same tracking was saved
  // twice. The first is then as good as the others. Matches with different hashes are refused,
  // because nothing tells which is meant.
  if (!found || new Set(matches.map((asset) => asset.sha256)).size !== 1) {
    throw failure('tracking_data_missing');
  }
  // Hashing and parsing use the same buffer, so what is verified is exactly what is exported.
  const bytes = await readWhole(found.file, Number(found.asset.size), signal);
  const digest = sha256(bytes);
  if (digest !== found.asset.sha256) throw failure('tracking_data_changed');
  let trace: unknown;
  try {
    trace = JSON.parse(bytes.toString('utf8'));
  } catch {
    throw failure('tracking_data_damaged');
  }
  return { ...found, sha256: digest, bytes, trace };
}

/**
 * Reads a file whose size is known beforehand and fails if it is shorter, longer or changes length
 * while being read. Sizes below 2 are refused, since even an empty JSON object takes two bytes.
 */
async function readWhole(path: string, size: number, signal?: AbortSignal): Promise<Buffer> {
  const file = await open(path);
  try {
    const found = await file.stat();
    if (!found.isFile() || found.size !== size || size < 2 || size > LARGEST) {
      throw failure('tracking_data_too_large');
    }
    // The spare byte reveals a file that has grown. For a size of 100 the buffer holds 101: if
    // more bytes have arrived, filled reaches 101, the loop ends and the comparison with 100
    // fails.
    const buffer = Buffer.alloc(size + 1);
    let filled = 0;
    // One read may return fewer bytes than were asked for, so reading goes on until the end of the
    // file or the spare byte is reached.
    for (;;) {
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      const { bytesRead } = await file.read(buffer, filled, buffer.length - filled, filled);
      filled += bytesRead;
      if (bytesRead === 0 || filled > size) break;
    }
    if (filled !== size) throw failure('tracking_data_size_changed');
    return buffer.subarray(0, size);
  } finally {
    await file.close();
  }
}
