/*
 * Catches composer requests aimed at the current surface before other listeners get them, and
 * sends each on with a definite target: the open canvas, or else the home page. The answer to the
 * request sent on is copied back into the first one, so its sender can read the outcome there.
 */
import { useEffect, useRef } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import {
  COMPOSER_REQUEST_EVENT,
  type ComposerRequest,
  sendComposerRequest,
} from '../../chat/composer-request.ts';

export interface CurrentSurface {
  canvasOpen: boolean;
  canvasReady: boolean;
  projectId?: string;
  canvasId?: string;
  homeVisible: boolean;
  openHome(): void;
}

/** Leads composer requests for "where the user is" to the canvas or to the home page. */
export function useCurrentSurfaceDelivery(surface: CurrentSurface): void {
  const newest = useRef(surface);
  // Renewed in each render, so the listener, added just once, still decides by the latest surface.
  newest.current = surface;
  useEffect(() => {
    const onRequest = (event: Event) => {
      const request = (event as CustomEvent<ComposerRequest>).detail;
      if (request?.target?.surface !== 'current') return;
      // Listeners that come later must not see the unresolved request. The one sent on names
      // 'canvas' or 'home' and would pass the check above untouched.
      event.stopImmediatePropagation();
      deliverToCurrentSurface(request, newest.current, sendComposerRequest);
    };
    window.addEventListener(COMPOSER_REQUEST_EVENT, onRequest, true);
    return () => window.removeEventListener(COMPOSER_REQUEST_EVENT, onRequest, true);
  }, []);
}

/** Writes into the request how it was taken, for its first sender to read. */
export function deliverToCurrentSurface(
  request: ComposerRequest,
  { canvasOpen, canvasReady, projectId, canvasId, homeVisible, openHome }: CurrentSurface,
  send: (request: ComposerRequest) => ComposerRequest,
): void {
  // A canvas that is still opening refuses the request; it does not fall back to the home page.
  if (canvasOpen && !(canvasReady && projectId && canvasId)) {
    request.deliveryError = failureOf('canvas_opening');
    return;
  }
  try {
    if (!canvasOpen && !homeVisible) openHome();
    const target =
      canvasOpen && projectId && canvasId
        ? ({ surface: 'canvas', projectId, canvasId } as const)
        : ({ surface: 'home' } as const);
    const { accepted, deliveryError } = send({ ...request, target });
    if (accepted !== undefined) request.accepted = accepted;
    if (deliveryError) request.deliveryError = deliveryError;
  } catch (error) {
    request.deliveryError = failureOf(error);
  }
}
