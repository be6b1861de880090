// The long-lived helpers for the pages, and leases of them: the server is the host's, ComfyUI is the server's.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import {
  type HelperLease,
  type NamedHelper,
  RUNTIMES,
} from '../../../config/contracts/operations/runtimes.ts';
import type { RuntimeAuthority } from '../../../local-backend/comfy/runtime-authority.ts';
import type { IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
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

/** What a page has leased and not given back. */
interface Holder {
  kinds: HelperLease['kind'][];
  isGone: boolean;
}

export function registerDesktopRuntimeIpc(collaborators: RuntimeIpcCollaborators): void {
  const { ipc, services, runtime, requests, agentBridgeRefresh } = collaborators;
  const holders = new WeakMap<Sender['page'], Holder>();

  /** A page that goes in the middle of its work gives nothing back: a setting would wait for it for good. */
  function holderOf(page: Sender['page']): Holder {
    const known = holders.get(page);
    if (known) return known;
    const holder: Holder = { kinds: [], isGone: false };
    holders.set(page, holder);
    const off = page.on('left', () => {
      off();
      holders.delete(page);
      holder.isGone = true;
      for (const kind of holder.kinds) release({ kind }).catch(() => {});
    });
    return holder;
  }

  async function release(named: NamedHelper): Promise<unknown> {
    if (named.kind === 'comfyui') return askServer(requests, RUNTIMES.runtimeRelease, named);
    const state = services.runtimeAuthority.release(named);
    // Settings may wait for the last lease to take effect.
    if (state.name === AGENT_BRIDGE) agentBridgeRefresh.afterLeaseReleased();
    return state;
  }

  ipc.handle(CHANNELS.runtimeStatus, () => readRuntimeStatus({ ...services, app: runtime.app }));
  answerOperation(ipc, RUNTIMES.runtimeEnsure, async (lease, { page }) => {
    const { kind, prepareProductId, prepareProductIds } = lease;
    const holder = holderOf(page);
    const state = await (kind === 'comfyui'
      ? askServer(requests, RUNTIMES.runtimeEnsure, lease)
      : services.runtimeAuthority.ensure({ kind }));
    // To have products made ready holds nothing.
    if (prepareProductId !== undefined || prepareProductIds !== undefined) return state;
    if (holder.isGone) release({ kind }).catch(() => {});
    else holder.kinds.push(kind);
    return state;
  });
  answerOperation(ipc, RUNTIMES.runtimeRelease, (named, { page }) => {
    const { kinds } = holderOf(page);
    const place = kinds.indexOf(named.kind);
    if (place >= 0) kinds.splice(place, 1);
    return release(named);
  });
}
