// The long-lived helpers for the pages, and leases of them: the server is the host's, ComfyUI is the server's.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { RUNTIMES } from '../../../config/contracts/operations/runtimes.ts';
import type { RuntimeAuthority } from '../../../local-backend/comfy/runtime-authority.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { type RuntimeStatusSources, readRuntimeStatus } from '../runtime-status.ts';
import { askServer } from '../server-process/ask-server.ts';
import { AGENT_BRIDGE } from '../server-process/server-child.ts';
import type { AgentBridgeRefreshAuthority } from '../server-process/server-refresh.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';
import { answerOperation } from './answer-operation.ts';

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

  ipc.handle(CHANNELS.runtimeStatus, () => readRuntimeStatus({ ...services, app: runtime.app }));
  answerOperation(ipc, RUNTIMES.runtimeEnsure, (lease) =>
    lease.kind === 'comfyui'
      ? askServer(requests, RUNTIMES.runtimeEnsure, lease)
      : services.runtimeAuthority.ensure(lease as { kind: 'agent-bridge' }),
  );
  answerOperation(ipc, RUNTIMES.runtimeRelease, (named) => {
    if (named.kind === 'comfyui') return askServer(requests, RUNTIMES.runtimeRelease, named);
    const state = services.runtimeAuthority.release(named);
    // Settings may wait for the last lease to take effect.
    if (state.name === AGENT_BRIDGE) agentBridgeRefresh.afterLeaseReleased();
    return state;
  });
}
