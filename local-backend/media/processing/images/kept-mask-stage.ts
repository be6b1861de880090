// What is kept of a picture that was handed to a program or model, and what is known of how that ended. Nobody asks it again by
// himself.
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isObject, objectOf } from '../../../../config/contracts/json-values.ts';
import type { MediaTransformRecovery } from '../../../../config/contracts/media/media-transform.ts';
import { errorCode } from '../../../files/error-code.ts';
import { isFile, smallJsonOf } from '../../../files/path-facts.ts';
import { RECOVERY_FILE } from '../../../files/work-folders.ts';
import { DISPATCH_FILE, type DispatchedError } from '../../runtimes/images/backend-dispatch.ts';
import { type KeptWorkError, SELECTION_INCOMPLETE } from '../../transform/transform-operations.ts';

interface MaskStage {
  readonly workDir: string;
  /** Of the picture that was handed over. */
  readonly sourceSha256: string;
  readonly projectId: string;
  readonly sourceNodeId: string;
  readonly sourceAssetId: string;
  readonly operationId?: string | undefined;
  readonly actionId: string;
}

const MAX_RECEIPT_BYTES = 4096;
const MOST_LISTED = 64;
const EVIDENCE = {
  'no-match': '语义定位已明确返回无匹配，未生成图层；原图及该次定位记录保留，不会自动重试。',
  completed:
    'External mask stage completed. Preserve its artifacts; repair only downstream composition/settlement after validating the same source and plan. Never rerun the model.',
  unknown:
    'External mask request was dispatched. Observe its retained receipt/output; never resubmit or switch backends after an unknown result.',
};

/** Nothing when nobody was asked. */
export async function keptMaskStage(
  stage: MaskStage,
  error?: KeptWorkError & DispatchedError,
): Promise<Partial<MediaTransformRecovery> | undefined> {
  const { workDir, sourceNodeId, sourceAssetId, operationId } = stage;
  const receipt = join(workDir, DISPATCH_FILE);
  const externalMaskDispatch = isFile(receipt) ? receipt : error?.externalMaskDispatch;
  if (externalMaskDispatch === undefined) return undefined;
  const entries = await readdir(workDir, { withFileTypes: true }).catch(() => []);
  const retainedStageFiles = entries
    .filter((entry) => entry.isFile())
    .slice(0, MOST_LISTED)
    .map(({ name }) => ({ path: join(workDir, name) }));
  const kept = { externalMaskDispatch, retainedStageFiles };
  const failed = objectOf(error?.nativeTransformFailure);
  if (failed.code === SELECTION_INCOMPLETE) {
    const nativeTransformFailure = {
      ...failed,
      ...(operationId && { operationId }),
      sourceNodeId,
      sourceAssetId,
    };
    return {
      ...kept,
      maskStageStatus: 'failed',
      stageEvidence: String(failed.message),
      ...(operationId && { operationId }),
      nativeTransformFailure,
    };
  }
  const status = stageStatus(receipt, stage.sourceSha256, error);
  return { ...kept, maskStageStatus: status, stageEvidence: EVIDENCE[status] };
}

function stageStatus(receipt: string, sourceSha256: string, error: unknown): keyof typeof EVIDENCE {
  const told = smallJsonOf(receipt, MAX_RECEIPT_BYTES);
  if (!isObject(told) || told.sourceSha256 !== sourceSha256) return 'unknown';
  if (told.status === 'completed') return 'completed';
  const foundNone = told.status === 'no-match' && errorCode(error) === 'IMAGE_LAYER_NO_MATCH';
  return foundNone ? 'no-match' : 'unknown';
}

/** The same error; when somebody was asked, with what is kept of it in the work folder. */
export async function withKeptMaskStage(thrown: unknown, stage: MaskStage): Promise<unknown> {
  const error = thrown as KeptWorkError;
  const kept = await keptMaskStage(stage, error);
  if (!kept) return thrown;
  const { workDir, sourceNodeId, sourceAssetId, projectId, actionId } = stage;
  const recovery: MediaTransformRecovery = {
    ...kept,
    retryGeneration: false,
    workDir,
    sourceNodeId,
    sourceAssetId,
    outputs: [],
  };
  const record = { ...recovery, projectId, actionId, failure: error.message };
  await writeFile(join(workDir, RECOVERY_FILE), JSON.stringify(record)).catch(() => {});
  const { nativeTransformFailure } = recovery;
  return Object.assign(error, {
    retryGeneration: false,
    recovery,
    ...(nativeTransformFailure && { nativeTransformFailure }),
  });
}
