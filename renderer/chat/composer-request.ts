// Other parts of the page hand words and files to the chat's composer. The event is answered at once: the sender reads
// what the receivers wrote into it.

import type { Failure } from '../../config/contracts/failure.ts';

export const COMPOSER_REQUEST_EVENT = 'quillion:composer-request';

export type ComposerTarget =
  { surface: 'canvas'; projectId: string; canvasId: string } | { surface: 'home' } | { surface: 'current' };

export interface ComposerRequest {
  target: ComposerTarget;
  prompt?: string;
  submit?: boolean;
  nodeId?: string;
  nodeType?: string;
  attachmentFiles?: readonly File[];
  accepted?: boolean;
  deliveryError?: Failure;
}

/** For a canvas that is still being opened. */
const waiting = new Map<string, ComposerRequest>();
const keyOf = (projectId: string, canvasId: string) => JSON.stringify([projectId, canvasId]);

export function holdComposerRequest(
  request: ComposerRequest & { target: Extract<ComposerTarget, { surface: 'canvas' }> },
): void {
  waiting.set(keyOf(request.target.projectId, request.target.canvasId), request);
}

export function takeWaitingComposerRequest(projectId: string, canvasId: string): ComposerRequest | undefined {
  const key = keyOf(projectId, canvasId);
  const request = waiting.get(key);
  waiting.delete(key);
  return request;
}

export function sendComposerRequest(request: ComposerRequest): ComposerRequest {
  const detail = { ...request };
  window.dispatchEvent(new CustomEvent(COMPOSER_REQUEST_EVENT, { detail }));
  return detail;
}
