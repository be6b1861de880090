// The one gate to the long-lived helpers of this program: the local server and ComfyUI, each held by its own rules.

import { type AgentBridgeHelperOptions, createAgentBridgeHelper } from '../runtime/agent-bridge-helper.ts';
import { createHelperLeases, type HelperLeasesOptions, type Leased } from '../runtime/helper-leases.ts';
import type { RuntimeState } from '../runtime/runtime-state-store.ts';
import type { ComfyHealth, ComfyOutcome, ComfyRequest } from './comfy-access.ts';
import { type ComfyHelperOptions, createComfyHelper } from './comfy-helper.ts';

/**
 * The kind tells the two requests apart, and `HelperKind` is derived from it: another request type
 * added here also asks for its own entry among the helpers below.
 */
export type RuntimeLeaseRequest = { kind: 'agent-bridge' } | ComfyRequest;
export type HelperKind = RuntimeLeaseRequest['kind'];
export type RuntimeReleaseOptions = ComfyOutcome;
export type LeasedRuntime = Leased & { health?: ComfyHealth };

export interface RuntimeAuthority {
  /** Takes a lease and answers a ready helper; a failure gives the lease back. */
  ensure(request: RuntimeLeaseRequest, options?: { allowStart?: boolean }): Promise<LeasedRuntime>;
  /**
   * Takes back one lease of that kind, whoever held it, so each successful `ensure` needs exactly
   * one release.
   */
  release(payload: { kind: HelperKind }, options?: RuntimeReleaseOptions): LeasedRuntime;
  /** Without a kind: ends both for good. */
  stopOwned(kind: HelperKind): Promise<RuntimeState>;
  stopOwned(): Promise<[RuntimeState, RuntimeState]>;
  snapshot(): RuntimeAuthoritySnapshot;
}

export interface RuntimeAuthoritySnapshot {
  helpers: RuntimeState[];
  /**
   * A helper that nobody has asked for yet has no entry, so read a missing count as none.
   */
  leases: Partial<Record<HelperKind, number>>;
  idleMs: number;
  comfyIdleMs: number;
}

/**
 * The helpers require both waits, the callers don't: they're taken out of the options and put back
 * as optional.
 */
type Waits = 'idleMs' | 'comfyIdleMs';
export type RuntimeAuthorityOptions = Omit<AgentBridgeHelperOptions & ComfyHelperOptions, Waits> &
  Partial<Record<Waits, number>> &
  Omit<HelperLeasesOptions<RuntimeLeaseRequest, RuntimeReleaseOptions>, 'helpers'>;

export function createRuntimeAuthority(options: RuntimeAuthorityOptions): RuntimeAuthority {
  // Half a minute for the local server, five minutes for ComfyUI.
  const { supervisor, setTimer, clearTimer, idleMs = 30_000, comfyIdleMs = 300_000 } = options;
  const held = createHelperLeases<RuntimeLeaseRequest, RuntimeReleaseOptions>({
    supervisor,
    setTimer,
    clearTimer,
    helpers: {
      'agent-bridge': (process) => createAgentBridgeHelper({ ...options, idleMs }, process),
      // The wait comes after the spread, so the default also wins over a wait given as
      // `undefined`.
      comfyui: (process) => createComfyHelper({ ...options, comfyIdleMs }, process),
    },
  });
  // One arrow function can't be typed as both overloads of `stopOwned`, hence the cast. What
  // decides is whether a kind was given: with one it's `stop`, without one `close`.
  return Object.freeze({
    ensure: held.ensure,
    release: ({ kind }, outcome) => held.release(kind, outcome),
    stopOwned: ((kind?: HelperKind) =>
      kind === undefined ? held.close() : held.stop(kind)) as RuntimeAuthority['stopOwned'],
    snapshot: () => ({ helpers: supervisor.all(), leases: held.leases(), idleMs, comfyIdleMs }),
  } satisfies RuntimeAuthority);
}
