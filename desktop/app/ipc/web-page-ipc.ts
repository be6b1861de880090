// Saved web pages: the server keeps them; the host tells every window at once what a page has changed in its project.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { isObject, objectOf } from '../../../config/contracts/json-values.ts';
import { OPERATIONS } from '../../../config/contracts/operations/index.ts';
import { webPageFrameAddress } from '../../../config/contracts/web-page.ts';
import { forPages } from '../../projects/document-delivery.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { askServer } from '../server-process/ask-server.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';

/**
 * Forwards work on saved web pages to the server and turns successful writes into an event for the
 * pages. A write is answered to the caller as the server gave it; the broadcast goes out just
 * before that. Preparing a frame changes no project, so it only turns the server's path into a
 * full address on the local port.
 */
export interface WebPageIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
  services: { readonly agentBridgePort: number };
  broadcast(channel: string, payload: unknown): void;
}

/**
 * The operations whose answers may carry a changed document. A name added here gets its channel,
 * its forwarding and its broadcast from the loop below.
 */
const WRITES = ['webPageCreate', 'webPageExtractSelection', 'projectFileContentWrite'] as const;

export function registerWebPageIpc({ ipc, requests, services, broadcast }: WebPageIpcCollaborators): void {
  const forward = (name: (typeof WRITES)[number] | 'webPagePrepareFrame', payload: unknown) =>
    askServer(requests, OPERATIONS[name], payload);

  ipc.handle(CHANNELS.webPagePrepareFrame, async (_sender, payload) => {
    const { framePath } = objectOf(await forward('webPagePrepareFrame', payload));
    return { url: webPageFrameAddress(String(framePath), `http://127.0.0.1:${services.agentBridgePort}`) };
  });

  for (const name of WRITES) {
    ipc.handle(CHANNELS[name], async (_sender, payload) => {
      const answer = await forward(name, payload);
      const { ok, snapshot } = objectOf(answer);
      // The document and its revision may lie in a `snapshot` or in the answer itself; both forms
      // are read alike from here on.
      const written = isObject(snapshot) ? snapshot : objectOf(answer);
      // Without a plain `true`, a document and a whole revision number there is nothing to
      // announce, but the caller still gets the answer.
      if (ok === true && written.document && Number.isSafeInteger(written.revision)) {
        const { canvasId } = objectOf(payload);
        // The canvas comes from the request and is left out when not given. `written` is spread
        // last, so a field of the same name in it wins.
        const event = { kind: 'asset.web-page', ...(canvasId !== undefined && { canvasId }), ...written };
        broadcast(CHANNELS.onProjectChanged, forPages(event, 'event'));
      }
      return answer;
    });
  }
}
