// The operations that a service of the server carries out: the host passes each call on, by the route that its
// descriptor names, and answers what the server answers.
import { messageOf } from '../../../config/contracts/failure.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { OPERATIONS, type PageOperations } from '../../../config/contracts/operations/index.ts';
import { modelCatalogPath } from '../../../config/contracts/operations/model-catalog-path.ts';
import { askServer } from '../server-process/ask-server.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';
import type { KnowingIpc } from './knowing-ipc.ts';

export interface ForwardedIpcCollaborators {
  ipc: Pick<KnowingIpc, 'handle' | 'isHandled'>;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
}

/** What a page gets in place of an error: the skills of this machine are shown also when the market is out of reach. */
const FALLBACKS: Readonly<Record<string, (error: unknown) => unknown>> = {
  'skill-market:get': (error) => ({
    state: 'error',
    error: messageOf(error),
    config: { enabled: false, indexUrl: '', timeoutMs: 8000 },
    skills: [],
  }),
};

/** Leaves out those that the host answers itself. */
export function registerForwardedIpc(
  { ipc, requests }: ForwardedIpcCollaborators,
  operations: PageOperations = OPERATIONS,
): void {
  ipc.handle(CHANNELS.modelCatalog, (_sender, category, selection) =>
    requests.invoke(modelCatalogPath(category, selection)),
  );
  for (const operation of Object.values(operations)) {
    if (!operation.service || !operation.route || ipc.isHandled(operation.channel)) continue;
    ipc.handle(operation.channel, (_sender, payload) => {
      const answer = askServer(requests, operation, payload);
      const fallback = FALLBACKS[operation.channel];
      return fallback ? answer.catch(fallback) : answer;
    });
  }
}
