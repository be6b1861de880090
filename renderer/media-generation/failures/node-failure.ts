// What a failed generation left in its node, and what can still be done about it.
import { isObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';

type Data = Record<string, unknown>;

export function hasPendingCloudTask(data: Data): boolean {
  const failure = objectOf(data.generationFailure);
  return failure.status === 'submitted' && Boolean(failure.cloudTask ?? failure.taskId);
}

/** The engine has ended the run and said why. */
export function isTerminalEngineFailure(data: Data): boolean {
  const failure = objectOf(data.generationFailure);
  const code = textOf(failure.code ?? failure.errorCode);
  return (
    failure.status === 'failed' &&
    failure.retryGeneration === false &&
    textOf(failure.runId) !== '' &&
    (isObject(failure.failure) || code === 'COMFY_RUN_EXECUTION_FAILED')
  );
}

/** Something may have come of it: a look at the task tells. */
export function isOutcomeUnknown(data: Data): boolean {
  const { status, retryGeneration, providerId } = objectOf(data.generationFailure);
  const isOnComfy = providerId === 'comfyui' && retryGeneration === false;
  return status === 'outcome-unknown' || (isOnComfy && (status === 'submitted' || status === 'settlement'));
}

/** The result is there, but the canvas has changed since it was ordered: only the user knows whether it still fits. */
export const isOutdatedResult = (data: Data): boolean =>
  objectOf(data.generationFailure).code === 'GENERATED_MEDIA_REVISION_CONFLICT';
