// Each run holds the managed ComfyUI once, from before its prompt is made until its end is known.
import { setTimeout as sleep } from 'node:timers/promises';
import type { ComfyRunFailure, RunEndpoint } from '../../../config/contracts/comfy/comfy-run.ts';
import { failureOf, isFailure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { COMFY_EXTERNAL_PORT, COMFY_MANAGED_PORT, COMFY_SILENT } from '../../comfy/comfy-access.ts';
import type { LeasedRuntime } from '../../comfy/runtime-authority.ts';
import type { WebRuntimeService } from '../../comfy/web-runtime-service.ts';
import { comfyRunDeviceFault } from './run-results.ts';
import type { createComfyRunRuntimeSelection } from './run-runtime-selection.ts';

/**
 * Keeps one lease per id on a local ComfyUI at the managed or external port. `take` stores the
 * promise of the lease at once and lets `ensure` settle root and launch arguments and ask the
 * runtime service, repeating while the runtime isn't ready. `release` waits for that promise,
 * removes it and tells the service how the run ended. Both share the `leases` map, where the
 * identity of a promise shows whether an entry is still the same one.
 */
export interface LeaseOptions {
  allowStart?: boolean;
  managedRoot?: string;
  enforceRoot?: boolean;
  executionOwner?: string | null;
  disablePinnedMemoryOnWindowsRocm?: boolean;
  /** The request, when a product has a runtime of its own. */
  product?: JsonObject;
  /** Takes it as it is now. */
  isHasty?: boolean;
}

export interface RunLease extends LeasedRuntime {
  executionOwner?: string | null;
  managedRuntimeRoot?: string;
}

export type RunLeases = ReturnType<typeof createRunLeases>;

/**
 * `URL.port` is empty when an origin names no port or its scheme's default one; without the
 * fallback that would become 0.
 */
export const portOf = ({ origin }: RunEndpoint): number => Number(new URL(origin).port || 80);

const UNREADY_MS = 15_000;
/** While it loads a model ComfyUI answers nobody. That is no reason to refuse work, nor to give up a finished result. */
const SILENCE_MS = 5 * 60_000;
const PAUSE_MS = 500;

/**
 * Tries at least once and repeats only for `COMFY_RUNTIME_NOT_READY`; any other failure is thrown
 * at once.
 */
async function whenItAnswers<State>(ensure: () => Promise<State>): Promise<State> {
  const begun = performance.now();
  for (;;) {
    try {
      return await ensure();
    } catch (error) {
      const { code, values } = failureOf(error);
      const isSilent = isFailure(values.reason) && values.reason.code === COMFY_SILENT;
      // The limit follows the latest error, while the clock runs from the first try. After 20
      // seconds a silent ComfyUI is still waited for, but one that is unready for another reason
      // is given up.
      const hasWaited = performance.now() - begun > (isSilent ? SILENCE_MS : UNREADY_MS);
      if (code !== 'COMFY_RUNTIME_NOT_READY' || hasWaited) throw error;
      // Without `ref: false` this pause alone would keep the process alive.
      await sleep(PAUSE_MS, undefined, { ref: false });
    }
  }
}

export function createRunLeases({
  runtimeService,
  selection,
}: {
  runtimeService: Pick<WebRuntimeService, 'ensure' | 'release'>;
  selection: ReturnType<typeof createComfyRunRuntimeSelection>;
}) {
  const leases = new Map<string, Promise<RunLease>>();

  async function ensure(port: number, options: LeaseOptions): Promise<RunLease> {
    const { allowStart = true, enforceRoot, executionOwner, product } = options;
    // A product's own root takes precedence over `managedRoot`, and is prepared only if starting
    // is allowed.
    const managedRoot = product
      ? await selection.resolveStoredManagedRoot(product, { prepareReviewedRuntime: allowStart })
      : options.managedRoot || (await selection.resolveStoredManagedRoot());
    const policy = options.disablePinnedMemoryOnWindowsRocm;
    // `null` for the owner and `false` for the policy are passed on as values; only an absent one
    // leaves out its key.
    const request = {
      kind: 'comfyui' as const,
      port,
      managedRoot: managedRoot || undefined,
      launchArgs: (await selection.resolveStoredLaunchArgs()) || undefined,
      ...(enforceRoot && { enforceRoot }),
      ...(executionOwner !== undefined && { executionOwner }),
      ...(typeof policy === 'boolean' && { disablePinnedMemoryOnWindowsRocm: policy }),
    };
    const take = () => runtimeService.ensure(request, { allowStart });
    const state = await (options.isHasty ? take() : whenItAnswers(take));
    // Owner and root stay with the lease, because `release` gets only the id and decides by them.
    return {
      ...state,
      ...(executionOwner !== undefined && { executionOwner }),
      ...(managedRoot && { managedRuntimeRoot: managedRoot }),
    };
  }

  return Object.freeze({
    /** Nothing for a ComfyUI that isn't held. All who take one id share it. */
    async take(id: string, endpoint: RunEndpoint, options: LeaseOptions = {}): Promise<RunLease | undefined> {
      const port = portOf(endpoint);
      if (endpoint.mode !== 'local-comfyui' || ![COMFY_MANAGED_PORT, COMFY_EXTERNAL_PORT].includes(port)) {
        return undefined;
      }
      // There is no await between this look and the `set`, so two callers at once can't both start
      // a runtime. Whoever comes second gets the first one's lease, and its own options have no
      // effect.
      const known = leases.get(id);
      if (known) return known;
      const pending = ensure(port, options);
      leases.set(id, pending);
      try {
        return await pending;
      } catch (error) {
        // A failed try is removed so that the next `take` starts afresh, but not if another
        // promise has the place by now.
        if (leases.get(id) === pending) leases.delete(id);
        throw error;
      }
    },

    /** A second release finds nothing to give back. */
    async release(id: string, run: { failed?: boolean; failure?: ComfyRunFailure } = {}): Promise<void> {
      const pending = leases.get(id);
      const lease = await pending?.catch(() => undefined);
      // Another release may have finished during the await. Without the second look at the map the
      // runtime would be given back twice for one lease.
      if (!lease || leases.get(id) !== pending) return;
      leases.delete(id);
      const deviceFault = run.failed ? comfyRunDeviceFault(run.failure, lease) : undefined;
      // Failure comes first: a failed run without an owner reports `failedRun`, not
      // `releaseAfterRun`.
      const outcome = run.failed
        ? { failedRun: true, ...(deviceFault && { deviceFault }) }
        : lease.executionOwner === null
          ? { releaseAfterRun: true }
          : {};
      runtimeService.release({ kind: 'comfyui' }, outcome);
    },

    // True already while the runtime is still starting; `get` waits for the outcome and gives
    // nothing if it failed.
    has: (id: string) => leases.has(id),
    get: async (id: string) => leases.get(id)?.catch(() => undefined),
    ids: () => [...leases.keys()],
  });
}
