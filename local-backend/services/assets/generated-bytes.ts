// Media that a cloud service or a page has made, on its way into a project: one asset and one node, or a kept file.
import { randomUUID } from 'node:crypto';
import {
  audioOutputBinding,
  isAudioGenerationRecipe,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { MAX_ASSET_BYTES } from '../../../config/contracts/cloud-media/answer-sizes.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { requirePayload, requireProjectId } from '../../../config/contracts/identifiers.ts';
import { isNonBlank, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { GeneratedBytes } from '../../../config/contracts/models/adapter-requests.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import {
  createGeneratedOutputSettlement,
  type GeneratedOutputContext,
  recoverableGeneratedOutputFailure,
} from '../../media/settlement/generated-output.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { dialogueMixMetadata } from './dialogue-mix.ts';
import { createProviderTaskSettlement } from './provider-task-settlement.ts';

/**
 * For bytes without a usable task id. Those of a task may be as large as MAX_ASSET_BYTES.
 */
const MAX_BYTES = 25 * 1024 ** 2;
const MAX_TASK_ID = 512;
/** On the screen in its user's language. */
const PART_ALONE = '只有画好的部分';
/**
 * Node's decoder doesn't throw on characters outside the alphabet, so the text has to be checked
 * before it. An empty text matches and is refused later by its length.
 */
const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/;

export interface GeneratedBytesContext extends Pick<GeneratedOutputContext, 'mediaProbe'> {
  readonly storage: Pick<ProjectFileStorage, 'roots' | 'resolveAsset'>;
}

/**
 * Both helpers are made once for all calls. The settlement of tasks remembers which deliveries are
 * running, and one made anew for each call couldn't join two that arrive together.
 */
export function createGeneratedBytesImport(
  repository: ProjectStoreManager,
  { storage, mediaProbe }: GeneratedBytesContext,
) {
  const settlement = createGeneratedOutputSettlement({ repository, storage, mediaProbe });
  const settleProviderTask = createProviderTaskSettlement(repository, storage);

  return async function materializeGeneratedBytes(request: unknown) {
    const payload = requirePayload(request) as unknown as GeneratedBytes & JsonObject;
    const projectId = requireProjectId(payload.projectId);
    const { kind, providerId, modelId, canvasId, expectedRevision, position } = payload;
    if (kind !== 'image' && kind !== 'video' && kind !== 'audio')
      throw failure('GENERATED_MEDIA_TARGET_INVALID');
    const sourceNodeId = textOf(payload.sourceNodeId);
    // An id that is unfit isn't refused but treated as absent: the lower size limit then applies,
    // and the delivery gets no receipt.
    const taskId = isTaskId(payload.providerTaskId) ? payload.providerTaskId : undefined;
    const bytes = decoded(payload.base64, taskId === undefined ? MAX_BYTES : MAX_ASSET_BYTES);
    const { operation = 'legacy', outputBinding: declared } = payload;
    // A video keeps its declared binding only if that is 'replace-source'; any other is dropped.
    // Pictures get none, and sounds have a rule of their own.
    const isIntoShot = kind === 'video' && declared === 'replace-source';
    const ofVideo = isIntoShot ? declared : undefined;
    const outputBinding = kind === 'audio' ? audioOutputBinding(operation, declared) : ofVideo;
    // One random id names the asset, the node and the output file. When there is a receipt, its
    // asset and node ids take precedence, because they must come out the same on each delivery.
    const uuid = randomUUID();
    const digits = uuid.replaceAll('-', '');
    const assetId = `asset:provider_${digits}`;
    const isMix = payload.audioDialogueMix !== undefined;
    const getAsset = (id: string, asset: string) => repository.getAsset(id, asset);
    const { resolveAsset } = storage;
    // Runs before the settlement, so a mix or recovery that doesn't fit is refused before anything
    // is stored.
    const outputMetadata = isMix
      ? await dialogueMixMetadata({ payload, bytes, assetId, outputBinding, taskId, getAsset, resolveAsset })
      : metadataOf(payload, taskId, sourceNodeId, outputBinding);

    try {
      // The callback gets a receipt only if the task and its node are known. It isn't called at
      // all when the same output was stored before; the earlier result is answered then.
      return await settleProviderTask(
        {
          projectId,
          canvasId,
          taskId,
          providerId,
          modelId,
          kind,
          bytes,
          taskSourceNodeId: textOf(payload.providerTaskSourceNodeId),
        },
        (receipt) =>
          settlement.settle({
            projectId,
            canvasId: receipt?.canvasId ?? canvasId,
            expectedRevision,
            sourceNodeId,
            bytes,
            kind,
            operation: payload.operation,
            outputBinding,
            generationRecipe: payload.generationRecipe,
            ...(outputMetadata && { outputMetadata }),
            // A task is found again by its own asset, also where another task made the very same bytes.
            forceCopy: isMix || receipt !== undefined,
            outputName: `generated-provider-${uuid}`,
            assetId: receipt?.assetId ?? assetId,
            nodeId: receipt?.nodeId ?? `provider_${kind}_${digits}`,
            position,
            ...(payload.isPartAlone && { label: PART_ALONE }),
            provenance: {
              source: 'provider-direct',
              providerId,
              modelId,
              ...(taskId !== undefined && { taskId }),
              ...(sourceNodeId !== '' && { sourceNodeId }),
              ...receipt?.provenance,
            },
          }),
      );
    } catch (error) {
      // Some failures carry a result that can still be recovered, and the caller gets it as an
      // ordinary answer. The rest are thrown on, as are the refusals from the checks above, which
      // lie outside this try.
      const kept = recoverableGeneratedOutputFailure(error);
      if (kept) return kept;
      throw error;
    }
  };
}

function decoded(base64: unknown, maxBytes: number): Buffer {
  const text = textOf(base64);
  // A text that is too long isn't decoded to find that out.
  const isWithin = text.length <= Math.ceil(maxBytes / 3) * 4 && BASE64.test(text);
  const bytes = Buffer.from(isWithin ? text : '', 'base64');
  // The limit on the text is rounded up to whole groups of four: for 25 MiB it is 34,952,536
  // characters, which can decode to 26,214,402 bytes, two too many. So the bytes are measured
  // again. Missing, malformed and overlong texts all arrive here as zero bytes.
  if (bytes.length === 0 || bytes.length > maxBytes) throw failure('GENERATED_MEDIA_SIZE_INVALID');
  return bytes;
}

/**
 * Blank ids, those over 512 characters and those with a line break or a null character don't count
 * as a task.
 */
const isTaskId = (value: unknown): value is string =>
  isNonBlank(value) && value.length <= MAX_TASK_ID && !/[\0\r\n]/.test(value);

/** By what a sound was made, or that nobody knows any more. */
function metadataOf(
  { kind, generationRecipe: recipe, generationParametersUnknown }: GeneratedBytes,
  taskId: string | undefined,
  sourceNodeId: string,
  outputBinding: string | undefined,
): JsonObject | undefined {
  const hasRecipe = isAudioGenerationRecipe(recipe);
  if (generationParametersUnknown === true) {
    const isRecovery = kind === 'audio' && outputBinding === 'derive' && sourceNodeId === '';
    // Unknown parameters are accepted only for a derived sound without a source node that a task
    // can be named for. A recipe beside them would contradict the claim, so it is refused too.
    if (!isRecovery || hasRecipe || taskId === undefined) {
      throw failure('AUDIO_PROVIDER_RECOVERY_BINDING_INVALID');
    }
    return { generationParametersUnknown: true, title: '恢复音频（原参数未知）' };
  }
  // The recipe is kept only for the sound of a task. For everything else undefined is returned,
  // and the settlement then gets no outputMetadata key.
  return kind === 'audio' && taskId !== undefined && hasRecipe ? { generationRecipe: recipe } : undefined;
}
