// Remembers how far each failed generation had come, and explains it to people and to agents: what exists, and what must
// not be done again.
import { isAudioGenerationRecipe } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { safeAgentFailureReason } from '../../../config/contracts/agents/public-failure-text.ts';
import { ORDER_UNCONFIRMED, PART_ALONE } from '../../../config/contracts/cloud-media/cloud-orders.ts';
import {
  GENERATION_IDENTITIES,
  type ModelNodeFailure,
  type ModelNodeIssue,
  modelNodeFailureCode,
} from '../../../config/contracts/comfy/model-node-failure.ts';
import { type Failure, failureOf, withTexts } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { StoredSelection } from '../../../config/contracts/models/product-selection.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { UNKNOWN_REMOTE_OUTCOMES } from '../../../config/contracts/remote/remote-node-actions.ts';
import { isUncertainImport } from '../../media/models/model-pictures.ts';
import type { GenerationRouteState, MediaGenerationRequest } from '../generation-request.ts';
import { CANCELLED_STATES, isGenerationError } from './generation-errors.ts';
import {
  comfyRunInstruction,
  nodeFailureInstruction,
  RECOVERY_INSTRUCTIONS,
} from './recovery-instructions.ts';

export type FailedRequest = Pick<
  MediaGenerationRequest,
  'projectId' | 'node' | 'kind' | 'operation' | 'route'
>;

export interface GenerationFailureIdentity {
  projectId: string;
  modelId: string;
  providerId?: string;
  workflowId?: string;
  productId?: string;
  kind: string;
  nodeFailure: ModelNodeFailure;
  /** Of a product's route. */
  selection?: StoredSelection;
  diagnostic: { code: string };
  reason: 'configuration-error';
}

/** What stays in the node, and what an agent gets as the result of its tool. */
export interface GenerationFailureDescription extends JsonObject {
  ok: false;
  code?: string;
  message?: string;
  /** "failed", "cancelled", "outcome-unknown", "recoverable-output", "submitted", or how far it had come. */
  status?: string;
  retryGeneration?: boolean;
  recoveryInstruction?: string;
  nodeFailure?: ModelNodeFailure;
}

const MAX_IDENTITY = 240;
const MAX_CODE = 160;
const MOST_ISSUES = 8;
const MOST_MESSAGES = 32;
const LONGEST_MESSAGE = 8192;
const MOST_CAUSES = 3;

const CREDENTIAL =
  /\b(?:credential_required|media_provider_(?:credential_required|credential_invalid|access_denied|http_401|http_403))\b/i;
const CREDENTIAL_CODES: Readonly<Record<string, string>> = {
  credential_required: 'media_provider_credential_required',
  media_provider_http_401: 'media_provider_credential_invalid',
  media_provider_http_403: 'media_provider_access_denied',
};

/** Nothing when the failure has another reason than the key of a cloud provider. */
export function mediaProviderCredentialError(given: unknown): { code: string; message: string } | undefined {
  const found = CREDENTIAL.exec(messageOf(given))?.[0].toLowerCase();
  if (found === undefined) return undefined;
  const code = CREDENTIAL_CODES[found] ?? found;
  return { code, message: messageFor(code, 'zh') };
}

export function createGenerationFailures() {
  const identities = new WeakMap<object, GenerationFailureIdentity>();
  /** For errors that came through a place which keeps nothing but their text. */
  const byMessage = new Map<string, ModelNodeFailure>();

  function explainGenerationFailure(error: unknown): GenerationFailureDescription | undefined {
    const identity = isThing(error) ? identities.get(error) : undefined;
    if (!identity) return undefined;
    const { nodeFailure, modelId, providerId } = identity;
    const [message, ...causes] = diagnosticTexts(error);
    return withoutAbsent<GenerationFailureDescription>({
      ok: false,
      code: nodeFailure.code,
      message: userMessage(error),
      reason: publicReason(error),
      diagnostic: message && { message, ...(causes.length > 0 && { causes }) },
      status: nodeFailure.phase,
      modelId,
      providerId,
      nodeFailure,
      retryGeneration: false,
      recoveryInstruction: nodeFailureInstruction(nodeFailure),
    });
  }

  return Object.freeze({
    explainGenerationFailure,

    /** The first phase that an error is recorded with stays. A cancellation is no failure. */
    recordGenerationFailure(
      request: FailedRequest,
      error: unknown,
      phase: GenerationRouteState['phase'],
    ): void {
      if (isCancellation(error) || (isThing(error) && identities.has(error))) return;
      const identity = identityOf(request, error, phase);
      if (error instanceof Error && error.message.length <= LONGEST_MESSAGE) {
        byMessage.delete(error.message);
        byMessage.set(error.message, identity.nodeFailure);
        const [oldest] = byMessage.keys();
        if (byMessage.size > MOST_MESSAGES && oldest !== undefined) byMessage.delete(oldest);
      }
      if (isThing(error)) identities.set(error, identity);
    },

    generationNodeFailure: (error: unknown): ModelNodeFailure | undefined =>
      (isThing(error) ? identities.get(error)?.nodeFailure : undefined) ?? byMessage.get(messageOf(error)),

    describeGenerationFailure(error: unknown): GenerationFailureDescription | undefined {
      const { retainedGenerationFailure } = fieldsOf(error);
      if (isObject(retainedGenerationFailure)) {
        return retainedGenerationFailure as unknown as GenerationFailureDescription;
      }
      const explained = explainGenerationFailure(error);
      const told = ownDescription(error);
      return told
        ? ({ ...explained, ok: false, ...withoutAbsent(told) } as GenerationFailureDescription)
        : explained;
    },
  });
}

