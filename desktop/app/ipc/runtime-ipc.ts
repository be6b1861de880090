// The long-lived helpers for the pages, and leases of them: the server is the host's, ComfyUI is the server's.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { RUNTIMES } from '../../../config/contracts/operations/runtimes.ts';
import type { RuntimeAuthority } from '../../../local-backend/runtime/runtime-authority.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { type RuntimeStatusSources, readRuntimeStatus } from '../runtime-status.ts';
import { askServer } from '../server-process/ask-server.ts';
import { AGENT_BRIDGE } from '../server-process/server-child.ts';
import type { AgentBridgeRefreshAuthority } from '../server-process/server-refresh.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';

export interface RuntimeIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  /** Read at each call: an end of the application that didn't come leaves a new authority. */
  services: Pick<RuntimeStatusSources, 'crashRecovery'> & { readonly runtimeAuthority: RuntimeAuthority };
  runtime: { readonly app: RuntimeStatusSources['app'] };
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
  agentBridgeRefresh: Pick<AgentBridgeRefreshAuthority, 'afterLeaseReleased'>;
}

export function registerDesktopRuntimeIpc(collaborators: RuntimeIpcCollaborators): void {
  const { ipc, services, runtime, requests, agentBridgeRefresh } = collaborators;
  const isServers = (payload: unknown) => objectOf(payload).kind === 'comfyui';

  ipc.handle(CHANNELS.runtimeStatus, () => readRuntimeStatus({ ...services, app: runtime.app }));
  ipc.handle(CHANNELS.runtimeEnsure, (_sender, payload) =>
    isServers(payload)
      ? askServer(requests, RUNTIMES.runtimeEnsure, payload)
      : services.runtimeAuthority.ensure(objectOf(payload) as never),
  );
  ipc.handle(CHANNELS.runtimeRelease, (_sender, payload) => {
    if (isServers(payload)) return askServer(requests, RUNTIMES.runtimeRelease, payload);
    const state = services.runtimeAuthority.release(objectOf(payload) as never);
    // Settings may wait for the last lease to take effect.
    if (state.name === AGENT_BRIDGE) agentBridgeRefresh.afterLeaseReleased();
    return state;
  });
}
