// Addresses at which a page plays the films and sounds of a project. The server gives them out; the host knows which page
// holds which, and gives them back when it goes.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import {
  isMediaStreamId,
  MEDIA_STREAM_HANDLES,
  mediaStreamPath,
} from '../../../config/contracts/media/media-streams.ts';
import { ASSET_FILES } from '../../../config/contracts/operations/assets.ts';
import { mediaIdentity } from '../../../local-backend/media/delivery/media-identity.ts';
import type { IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';
import { answerOperation } from './answer-operation.ts';

/**
 * Hands pages the addresses of media streams and keeps, in `owners`, which page and project each
 * one belongs to. Acquiring asks the server, checks the answer, records the owner and then watches
 * the page. A stream ends by the page's own release or by the page leaving, and both ways go
 * through `release`, which clears the record and tells the server.
 */
export interface MediaStreamsIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
  services: { readonly agentBridgePort: number };
}

interface Owner {
  page: Sender['page'];
  projectId: string;
}

export function registerMediaStreamsIpc({ ipc, requests, services }: MediaStreamsIpcCollaborators): void {
  const owners = new Map<string, Owner>();
  // Held weakly, so having watched a page doesn't keep it in memory.
  const watched = new WeakSet<Sender['page']>();

  // The record goes before the request is sent: a second release arriving meanwhile finds no owner
  // and answers without another DELETE. A failed request doesn't bring the record back.
  const release = (streamId: string, { projectId }: Owner) => {
    owners.delete(streamId);
    return requests.invoke(MEDIA_STREAM_HANDLES, 'DELETE', { projectId, streamId });
  };

  /** The server forgets them by itself after hours, should it not hear of this. */
  function releaseWith(page: Sender['page']): void {
    // One listener serves a page however many streams it acquires, since it looks through `owners`
    // when the page leaves. Without this check, five streams would add five listeners.
    if (watched.has(page)) return;
    watched.add(page);
    page.on('left', () => {
      // Walks a copy, because `release` deletes from the map during the loop.
      for (const [streamId, owner] of [...owners]) {
        if (owner.page === page) release(streamId, owner).catch(() => {});
      }
    });
  }

  ipc.handle(CHANNELS.projectAcquireMediaStream, async (sender, payload) => {
    const identity = mediaIdentity(payload);
    const answer = objectOf(await requests.invoke(MEDIA_STREAM_HANDLES, 'POST', identity));
    const { streamId, streamPath, projectId, assetId } = answer;
    // The answer must name the project and asset that were asked for, and its path must be the one
    // derived from its own id; otherwise no address is given out.
    const isValid =
      isMediaStreamId(streamId) &&
      streamPath === mediaStreamPath(streamId) &&
      projectId === identity.projectId &&
      assetId === identity.assetId;
    if (!isValid) throw new Error('PROJECT_MEDIA_STREAM_INVALID');
    const owner = { page: sender.page, projectId: identity.projectId };
    // The window can close while the server answers. The stream is then given back here, since no
    // owner was recorded yet.
    if (sender.window.destroyed) {
      release(streamId, owner).catch(() => {});
      throw new Error('PROJECT_MEDIA_WINDOW_CLOSED');
    }
    owners.set(streamId, owner);
    releaseWith(sender.page);
    return { ...answer, url: `http://127.0.0.1:${services.agentBridgePort}${streamPath}` };
  });

  answerOperation(ipc, ASSET_FILES.projectReleaseMediaStream, async ({ streamId, projectId }, { page }) => {
    const owner = owners.get(streamId);
    // An unknown or already released id counts as done, so releasing twice is no error.
    if (!owner) return { ok: true };
    if (owner.page !== page || owner.projectId !== projectId) {
      throw new Error('PROJECT_MEDIA_SCOPE_MISMATCH');
    }
    return release(streamId, owner);
  });
}
