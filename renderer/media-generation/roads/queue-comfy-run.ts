/*
 * Queues a workflow run, and lets the user read first what it would execute if the backend asks
 * for that.
 */
import type { ComfyRunQueued, ComfyRunRequest } from '../../../config/contracts/comfy/run-requests.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { readFirst } from './read-first.ts';

export async function queueComfyRun(
  { comfyRunQueue }: Pick<LocalBackend, 'comfyRunQueue'>,
  request: ComfyRunRequest,
): Promise<ComfyRunQueued> {
  // Nobody is there to read it.
  if (request.forPhone || request.agentRequestId) return comfyRunQueue(request);
  // May be called more than once: each time the request goes out whole, with what has been read by
  // then.
  return readFirst((readCode) => comfyRunQueue({ ...request, readCode }));
}
