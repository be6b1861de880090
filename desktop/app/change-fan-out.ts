// Tells all windows what has changed in a project, and the server, which tells browsers and a paired phone.
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import type { ProjectChangeEvent } from '../../config/contracts/project-answers.ts';
import { hasDocument } from '../../config/contracts/transfer/lazy-document.ts';
import { forPages } from '../projects/document-delivery.ts';

export interface ChangeReceivers {
  /** To every page that has a bridge. */
  broadcast(channel: string, payload: unknown): void;
  /** Also while it starts: it may answer browsers before the host takes it for ready. */
  isServerUp(): boolean;
  post(path: string, body: unknown): Promise<unknown>;
}

export function fanOutProjectChanges({ broadcast, isServerUp, post }: ChangeReceivers) {
  return (event: ProjectChangeEvent): void => {
    broadcast(CHANNELS.onProjectChanged, forPages(event, 'event'));
    const { projectId, revision, canvasId, kind } = event;
    const isCanvasChange = hasDocument(event) && Boolean(canvasId) && Number.isSafeInteger(revision);
    if (!(isCanvasChange || event.conversationBodyChanged) || !isServerUp()) return;
    const posted = event.conversationBodyChanged
      ? post('/api/remote-mobile/conversation-changed', { projectId, revision })
      : post('/api/remote-mobile/canvas-changed', { projectId, canvasId, revision, kind });
    // Whoever followed a server that is gone reads the project anew from the next one.
    posted.catch((error: Error) => {
      console.warn('[desktop] browsers did not learn of a change:', error.message);
    });
  };
}
