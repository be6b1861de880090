// The road over the picture generation of the Codex command-line tool. The tool is asked once for each request; what it
// has made is brought back by the same operation, never by another one.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  isWholeNumber,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import {
  CODEX_SIDE,
  type CodexImageRequest,
  MAX_CODEX_REFERENCES,
} from '../../../config/contracts/media/codex-image.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import { ratioAskedFor } from '../../../config/contracts/values/aspect-ratio.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { imageActionSourceAssetId } from '../../media-actions/edits/action-source.ts';
import { generationPrompt } from '../executor/generation-prompt.ts';
import {
  type GenerationRoad,
  isMissingService,
  markNotSubmitted,
  markSubmitted,
  placeBeside,
} from '../executor/generation-run.ts';
import { codexImageGenerationError } from '../failures/generation-errors.ts';
import type { MediaGenerationResult } from '../generation-request.ts';
import { askedShape } from './asked-shape.ts';
import { receiptResult } from './generated-receipt.ts';

const BACKEND = 'codex-cli-native';
const PROVIDER = 'codex-cli-image';
const NATIVE_MODEL = 'codex-native-image';
/** With these the service refuses a request before it asks the tool. What happens later is told in an answer. */
const REFUSED =
  /^(?:CODEX_IMAGE_|MEDIA_(?:PROMPT|SOURCE)_|project_|file_reparse_|generated_output_|revision_conflict$)/;
/** The tool itself has said that there is no picture, and why. */
const ENDED =
  /^CODEX_IMAGE_(?:USAGE_LIMIT_|NON_IMAGE_TOOL_|NATIVE_(?:TOOL_FAILED|OUTPUT_MISSING)|CONTROL_MODEL_|TURN_(?:FAILED|INTERRUPTED)|CLI_|CONFIG_|ISOLATION_)/;

/**
 * Answers undefined for a route of another provider. Checks and input come first, then the
 * operation is marked as submitted and the tool is asked. Each failure after that goes one of two
 * ways: ended where no picture can come any more, failed where one may still exist and
 * recoverCodexImage can look for it under the operation id.
 */
export const codexImageRoad: GenerationRoad = async (run) => {
  const { backend, request, route, state, sourceNodeId } = run;
  if (route.providerId !== PROVIDER) return undefined;
  const { projectId, canvasId, node, kind, operation, onOperation } = request;
  if (kind !== 'image' || (operation !== 'generate' && operation !== 'edit')) throw invalidRoute();
  const edited = operation === 'edit' ? imageActionSourceAssetId(node) : undefined;
  if (operation === 'edit' && !edited) {
    const text =
      'MEDIA_SOURCE_ASSET_REQUIRED:请选择已有图片资产的节点作为编辑源；空白规划节点及参考连线不能代替被编辑图片。';
    throw failure('MEDIA_SOURCE_ASSET_REQUIRED', { text });
  }
  // The tool's own model is not looked up in the catalog; any other has to be offered there for
  // this operation.
  if (route.modelId !== NATIVE_MODEL) await requireModel(backend, route, operation);
  const { offers, codexImageGenerate, projectOpen } = backend;
  if (!offers('codexImageGenerate', 'projectOpen')) throw failure('CODEX_IMAGE_AUTHORITY_UNAVAILABLE');

  // Built before markSubmitted, as it throws on half a size. At that point there is nothing to
  // take back.
  const input = imageInput(node, edited);
  const operationId = randomUUID();
  // Kept in the state before the tool is asked, so that the operation can still be named if the
  // answer is lost.
  state.operationId = operationId;
  markSubmitted(run, route);
  // No progress is known on the way: it stands at 0 until success sets it to 100, and the display
  // is told that it is indeterminate.
  const tell = (status: string) =>
    onOperation?.({
      operationId,
      status,
      stage: 'codex-generating',
      progress: status === 'succeeded' ? 100 : 0,
      cancelable: false,
      indeterminate: true,
    });
  tell('running');
  // Unlike ended, this leaves the submitted mark and the operation id in the state, because the
  // operation may have made something.
  const failed = (...error: Parameters<typeof codexImageGenerationError>) => {
    tell('failed');
    return codexImageGenerationError(...error);
  };
  /** Nothing is under way, and nothing will come: whoever asks again gets a picture. */
  const ended = (error: unknown) => {
    tell('failed');
    markNotSubmitted(state);
    // Without the id nobody looks for a picture of an operation that has made none.
    delete state.operationId;
    return error;
  };
  // The revision is missing here on purpose: it is added for each try from the project as just
  // opened, while the operation id stays the same through all tries.
  const asked: Omit<CodexImageRequest, 'expectedRevision'> = {
    projectId,
    operationId,
    modelId: route.modelId,
    operation,
    input,
    ...(sourceNodeId && { sourceNodeId }),
    position: placeBeside(request),
  };
  // An answer that says what became of the picture is none to repeat, whatever has changed.
  const { receipt } = await onNewest(
    () =>
      projectOpen({ projectId, canvasId }).catch((error) => {
        // The project couldn't be opened, so the tool wasn't asked in this try, and the operation
        // is closed here.
        throw ended(error);
      }),
    async ({ revision: expectedRevision }) => ({
      receipt: await codexImageGenerate({ ...asked, expectedRevision }),
    }),
  ).catch((error) => {
    const isRefused = isMissingService(error) || REFUSED.test(failureOf(error).code);
    // An error from opening the project has already passed through ended, which took the mark
    // back. It is handed on as it is, so that the failure isn't told twice.
    if (state.phase !== 'submitted') throw error;
    if (isRefused) throw ended(error);
    // Neither refused nor answered: the tool may be at work or done. The error carries the
    // operation id, with which the result can be fetched later.
    throw failed('CODEX_IMAGE_HOST_RESPONSE_UNCONFIRMED', { operationId });
  });
  if (!receipt.ok) {
    const { errorCode = 'CODEX_IMAGE_FAILED', recoverableOutputPath, operationRecordPath } = receipt;
    // Both conditions count. CODEX_IMAGE_TURN_FAILED without a file ends the operation; with a
    // recoverable path it goes on to failed, since there is still something to bring back. The
    // default code CODEX_IMAGE_FAILED doesn't match ENDED and so stays recoverable too.
    if (!recoverableOutputPath && ENDED.test(errorCode)) throw ended(failure(errorCode));
    const told = {
      operationId: receipt.operationId ?? operationId,
      recoverableOutputPath,
      operationRecordPath,
    };
    throw failed(errorCode, told);
  }
  const { assetId, nodeId, outputPath, ledgerId } = receipt;
  // A receipt may say ok and still lack the asset, the node, the path or the ledger entry. It
  // isn't passed on as a success then, but the path, if there is one, is kept in the error.
  if (!assetId || !nodeId || !outputPath || !isWholeNumber(ledgerId)) {
    throw failed('CODEX_IMAGE_ASSET_RECEIPT_INVALID', { operationId, recoverableOutputPath: outputPath });
  }
  tell('succeeded');
  return { ...receiptResult(BACKEND, receipt), ...withoutAbsent({ response: receipt.native }) };
};

