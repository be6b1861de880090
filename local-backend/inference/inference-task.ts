// Which work on this machine is still going on, and which counts as local.

import { isNonEmptyText, isObject, type JsonObject } from '../../config/contracts/json-values.ts';
import { isGenerationOperation } from '../../config/contracts/models/generation-operations.ts';
import type { FinishedStatus, LocalInferenceTask } from '../../config/contracts/models/inference-activity.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';

export const COMFY_ROUTE = 'local-comfyui';
/**
 * Typed as unknown so that includes takes a value of any type, while satisfies still checks each
 * entry against FinishedStatus.
 */
const FINISHED: readonly unknown[] = ['succeeded', 'failed', 'cancelled'] satisfies FinishedStatus[];

export const isFinishedStatus = (status: unknown): status is FinishedStatus => FINISHED.includes(status);
/**
 * Whatever is not one of the three final states counts, so tasks in 'cancelling' or
 * 'outcome-unknown' still hold the machine. An id that is not in the map gives undefined, which is
 * false here.
 */
export const isUnfinished = (task: LocalInferenceTask | undefined): task is LocalInferenceTask =>
  task !== undefined && !isFinishedStatus(task.status);
export const hasOpenProcess = ({ processes = [] }: LocalInferenceTask) =>
  processes.some(({ ended }) => !ended);

const MEDIA_KINDS: readonly unknown[] = ['image', 'video', 'audio', '3d'];

/** Whether an adapter makes media on this machine. */
export function adapterRunsLocally(
  adapter: { kind?: unknown; runtime?: unknown } | undefined,
  action: unknown,
): boolean {
  const runtime: JsonObject = isObject(adapter?.runtime) ? adapter.runtime : {};
  if (!MEDIA_KINDS.includes(adapter?.kind) || !isGenerationOperation(action)) return false;
  if (runtime.transport === 'stdio-json') return true;
  const url = isNonEmptyText(runtime.endpoint) ? URL.parse(runtime.endpoint) : null;
  return runtime.transport === 'loopback-http' && url?.protocol === 'http:' && isLoopbackHost(url.hostname);
}
