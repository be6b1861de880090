// Saves the results of an action one after another, each beside the source node. What was saved stays when a later one
// fails.
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type {
  MediaTransformOutput,
  MediaTransformResult,
} from '../../../config/contracts/media/media-transform.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { MediaTransformPlan, SourceMedia } from '../transform/media-action.ts';
import { type FreshWriteContext, writeFresh } from './fresh-write.ts';
import { anchorOf, identityOf, labelOf, outputEntry, playingTime } from './import-items.ts';
import type { ImportingRepository } from './importing-repository.ts';

/**
 * The plans must hold at least one entry, because settleEach takes the first and the last output
 * without checking that they exist.
 */
export interface SettlementOfEach extends FreshWriteContext {
  repository: ImportingRepository;
  plans: readonly MediaTransformPlan[];
  mediaProbe: MediaProbeService;
  actionId: string;
  source: SourceMedia;
  sourceNodeId: string;
  position: unknown;
  stem: string;
  /** Given when the results keep a record of what made them. */
  recordedSettings?: JsonObject;
  /**
   * Called after each successful save with the number of files saved so far: 1, then 2, then 3.
   * The file that fails is not reported.
   */
  onSaved(count: number): void;
}

const KIND_LABELS: Readonly<Record<string, string>> = { audio: '音频', image: '图片', video: '视频' };
const LONGEST_KEPT_TEXT = 256;

/**
 * Each plan is settled before the next begins, so outputs keep the order of the plans. If the
 * third of four rejects, the whole call rejects, the fourth is not tried, and the last number
 * given to onSaved is 2.
 */
export async function settleEach(settlement: SettlementOfEach): Promise<MediaTransformResult> {
  const outputs: MediaTransformOutput[] = [];
  for (const [index, plan] of settlement.plans.entries()) {
    outputs.push(await settled(settlement, plan, index));
    settlement.onSaved(index + 1);
  }
  // Each save is its own change of the project, so the first output carries an outdated revision.
  // The answer takes its asset fields from the first output but revision and ledgerId from the
  // last, which stand for the state after all saves.
  const [first, last] = [outputs[0]!, outputs.at(-1)!];
  const { revision, ledgerId } = last;
  const { actionId } = settlement;
  return { ok: true, backend: 'native-runtime', actionId, ...first, revision, ledgerId, outputs };
}

async function settled(
  settlement: SettlementOfEach,
  plan: MediaTransformPlan,
  index: number,
): Promise<MediaTransformOutput> {
  const { repository, projectId, actionId, source, sourceNodeId, mediaProbe } = settlement;
  const { asset } = source;
  const identity = identityOf(settlement.stem, index, plan);
  // Only pictures are measured here, so a transform record also exists only for pictures, and only
  // when recordedSettings was given.
  const size = plan.kind === 'image' ? await pictureSize(mediaProbe, plan.output) : undefined;
  const transform = size && transformRecord(settlement, size);
  // The track is copied from the source only when the plan asks for it and the source has one. Its
  // ownerVideoId is then set to the new asset, while its other fields stay as they were.
  const subtitles = plan.keepsSubtitles && isObject(asset.subtitleTrack) && asset.subtitleTrack;
  const plays = plan.kind === 'video' || plan.kind === 'audio';
  // The order of the spreads matters: plan.provenance may replace the provenance fields above it,
  // but not nativeTransform, which comes after it.
  const item = {
    ...identity,
    kind: plan.kind,
    sourcePath: plan.output,
    sourceNodeId,
    position: anchorOf(settlement.position, index),
    label: labelOf(asset.label || KIND_LABELS[String(asset.kind)]!, plan),
    metadata: {
      mimeType: plan.mimeType,
      ...(subtitles && { subtitleTrack: { ...subtitles, ownerVideoId: identity.assetId } }),
      provenance: {
        source: 'local-media-transform',
        actionId,
        sourceAssetId: asset.assetId,
        outputRole: plan.suffix,
        ...plan.provenance,
        ...(transform && { nativeTransform: transform }),
      },
      ...size,
      ...(plays && (await playingTime(mediaProbe, plan.output))),
    },
  };
  const answer = await writeFresh(settlement, ({ revision }) =>
    repository.importAssets(projectId, {
      items: [item],
      expectedRevision: revision,
      onAnyRevision: true,
      isStep: true,
    }),
  );
  // The message of the error is its code. A conflict gets a code of its own, any other error keeps
  // the store's text, and the general code stands in only when that text is empty.
  if (!answer.ok) {
    const isConflict = answer.error === 'revision_conflict';
    throw new Error(
      isConflict ? 'MEDIA_TRANSFORM_REVISION_CONFLICT' : answer.error || 'MEDIA_TRANSFORM_IMPORT_FAILED',
    );
  }
  const entry = await outputEntry(settlement, plan, identity, answer);
  return transform ? { ...entry, transform } : entry;
}

/** The picture can be traced back to exactly what was set, on exactly which picture. */
function transformRecord(
  { recordedSettings, actionId, source }: SettlementOfEach,
  outputDimensions: JsonObject,
): JsonObject | undefined {
  if (!recordedSettings) return undefined;
  const { asset }: { asset: ProjectAsset } = source;
  // sourceDimensions is left out when the width of the source is missing or zero.
  return {
    schema: 'fabrio.native-image-transform.v1',
    actionId,
    settings: withoutLongTexts(recordedSettings),
    sourceAssetId: asset.assetId,
    sourceSha256: asset.sha256,
    ...(source.width && { sourceDimensions: { width: source.width, height: source.height } }),
    outputDimensions,
  };
}

/** Its card has this shape from the first moment. */
async function pictureSize(probe: MediaProbeService, file: string): Promise<JsonObject> {
  const { width, height } = await probe.inspect(file, 'image');
  return { width, height };
}

function withoutLongTexts(settings: JsonObject): JsonObject {
  // A text of 300 characters becomes its hash and chars: 300, while one of exactly 256 stays as it
  // is. Only values directly in the settings are shortened; a long text inside a nested object or
  // list is kept whole.
  const shortened = (value: unknown): unknown => {
    if (typeof value !== 'string' || value.length <= LONGEST_KEPT_TEXT) return value;
    return { sha256: sha256(value), chars: value.length };
  };
  return Object.fromEntries(Object.entries(settings).map(([key, value]) => [key, shortened(value)]));
}
