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

export function fanOutProjectChanges({ broadcast, isServerReady, post }: ChangeReceivers) {
  return (event: ProjectChangeEvent): void => {
    broadcast(CHANNELS.onProjectChanged, forPages(event, 'event'));
    const { projectId, revision, canvasId } = event;
    const isCanvasChange = hasDocument(event) && Boolean(canvasId) && Number.isSafeInteger(revision);
    if (!(isCanvasChange || event.conversationBodyChanged) || !isServerReady()) return;
    const posted = event.conversationBodyChanged
      ? post('/api/remote-mobile/conversation-changed', { projectId, revision })
      : post('/api/remote-mobile/canvas-changed', { projectId, canvasId, revision });
    posted.catch(() => {});
  };
}
