// Models are made ready by the agent of the canvas that is open, when somebody in the window asks for it.
import { useEffect, useRef } from 'react';
import { createModelAdaptation } from '../../agent/adaptation/model-adaptation.ts';
import type { AgentThreads } from '../../agent/agentService.ts';
import { readChosenProvider } from '../../agent-chat/provider-choice.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  MODEL_AUTO_ADAPTATION_CANCEL_EVENT,
  MODEL_AUTO_ADAPTATION_REQUEST_EVENT,
  type ModelAutoAdaptationRequest,
  tellModelAdaptation,
} from '../../model-routes/model-adaptation.ts';
import {
  isPersistencePreparing,
  registerPersistenceParticipant,
} from '../../persistence/persistence-registry.ts';
import { SELECT_THREAD_EVENT } from './use-chat-doors.ts';

export interface AdaptingCanvas {
  readonly projectId: string;
  readonly canvasId: string;
  readonly threads: AgentThreads;
}

/**
 * Keeps one adaptation for as long as the component is mounted and lets it look up the open canvas
 * through a ref. Requests and cancellations reach it as window events.
 */
export function useModelAutoAdaptation(canvas: AdaptingCanvas): void {
  const t = useTranslate();
  const newest = useRef({ canvas, t });
  newest.current = { canvas, t };
  const adaptation = useRef<ReturnType<typeof createModelAdaptation>>(undefined);
  useEffect(() => {
    const own = createModelAdaptation({
      backend: () => getLocalBackend(),
      place: () => newest.current.canvas,
      chosen: readChosenProvider,
      tell: tellModelAdaptation,
      text: (said, values) => newest.current.t(said, values),
      isClosing: isPersistencePreparing,
      showThread(projectId, canvasId, threadId) {
        // The user may have gone to another canvas since the adaptation began; then its thread
        // isn't pushed into sight. Otherwise the event is picked up by the listener in
        // `useChatDoors`.
        const { canvas: open } = newest.current;
        if (open.projectId !== projectId || open.canvasId !== canvasId) return;
        window.dispatchEvent(new CustomEvent(SELECT_THREAD_EVENT, { detail: { projectId, threadId } }));
      },
    });
    adaptation.current = own;
    const onRequest = (event: Event) => {
      // The default is prevented only if the request was taken, so the sender can tell from the
      // result of dispatching whether anybody did.
      if (own.request((event as CustomEvent<ModelAutoAdaptationRequest>).detail)) event.preventDefault();
    };
    const onCancel = (event: Event) => {
      event.preventDefault();
      void own.cancel((event as CustomEvent<ModelAutoAdaptationRequest>).detail);
    };
    window.addEventListener(MODEL_AUTO_ADAPTATION_REQUEST_EVENT, onRequest);
    window.addEventListener(MODEL_AUTO_ADAPTATION_CANCEL_EVENT, onCancel);
    // The listeners go first, so no new request can come in once the running work is stopped.
    return () => {
      window.removeEventListener(MODEL_AUTO_ADAPTATION_REQUEST_EVENT, onRequest);
      window.removeEventListener(MODEL_AUTO_ADAPTATION_CANCEL_EVENT, onCancel);
      own.stopAll();
    };
  }, []);
  const { projectId } = canvas;
  useEffect(() => {
    // Effects of a component run in the order they are written, so the adaptation above exists by
    // the time this first runs. It runs again for each project that is opened.
    void adaptation.current?.settleLeft(projectId).catch(() => {});
    return registerPersistenceParticipant({
      scope: { projectId, resource: 'model-adaptation' },
      // There is never anything to save here. The registration serves `prepare`, which stops
      // running adaptations when persistence is being prepared.
      dirty: () => false,
      prepare: () => adaptation.current?.stopAll(),
    });
  }, [projectId]);
}
