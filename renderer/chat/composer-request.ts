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

export function sendComposerRequest(request: ComposerRequest): ComposerRequest {
  const detail = { ...request };
  window.dispatchEvent(new CustomEvent(COMPOSER_REQUEST_EVENT, { detail }));
  return detail;
}
