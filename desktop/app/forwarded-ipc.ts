// The operations that a service of the server carries out: the host passes each call on, by the route that its
// descriptor names, and answers what the server answers.
import { OPERATIONS, type PageOperations } from '../../config/contracts/operations/index.ts';
import { requestFor } from '../../config/contracts/operations/routes.ts';
import type { KnowingIpc } from './knowing-ipc.ts';
import type { AgentBridgeRequestAuthority } from './server-process/server-requests.ts';

export interface ForwardedIpcCollaborators {
  ipc: Pick<KnowingIpc, 'handle' | 'isHandled'>;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
}

/** Leaves out those that the host answers itself. */
export function registerForwardedIpc(
  { ipc, requests }: ForwardedIpcCollaborators,
  operations: PageOperations = OPERATIONS,
): void {
  for (const operation of Object.values(operations)) {
    if (!operation.service || !operation.route || ipc.isHandled(operation.channel)) continue;
    ipc.handle(operation.channel, (_sender, payload) => {
      const { path, method, body } = requestFor(operation, payload);
      return requests.invoke(path, method, body);
    });
  }
}