export const {
  recordGenerationFailure,
  explainGenerationFailure,
  describeGenerationFailure,
  generationNodeFailure,
} = createGenerationFailures();

function identityOf(
  { projectId, node, kind, operation, route }: FailedRequest,
  error: unknown,
  phase: GenerationRouteState['phase'],
): GenerationFailureIdentity {
  const fields = fieldsOf(error);
  const code = mediaProviderCredentialError(error)?.code.toUpperCase() ?? modelNodeFailureCode(error);
  const requestId = textOf(objectOf(fields.detail).requestId).slice(0, MAX_IDENTITY);
  const issues = listOf(fields.issues).slice(0, MOST_ISSUES).map(receiptOfIssue);
  const { providerId, modelId = `node:${node.type}`, workflowId, productId } = route ?? {};
  const nodeFailure: ModelNodeFailure = {
    nodeId: node.id,
    operation,
    phase,
    code,
    ...Object.fromEntries(
      GENERATION_IDENTITIES.filter(
        (name) => fields[name] !== '' && isTextUpTo(fields[name], MAX_IDENTITY),
      ).map((name) => [name, fields[name]]),
    ),
    ...(requestId && { generationRequestId: requestId }),
    ...(issues.length > 0 && { issues }),
  };
  return {
    projectId,
    modelId,
    kind,
    nodeFailure,
    diagnostic: { code },
    reason: 'configuration-error',
    ...(providerId && { providerId }),
    ...(workflowId && { workflowId }),
    ...(productId && { productId, selection: dataOf(node).mediaProductSelection }),
  };
}

function receiptOfIssue(given: unknown): ModelNodeIssue {
  const { code, node_id, parameter } = objectOf(given);
  const nodeId = textOf(node_id).slice(0, MAX_IDENTITY).trim();
  const name = textOf(parameter).slice(0, MAX_CODE).trim();
  return {
    code: textOf(code).slice(0, MAX_CODE).trim() || 'unknown',
    ...(nodeId && { nodeId }),
    ...(name && { parameter: name }),
  };
}

/** It went wrong at work, so its card tells of it. What was refused before that, the card never heard of. */
export const wasBegun = (error: unknown): boolean => describeGenerationFailure(error) !== undefined;

/** Something may have been made, or still be: it must not be ordered again. */
export const isOutcomeOpen = (error: unknown): boolean =>
  ['outcome-unknown', 'submitted'].includes(describeGenerationFailure(error)?.status ?? '');

