// Tells all windows, and a paired phone by way of the server, what has changed in a project.
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { hasDocument } from '../../config/contracts/lazy-document.ts';
import type { ProjectChangeEvent } from '../../config/contracts/project-answers.ts';
import { forPages } from '../projects/document-delivery.ts';

export interface ChangeReceivers {
  /** To every page that has a bridge. */
  broadcast(channel: string, payload: unknown): void;
  isServerReady(): boolean;
  post(path: string, body: unknown): Promise<unknown>;
}

/** The server's answer while it can't reach any phone. */
const NO_PHONES = 'REMOTE_MOBILE_UNAVAILABLE';

export function fanOutProjectChanges({ broadcast, isServerReady, post }: ChangeReceivers) {
  let hasPhones = true;
  return (event: ProjectChangeEvent): void => {
    broadcast(CHANNELS.onProjectChanged, forPages(event, 'event'));
    const { projectId, revision, canvasId } = event;
    const isCanvasChange = hasDocument(event) && Boolean(canvasId) && Number.isSafeInteger(revision);
    if (!(isCanvasChange || event.conversationBodyChanged) || !hasPhones || !isServerReady()) return;
    const posted = event.conversationBodyChanged
      ? post('/api/remote-mobile/conversation-changed', { projectId, revision })
      : post('/api/remote-mobile/canvas-changed', { projectId, canvasId, revision });
    // A server without that service is not asked again for each edit.
    posted.catch((error: Error) => {
      if (error.message === NO_PHONES) hasPhones = false;
      else console.warn('[desktop] a paired phone did not learn of a change:', error.message);
    });
  };
}