/** Brings back what an earlier operation of the node has made; the tool isn't run again. */
export async function recoverCodexImage(
  backend: Pick<LocalBackend, 'offers' | 'codexImageRecover' | 'projectOpen'>,
  projectId: string,
  node: CanvasNode,
): Promise<MediaGenerationResult> {
  const operationId = codexOperationOf(node);
  const { offers, codexImageRecover, projectOpen } = backend;
  // Without an operation id there is nothing to ask for, so this is refused in the same way as a
  // missing service.
  if (!operationId || !offers('codexImageRecover', 'projectOpen')) {
    throw withFields('CODEX_IMAGE_RECOVERY_AUTHORITY_UNAVAILABLE', { operationId });
  }
  const { revision } = await projectOpen({ projectId });
  // Asks under the old operation id and names the node as the source; no prompt and no pictures
  // are sent.
  const receipt = await codexImageRecover({
    projectId,
    expectedRevision: revision,
    sourceNodeId: node.id,
    operationId,
  });
  if (!receipt.ok) {
    const { errorCode = 'CODEX_IMAGE_RECOVERY_FAILED', recoverableOutputPath, operationRecordPath } = receipt;
    throw withFields(errorCode, { operationId, recoverableOutputPath, operationRecordPath });
  }
  return receiptResult(BACKEND, receipt);
}

/** Of the failure that the node keeps, else of the picture that it shows. */
export function codexOperationOf(node: Pick<CanvasNode, 'data'>): string | undefined {
  const { generationFailure, provenance } = dataOf(node);
  const { operationId, nodeFailure } = generationFailure ?? {};
  const isOwn = provenance?.source === 'codex-cli-native-image' && provenance.providerId === PROVIDER;
  // The first id that isn't empty wins. That of the shown picture counts only if its provenance
  // names this tool and this provider. The last step turns a false from that check into undefined.
  return operationId || nodeFailure?.operationId || (isOwn && provenance.operationId) || undefined;
}

async function requireModel(
  backend: LocalBackend,
  { modelId }: MediaRoute,
  operation: string,
): Promise<void> {
  const catalog = await backend.codexImageCatalog();
  // A card may hold an older name of a model, so the compatibility ids are searched as well.
  const model = catalog?.models.find(
    ({ id, compatibilityModelIds = [] }) => id === modelId || compatibilityModelIds.includes(modelId),
  );
  // Four things must hold: there is a catalog, the tool makes pictures at all, the model is
  // available, and it offers this very operation. A missing catalog counts as not offered.
  const isOffered =
    catalog?.nativeImageGeneration && model?.available && model.operations.includes(operation);
  if (!isOffered) throw invalidRoute();
}

function imageInput(node: CanvasNode, edited: string | undefined): CodexImageRequest['input'] {
  const data = askedShape(node, edited === undefined ? 'generate' : 'edit', { side: CODEX_SIDE });
  const [width, height] = [data.width, data.height].map((side) => (isFiniteNumber(side) ? side : undefined));
  // Both sides or neither: a width of 1024 without a height is refused, while no size at all is
  // allowed and is simply left out of the request.
  if ((width === undefined) !== (height === undefined)) {
    throw failure('MEDIA_SIZE_INCOMPLETE');
  }
  const connected = (data.connectedInputAssets ?? []).map(({ assetId }) => assetId);
  // The edited picture stands first and each asset is kept once. That is why the cut below, which
  // is made only while editing, can drop connected pictures but not the edited one. Without an
  // edited picture the list goes out at full length.
  const references = [...new Set([edited, ...connected].filter(isNonEmptyText))];
  const aspectRatio = ratioAskedFor(data);
  return {
    prompt: generationPrompt(data, 'image'),
    ...(aspectRatio && { aspectRatio }),
    ...(width !== undefined && height !== undefined && { width, height }),
    // What an edited picture was made from may still be connected.
    referenceAssetIds: edited ? references.slice(0, MAX_CODEX_REFERENCES) : references,
  };
}

const invalidRoute = () => failure('CODEX_IMAGE_ROUTE_INVALID');
const withFields = (code: string, fields: object) =>
  Object.assign(failure(code), withoutAbsent({ ...fields }));
