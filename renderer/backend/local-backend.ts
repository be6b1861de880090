// The one accessor through which the page reaches its backend: `getLocalBackend(scope).projectOpen({ … })`.
//
// It always answers a whole object. An operation that the backend doesn't offer (a phone and a plain browser offer less
// than the desktop) is there all the same, and its promise fails with `operation_unavailable`: nothing has to be guarded,
// and nobody takes for done what wasn't. Where a control is better hidden, or a thing may as well be left, ask
// `offers(name)` first.
import { failure } from '../../config/contracts/failure.ts';
import type {
  BackendCalls,
  BackendTraits,
  LocalBackend,
  OfferedBackend,
} from '../../config/contracts/local-backend-api.ts';
import { type CanvasScope, scopedToCanvas } from './canvas-scope.ts';
import { offeredBackend } from './offered-backend.ts';

export type { CanvasScope, LocalBackend };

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
const whole = new WeakMap<OfferedBackend, LocalBackend>();

/** The backend, or a view of it that fills in the scope's canvas. */
export function getLocalBackend(scope?: CanvasScope): LocalBackend {
  const backend = wholeBackend(offeredBackend());
  return scope ? scopedToCanvas(backend, scope) : backend;
}

/** The same object each time. */
export function wholeBackend(offered: OfferedBackend): LocalBackend {
  const known = whole.get(offered);
  if (known) return known;
  const isOffered = (name: string) => typeof Reflect.get(offered, name) === 'function';
  const offers = (...names: string[]) => names.every(isOffered);
  // Over an object of its own: a proxy must hand out the members of a frozen backend as they are. It keeps what is absent:
  // a component that depends on an operation must get the same one each time.
  const made = new Proxy({} as LocalBackend, {
    get(absent, name) {
      if (name === 'offers') return offers;
      const member = Reflect.get(offered, name);
      // An object with a `then` would be awaited.
      if (member !== undefined || typeof name !== 'string' || name in TRAITS || name === 'then')
        return member;
      const call = name.startsWith('on') ? () => hearNothing : () => unavailable(name);
      if (!Object.hasOwn(absent, name)) Object.assign(absent, { [name]: call });
      return Reflect.get(absent, name);
    },
    set: (_, name, value) => Reflect.set(offered, name, value),
  });
  for (const given of [offered, made]) whole.set(given, made);
  return made;
}

/** The same backend with some operations done in another way. What it lacks is still absent. */
export function withOperations(backend: LocalBackend, own: Partial<BackendCalls>): LocalBackend {
  return new Proxy({} as LocalBackend, {
    get: (_, name) => Reflect.get(name in own ? own : backend, name),
  });
}

const hearNothing = (): void => {};

async function unavailable(operation: string): Promise<never> {
  throw failure('operation_unavailable', { operation });
}
