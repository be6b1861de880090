// How a finished file of an action comes into the project: its names, its place, and where it came from.
import type { AssetImportItem, AssetsImported } from '../../../config/contracts/asset-operations.ts';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaTransformOutput } from '../../../config/contracts/media/media-transform.ts';
import { MAX_COORDINATE } from '../../../config/contracts/values/place.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import type { PlannedOutput } from '../transform/media-action.ts';
import type { ImportingRepository } from './importing-repository.ts';

export const USUAL_POSITION: Point = { x: 640, y: 120 };
const DISTANCE = 260;

export function identityOf(stem: string, index: number, { kind }: PlannedOutput) {
  const name = index === 0 ? stem : `${stem}_${index}`;
  return { assetId: `asset:transform_${name}`, nodeId: `transform_${kind}_${name}` };
}

/** Below the one before it; the store looks for a free place from there. */
export function anchorOf(position: unknown, index: number): Point {
  const { x, y } = { ...USUAL_POSITION, ...(position as Partial<Point> | undefined) };
  const finite = (value: unknown, otherwise: number) =>
    Number.isFinite(Number(value)) ? Number(value) : otherwise;
  // A place out there is no reason to lose the work.
  const onCanvas = (at: number) => Math.min(MAX_COORDINATE, Math.max(-MAX_COORDINATE, at));
  return {
    x: onCanvas(finite(x, USUAL_POSITION.x)),
    y: onCanvas(finite(y, USUAL_POSITION.y) + DISTANCE * index),
  };
}

/** An asset may be called like its file. */
const MEDIA_ENDING = /\.(?:mp4|m4v|mov|webm|mkv|avi|png|jpe?g|webp|avif|bmp|gif|wav|mp3|m4a|ogg|flac)$/i;

export const labelOf = (base: string, { suffix, named = suffix, extension }: PlannedOutput): string =>
  `${base.replace(MEDIA_ENDING, '')}-${named}${extension}`;

/** What players and cards need to know of what plays. */
export async function playingTime(
  probe: Pick<MediaProbeService, 'probe'>,
  file: string,
): Promise<JsonObject> {
  const { duration, width, height, codec } = await probe.probe(file);
  return { duration, ...(width && { width }), ...(height && { height }), ...(codec && { codec }) };
}

/** The members that every result has, however it was saved. */
export async function outputEntry(
  { repository, projectId }: { repository: ImportingRepository; projectId: string },
  { mimeType, kind, suffix, provenance }: PlannedOutput,
  { nodeId, assetId: planned, attachOnly }: Pick<AssetImportItem, 'nodeId' | 'assetId' | 'attachOnly'>,
  { placements, revision, ledgerId }: AssetsImported,
): Promise<MediaTransformOutput> {
  // The project may have had the same content under another id.
  const assetId = placements.find((placement) => placement.nodeId === nodeId)?.assetId ?? String(planned);
  // It is saved by now: that its path can't be told must not look like a failure.
  const asset = await repository.getAsset(projectId, assetId).catch(() => undefined);
  return {
    assetId,
    ...(attachOnly ? { attachment: true as const } : { nodeId }),
    ...((provenance?.internalImageProcessingEvidence === true ||
      provenance?.internalForegroundMask === true) && { internalImageProcessingEvidence: true as const }),
    outputPath: String(asset?.artifactPath ?? ''),
    revision,
    ledgerId,
    mimeType,
    kind,
    role: suffix,
  };
}
