// The one accessor through which the page reaches its backend: `getLocalBackend(scope).projectOpen({ … })`.
//
// It always answers a whole object. An operation that the backend doesn't offer (a phone and a plain browser offer less
// than the desktop) is there all the same, and its promise fails with `operation_unavailable`: nothing has to be guarded,
// and nobody takes for done what wasn't. Where a control is better hidden, or a thing may as well be left, ask
// `offers(name)` first.
import { failure } from '../../config/contracts/failure.ts';
import type {
  BackendTraits,
  LocalBackend as Offered,
  WholeBackend,
} from '../../config/contracts/local-backend-api.ts';
import { type CanvasScope, scopedToCanvas } from './canvas-scope.ts';
import { getLocalBackend as offeredBackend } from './local-backend.ts';

export type { CanvasScope, WholeBackend as LocalBackend };

const TRAITS: Readonly<Record<keyof BackendTraits, true>> = {
  authorityDescriptor: true,
  runtimeKind: true,
  agentBridgeOrigin: true,
  agentProfileBundle: true,
  projectReadWebFileSupportsAbort: true,
  workspacePersistencePendingCount: true,
  workspacePersistenceDrainAccepted: true,
  workspacePersistenceCancelDrain: true,
};
const NOTHING_OFFERED: Offered = {};
const whole = new WeakMap<Offered, WholeBackend>();

/** The backend, or a view of it that fills in the scope's canvas. */
export function getLocalBackend(scope?: CanvasScope): WholeBackend {
  const backend = wholeBackend(offeredBackend() ?? NOTHING_OFFERED);
  return scope ? scopedToCanvas(backend, scope) : backend;
}

/** The same object each time. */
export function wholeBackend(offered: Offered): WholeBackend {
  const known = whole.get(offered);
  if (known) return known;
  const isOffered = (name: string) => typeof Reflect.get(offered, name) === 'function';
  const offers = (...names: string[]) => names.every(isOffered);
  // Over an object of its own: a proxy must hand out the members of a frozen backend as they are.
  const made = new Proxy({} as WholeBackend, {
    get(_, name) {
      if (name === 'offers') return offers;
      const member = Reflect.get(offered, name);
      // An object with a `then` would be awaited.
      if (member !== undefined || typeof name !== 'string' || name in TRAITS || name === 'then')
        return member;
      return name.startsWith('on') ? () => hearNothing : () => unavailable(name);
    },
  });
  whole.set(offered, made);
  return made;
}

const hearNothing = (): void => {};

async function unavailable(operation: string): Promise<never> {
  throw failure('operation_unavailable', { operation });
}