/** What the error itself tells; nothing for one that only its record explains. */
function ownDescription(error: unknown): JsonObject | undefined {
  const fields = fieldsOf(error);
  const { code, operationId, recoverableOutputPath, operationRecordPath, runId, taskId } = fields;
  const message = messageOf(error);
  const retryGeneration = false;
  const status = recoverableOutputPath ? 'recoverable-output' : 'outcome-unknown';
  const kept = { status, recoverableOutputPath, operationRecordPath, retryGeneration };
  const native = objectOf(fields.nativeTransformFailure);
  if (native.code === 'IMAGE_FOREGROUND_SELECTION_INCOMPLETE') {
    return {
      ...native,
      ok: false,
      status: 'failed',
      operationId: operationId ?? native.operationId,
      recoveryInstruction: RECOVERY_INSTRUCTIONS.foregroundIncomplete,
    };
  }
  const reason = failureOf(error);
  if (reason.code === ORDER_UNCONFIRMED) {
    const { providerId, modelId, orderId } = reason.values;
    return {
      code: reason.code.toUpperCase(),
      ...{ providerId, modelId, orderId, reason, status, retryGeneration },
      message: messageFor(reason, 'zh'),
      recoveryInstruction: RECOVERY_INSTRUCTIONS.unconfirmedOrder,
    };
  }
  if (UNKNOWN_REMOTE_OUTCOMES.includes(reason.code)) {
    const recoveryInstruction = RECOVERY_INSTRUCTIONS.unconfirmedOutput;
    return { code: reason.code, reason, status, message, retryGeneration, recoveryInstruction };
  }
  if (reason.code === PART_ALONE) {
    const recoveryInstruction = RECOVERY_INSTRUCTIONS.paintedPartAlone;
    return { code: reason.code, reason, status: 'failed', retryGeneration: true, recoveryInstruction };
  }
  // Finished, and not saved: the next request of the node brings it in.
  if (isObject(fields.recovery) && recoverableOutputPath) {
    return { code, operationId, ...kept, recoveryInstruction: RECOVERY_INSTRUCTIONS.keptOutput };
  }
  if (isGenerationError(error, 'CodexImageGenerationError')) {
    return { code, operationId, ...kept, recoveryInstruction: RECOVERY_INSTRUCTIONS.codexImage };
  }
  if (operationId && /^(?:CODEX_IMAGE|GENERATED_MEDIA)_/.test(textOf(code))) {
    const recoveryInstruction = RECOVERY_INSTRUCTIONS.sameImageOperation;
    return { code, operationId, providerId: 'codex-cli-image', ...kept, recoveryInstruction };
  }
  if (isUncertainImport(error)) {
    return {
      code,
      status: 'outcome-unknown',
      assetId: fields.assetId,
      nodeId: fields.nodeId,
      operationId,
      retryGeneration,
      message,
      recoveryInstruction: RECOVERY_INSTRUCTIONS.uncertainStoryboard,
    };
  }
  if (isGenerationError(error, 'ComfyRunExecutionError')) {
    const { workflowId, promptId, projectId, failure } = error;
    const isOpen = error.code === 'COMFY_RUN_OUTCOME_UNKNOWN';
    return {
      providerId: 'comfyui',
      code,
      runId,
      workflowId,
      projectId,
      promptId,
      failure,
      status: isOpen ? 'outcome-unknown' : error.status,
      message,
      retryGeneration,
      recoveryInstruction: comfyRunInstruction(error.runId, projectId),
    };
  }
  if (isGenerationError(error, 'MediaGenerationSettlementError')) {
    const { generationRecipe } = fields;
    return {
      ...(isAudioGenerationRecipe(generationRecipe) && { generationRecipe }),
      code,
      status,
      recoverableOutputPath,
      retryGeneration,
      recoveryInstruction: recoverableOutputPath
        ? RECOVERY_INSTRUCTIONS.keptOutput
        : RECOVERY_INSTRUCTIONS.unconfirmedOutput,
    };
  }
  if (isGenerationError(error, 'CloudMediaTaskTerminalError')) {
    const { providerId, modelId, terminal, said } = error;
    return {
      status: CANCELLED_STATES.includes(terminal) ? 'cancelled' : 'failed',
      code,
      providerId,
      modelId,
      taskId,
      message,
      ...(said && { said }),
      retryGeneration: true,
      recoveryInstruction: RECOVERY_INSTRUCTIONS.endedCloudTask,
    };
  }
  if (isObject(fields.cloudTask)) {
    const { context, taskId: ownTaskId } = fields.cloudTask;
    const { providerId, modelId } = objectOf(context);
    return {
      providerId: textOf(providerId),
      modelId: textOf(modelId),
      taskId: taskId ?? ownTaskId,
      cloudTask: fields.cloudTask,
      status: 'submitted',
      retryGeneration,
    };
  }
  return undefined;
}

/** The texts of an error and of what caused it. */
function diagnosticTexts(error: unknown): string[] {
  const seen = new Set<unknown>();
  let current = error;
  while (isThing(current) && !seen.has(current) && seen.size < MOST_CAUSES) {
    seen.add(current);
    current = fieldsOf(current).cause;
  }
  const last = typeof current === 'string' && seen.size < MOST_CAUSES ? [current] : [];
  return [...seen, ...last].map((each) => safeAgentFailureReason(messageOf(each))).filter(Boolean);
}

/** Some failures come with a sentence of their own, which says more than the one for their code. */
function userMessage(error: unknown): string {
  const text = messageOf(error).replace(/^[A-Z][A-Z0-9_]{3,}[:：]\s*/, '');
  const credential = mediaProviderCredentialError(error);
  if (credential) return credential.message;
  return /[\u4e00-\u9fff]/.test(text) ? safeAgentFailureReason(text) : messageFor(error, 'zh');
}

/** The failure as it is shown later, in whichever language. */
const publicReason = (error: unknown): Failure =>
  withTexts(failureOf(mediaProviderCredentialError(error)?.code ?? error), safeAgentFailureReason);

export function isCancellation(error: unknown): boolean {
  const message = messageOf(error);
  return (
    fieldsOf(error).code === 'SURFACE_ABORTED' || message.includes('CANCELLED') || message.includes('已取消')
  );
}

const isThing = (value: unknown): value is object => typeof value === 'object' && value !== null;
const fieldsOf = (value: unknown): JsonObject => (isThing(value) ? (value as JsonObject) : {});
const messageOf = (value: unknown): string =>
  typeof value === 'string' ? value : textOf(fieldsOf(value).message);
