// Hands a picture to a program or model that finds its subject or takes it apart. That it was asked is written down before, so
// that nobody asks twice when the answer is lost.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { ImageProcessingRecipe } from '../../../../config/contracts/media/image-processing/recipe.ts';
import { atomicFile } from '../../../files/atomic-file.ts';
import { errorCode } from '../../../files/error-code.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { type ImageProcessingAttachment, imageProcessingAttachments } from './attachments.ts';
import type { LayersRequest, MaskReceipt, PictureSize } from './operation-adapter.ts';
import type { ChosenBackend } from './operation-backends.ts';
import type { ImageProcessingRequest } from './processing-request.ts';

export const DISPATCH_FILE = 'external-mask-dispatch.json';

export interface ExternalMaskDispatch {
  readonly backendId: string;
  readonly sourceSha256: string;
  readonly status: 'started' | 'completed' | 'no-match';
  readonly outputKind?: 'source-layers';
  readonly startedAt: number;
  readonly completedAt?: number;
  readonly output?: string;
  readonly outputs?: readonly string[];
}

/** What a failed step leaves for whoever looks at it: it must not be run again. */
export type DispatchedError = Error & { retryGeneration?: false; externalMaskDispatch?: string };

interface Stage {
  readonly request: ImageProcessingRequest;
  readonly recipe: ImageProcessingRecipe;
  readonly managedRoot: string;
  readonly sourceSha256: string;
  readonly dimensions: PictureSize;
  /** The picture as people see it, as a PNG. */
  readonly source: string;
}

interface Dispatched {
  /** For the job of the picture program. */
  readonly fields?: JsonObject;
  readonly attachments?: readonly ImageProcessingAttachment[];
}

const LAYER_EVIDENCE = [
  { file: 'element-layers-job.json', role: 'element-layer-job', mimeType: 'application/json' },
  { file: 'element-layers-execution.json', role: 'element-layer-execution', mimeType: 'application/json' },
  { file: 'element-grounding.json', role: 'element-grounding', mimeType: 'application/json' },
];

export async function dispatchLayers(chosen: ChosenBackend, stage: Stage): Promise<Dispatched> {
  const { adapter, declaration } = chosen;
  const { request, dimensions } = stage;
  if (!adapter?.prepareLayers) {
    throw failure('element_tool_missing');
  }
  const receipt = await beginDispatch(chosen, stage, { outputKind: 'source-layers' });
  return receipt.keptOnFailure(async () => {
    request.onProgress?.(10, 'element-layers');
    // The layers are of the copy that the adapter is given.
    const { sha256 } = await hashInBlocks(stage.source);
    const answer = await adapter.prepareLayers!({
      ...commonRequest(chosen, stage),
      sourceSha256: sha256,
    }).catch(async (error: unknown) => {
      if (errorCode(error) === 'IMAGE_LAYER_NO_MATCH') {
        await receipt.write({ status: 'no-match', completedAt: Date.now(), outputs: [] });
      }
      throw error;
    });
    if (Boolean(answer.reconstructed) === declaration.preservesSourceRgb) {
      throw new Error('IMAGE_LAYER_OUTPUT_CONTRACT_MISMATCH');
    }
    const { attachments: given = LAYER_EVIDENCE, ...elementLayers } = answer;
    const { width, height } = dimensions;
    const attachments = await imageProcessingAttachments(given, request.workDir, width, height);
    const outputs = listOf(answer.layers).map((layer) => String(objectOf(layer).file));
    await receipt.write({ status: 'completed', completedAt: Date.now(), outputs });
    return { fields: { elementLayers }, attachments };
  });
}

/** Nothing for a model that the picture program runs itself. */
export async function dispatchMask(chosen: ChosenBackend, stage: Stage): Promise<Dispatched> {
  const { adapter, declaration } = chosen;
  const { request, sourceSha256, dimensions } = stage;
  if (!adapter?.prepareMask) return {};
  if (request.signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
  const receipt = await beginDispatch(chosen, stage);
  return receipt.keptOnFailure(async () => {
    const output = join(request.workDir, 'selection-alpha.png');
    const answer = await adapter.prepareMask!({
      ...commonRequest(chosen, stage),
      sourceSha256,
      output,
      ...(request.maskSource && { maskSource: request.maskSource }),
    });
    if (!isMaskOf(answer, output)) throw new Error('IMAGE_OPERATION_MASK_RECEIPT_INVALID');
    const { attachments: given, ...mask } = answer;
    const { width, height } = dimensions;
    const attachments = await imageProcessingAttachments(given, request.workDir, width, height);
    await receipt.write({ status: 'completed', completedAt: Date.now(), output });
    return { fields: { externalMask: { ...mask, backendId: declaration.id } }, attachments };
  });
}

function commonRequest(
  { declaration }: ChosenBackend,
  { request, recipe, managedRoot, dimensions, source }: Stage,
): Omit<LayersRequest, 'sourceSha256'> {
  const { workDir, signal } = request;
  return {
    source,
    dimensions,
    workDir,
    settings: recipe,
    managedRoot,
    declaration,
    ...(signal && { signal }),
  };
}

const isMaskOf = ({ path, channel, method, preprocessingVersion }: MaskReceipt, output: string): boolean =>
  path === output &&
  (channel === 'alpha' || channel === 'luminance') &&
  isNonEmptyText(method) &&
  isNonEmptyText(preprocessingVersion);

async function beginDispatch(
  { declaration }: ChosenBackend,
  { request: { workDir }, sourceSha256 }: Stage,
  more: Pick<ExternalMaskDispatch, 'outputKind'> = {},
) {
  const file = join(workDir, DISPATCH_FILE);
  const begun: ExternalMaskDispatch = {
    backendId: declaration.id,
    sourceSha256,
    status: 'started',
    ...more,
    startedAt: Date.now(),
  };
  await writeFile(file, JSON.stringify(begun), { flag: 'wx' });
  return {
    write: (change: Partial<ExternalMaskDispatch>) =>
      atomicFile(file, JSON.stringify({ ...begun, ...change })),
    async keptOnFailure<Result>(work: () => Promise<Result>): Promise<Result> {
      try {
        return await work();
      } catch (thrown) {
        const error = thrown instanceof Error ? thrown : new Error(String(thrown));
        throw Object.assign(error, { retryGeneration: false, externalMaskDispatch: file });
      }
    },
  };
}
