// What a failed generation left in its node, and what can still be done about it.
import { ORDER_UNCONFIRMED } from '../../../config/contracts/cloud-media/cloud-orders.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';

export const hasPendingCloudTask = ({ generationFailure: failure }: NodeData): boolean =>
  failure?.status === 'submitted' && Boolean(failure.cloudTask ?? failure.taskId);

/** The engine has ended the run and said why. */
export function isTerminalEngineFailure({ generationFailure }: NodeData): boolean {
  const { status, retryGeneration, runId, failure, code, errorCode } = generationFailure ?? {};
  const isEnded = status === 'failed' && retryGeneration === false && Boolean(runId);
  return isEnded && (failure !== undefined || (code ?? errorCode) === 'COMFY_RUN_EXECUTION_FAILED');
}

/** Something may have come of it: a look at the task tells. */
export function isOutcomeUnknown({ generationFailure }: NodeData): boolean {
  const { status, retryGeneration, providerId } = generationFailure ?? {};
  const isOnComfy = providerId === 'comfyui' && retryGeneration === false;
  return status === 'outcome-unknown' || (isOnComfy && (status === 'submitted' || status === 'settlement'));
}

/** Whether a provider has taken it, only its user can see there. */
export const isUnconfirmedOrder = ({ generationFailure }: NodeData): boolean =>
  generationFailure?.code === ORDER_UNCONFIRMED.toUpperCase();

/** The result is there, but the canvas has changed since it was ordered: only the user knows whether it still fits. */
export const isOutdatedResult = ({ generationFailure }: NodeData): boolean =>
  generationFailure?.code === 'GENERATED_MEDIA_REVISION_CONFLICT';
