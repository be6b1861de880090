// Some settings reach the server only through its environment: after a change it is replaced, as soon as no call needs it.
import { failure } from '../../../config/contracts/failure.ts';
import type { RuntimeState } from '../../../local-backend/runtime/runtime-state-store.ts';

export type RefreshOutcome =
  { pending: boolean; restarted: false } | { pending: false; restarted: true; state: RuntimeState };

export interface AgentBridgeRefreshAuthority {
  requested(): boolean;
  refreshWhenIdle(): Promise<RefreshOutcome>;
  /** Asks for a refresh, and makes it when it can be made now. */
  schedule(): Promise<RefreshOutcome>;
  /** Never fails. */
  afterLeaseReleased(): Promise<RefreshOutcome>;
}

export interface RefreshOptions {
  leaseCount(): number;
  /** Whether there is a server of ours to replace. */
  currentManaged(): boolean;
  stopOwned(): Promise<RuntimeState>;
  start(): Promise<RuntimeState>;
  isQuitting?(): boolean;
  report?(code: string, error: unknown): void;
}

export function createAgentBridgeRefreshAuthority(options: RefreshOptions): AgentBridgeRefreshAuthority {
  const { isQuitting = () => false, report = console.error } = options;
  let isRequested = false;
  let inFlight: Promise<RefreshOutcome> | undefined;

  async function refresh(): Promise<RefreshOutcome> {
    try {
      const stopped = await options.stopOwned();
      if (stopped.status === 'error') {
        const reason = stopped.errorCode ?? stopped.status;
        throw Object.assign(failure('AGENT_BRIDGE_STOP_FAILED', { reason }), { state: stopped });
      }
      if (!isQuitting()) {
        // The start reads the settings: what changes from now on asks for another one.
        isRequested = false;
        return { pending: false, restarted: true, state: await options.start() };
      }
    } catch (error) {
      isRequested = true;
      if (!isQuitting()) throw error;
    }
    return { pending: true, restarted: false };
  }

  async function refreshWhenIdle(): Promise<RefreshOutcome> {
    if (!isRequested && !inFlight) return { pending: false, restarted: false };
    if (isQuitting()) return { pending: true, restarted: false };
    if (inFlight) return inFlight;
    if (options.leaseCount() > 0) return { pending: true, restarted: false };
    if (!options.currentManaged()) {
      isRequested = false;
      return { pending: false, restarted: false };
    }
    inFlight = refresh().finally(() => {
      inFlight = undefined;
    });
    return inFlight;
  }

  return Object.freeze({
    requested: () => isRequested,
    refreshWhenIdle,
    async schedule() {
      isRequested = true;
      let outcome = await refreshWhenIdle();
      while (outcome.restarted && (isRequested || inFlight)) outcome = await refreshWhenIdle();
      return outcome;
    },
    async afterLeaseReleased() {
      if (!isRequested) return { pending: false, restarted: false };
      try {
        return await refreshWhenIdle();
      } catch (error) {
        try {
          report('AGENT_BRIDGE_REFRESH_FAILED', error);
        } catch {}
        return { pending: true, restarted: false };
      }
    },
  } satisfies AgentBridgeRefreshAuthority);
}
