/*
 * The one gate to the long-lived helpers. Whoever needs one takes a lease and gives it back; a helper that nobody has
 * held for a while is ended, or asked to free its memory. Decisions that follow a wait look again whether the process
 * they were about is still the one that runs.
 */
import { failure } from '../../config/contracts/failure.ts';
import { unavailableService } from '../../config/contracts/unavailable-service.ts';
import { type IdleVerdict, inspectAgentBridgeChildren, probeAgentBridgeIdle } from './agent-bridge-idle.ts';
import { reusableManagedRuntime } from './agent-bridge-status.ts';
import { COMFY_MANAGED_PORT, type ComfyPreparation, createComfyLauncher } from './comfy-launch.ts';
import type {
  ComfyAccess,
  ComfyHealth,
  HelperKind,
  LeasedRuntime,
  RuntimeLeaseRequest,
  RuntimeReleaseOptions,
} from './runtime-lease.ts';
import type { RuntimeState, RuntimeSupervisor } from './runtime-supervisor.ts';

export interface RuntimeAuthority {
  /** Takes a lease and answers a ready helper; a failure gives the lease back. */
  ensure(request: RuntimeLeaseRequest, options?: { allowStart?: boolean }): Promise<LeasedRuntime>;
  /**
   * Gives one lease back and answers at once with the present state; the ending of an idle helper
   * comes later, from a timer. A release without a lease leaves the count at 0.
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
   * A kind that was never leased or released is absent; one whose leases were all given back stays
   * listed with 0.
   */
  leases: Partial<Record<HelperKind, number>>;
  idleMs: number;
  comfyIdleMs: number;
}

/** Without access to ComfyUI, whoever wants one is refused with "COMFY_RUNTIME_UNAVAILABLE". */
export interface RuntimeAuthorityOptions extends Partial<ComfyAccess> {
  supervisor: RuntimeSupervisor;
  hostPid: number;
  ensureAgentBridge(): Promise<RuntimeState>;
  /** An idle ComfyUI runs on without its models. */
  keepComfyReady?: boolean;
  /**
   * The bridge then gets no idle timer, but stopOwned still ends it.
   */
  keepAgentBridgeReady?: boolean;
  idleMs?: number;
  comfyIdleMs?: number;
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
  /** Writes the paths of the models; its signature tells whether they have changed. */
  prepareComfy?(managedRoot: string | undefined): Promise<ComfyPreparation | undefined>;
  bridgeIdleProbe?(process: { pid: number; port: number }): Promise<IdleVerdict>;
  /**
   * Asked only when bridgeIdleProbe failed or could not verify its answer.
   */
  bridgeChildrenProbe?(process: { pid: number }): Promise<IdleVerdict>;
  platform?: string;
}

interface IdleTimer {
  handle: unknown;
  /**
   * Set once the timer has fired and its probe runs, so that the same timer cannot start a second
   * one.
   */
  isProbing: boolean;
}

/**
 * Upper limit for the next look at a ComfyUI whose idleness is unclear: with comfyIdleMs at 300000
 * it comes after 30000, with 5000 after 5000.
 */
const UNCERTAIN_COMFY_MS = 30_000;
const FAILED_RELEASE_MS = 10_000;

export function createRuntimeAuthority(options: RuntimeAuthorityOptions): RuntimeAuthority {
  const { supervisor, keepComfyReady = false, idleMs = 30_000, comfyIdleMs = 300_000 } = options;
  const unavailable = unavailableService<ComfyAccess>('COMFY_RUNTIME_UNAVAILABLE');
  const {
    healthProbe = unavailable.healthProbe,
    releaseComfyModels = unavailable.releaseComfyModels,
    comfySpec = unavailable.comfySpec,
  } = options;
  const { setTimer = unrefTimer, clearTimer = (timer: unknown) => clearTimeout(timer as NodeJS.Timeout) } =
    options;
  const { bridgeIdleProbe = probeAgentBridgeIdle, bridgeChildrenProbe = inspectAgentBridgeChildren } =
    options;
  const leases = new Map<HelperKind, number>();
  const timers = new Map<HelperKind, IdleTimer>();
  // The end or reload in flight for a kind. ensure waits for it before it looks for a running
  // helper, and stop joins it.
  const stopping = new Map<HelperKind, Promise<RuntimeState>>();
  // The one release of models in flight; both ensure and stop wait for it, so that no run starts
  // and no process ends in the middle of it.
  let releasingModels: Promise<void> | undefined;
  // This and releaseAfterRun ask for reclaiming as soon as the last lease is back. They outlive a
  // failed attempt and are cleared by a release that succeeded or by the end of the process.
  let reclaimAfterFailure = false;
  let releaseAfterRun = false;
  // Undefined while no execution has named itself since the last release of models; null when the
  // last one had no agent.
  let executionOwner: string | null | undefined;
  let isClosed = false;

  const count = (kind: HelperKind) => leases.get(kind) ?? 0;
  const assertKind = (kind: unknown) => {
    if (kind !== 'agent-bridge' && kind !== 'comfyui') throw new Error('RUNTIME_KIND_INVALID');
  };
  const assertOpen = () => {
    if (isClosed) throw failure('COMFY_RUNTIME_NOT_READY');
  };
  /** Known as in flight until it settles. */
  const whileStopping = (kind: HelperKind, work: Promise<RuntimeState>) => {
    // The comparison uses the wrapped promise, since that is what the map holds; a later entry for
    // the same kind is left alone.
    const settled = work.finally(() => {
      if (stopping.get(kind) === settled) stopping.delete(kind);
    });
    stopping.set(kind, settled);
    return settled;
  };
  const comfy = createComfyLauncher({
    supervisor,
    healthProbe,
    comfySpec,
    hostPid: options.hostPid,
    platform: options.platform ?? process.platform,
    prepareComfy: options.prepareComfy,
    leaseCount: () => count('comfyui'),
    assertOpen,
    reload: (reload) => whileStopping('comfyui', reload),
    onReplaced() {
      reclaimAfterFailure = false;
    },
  });
  const comfyHasFault = () => comfy.hasDeviceFault(supervisor.snapshot('comfyui'));

  // Dropping the timer also defeats a probe that already runs: its isSameIdle no longer finds the
  // timer in the map.
  function acquire(kind: HelperKind): void {
    cancelIdle(kind);
    leases.set(kind, count(kind) + 1);
  }

  // Lowers the count first, then notes what the run left behind, and arms the idle timer only for
  // the last lease. With two leases, the first drop goes from 2 to 1 and schedules nothing.
  function drop(kind: HelperKind, outcome: RuntimeReleaseOptions = {}): void {
    const previous = count(kind);
    leases.set(kind, Math.max(0, previous - 1));
    if (!supervisor.owns(kind)) return;
    if (kind === 'comfyui' && previous > 0) {
      if (outcome.failedRun) {
        const { pid, generation } = supervisor.snapshot(kind);
        const fault = outcome.deviceFault;
        // A run may report its fault after the process was replaced, so both pid and generation
        // must match, or a healthy successor would be marked.
        if (fault?.pid && fault.pid === pid && fault.generation === generation)
          comfy.reportDeviceFault(fault);
        // Where an idle ComfyUI is ended anyway and has no fault, a failed run changes nothing and
        // the usual idle time applies.
        if (keepComfyReady || comfyHasFault()) reclaimAfterFailure = true;
      }
      if (outcome.releaseAfterRun) releaseAfterRun = true;
    }
    if (count(kind) > 0) return;
    // Undefined picks the default delay of the kind, while 0 has the check run as soon as the
    // timer can fire.
    scheduleIdle(kind, kind === 'comfyui' && (reclaimAfterFailure || releaseAfterRun) ? 0 : undefined);
  }

  async function ensure(
    request: RuntimeLeaseRequest,
    execution: { allowStart?: boolean } = {},
  ): Promise<LeasedRuntime> {
    const { kind } = request;
    const allowStart = execution.allowStart !== false;
    assertKind(kind);
    assertOpen();
    // With 'a' recorded, a request for 'b' or null is a new owner; one for 'a', or one that names
    // nobody, is not. A recorded null never makes the next owner new.
    const hasNewOwner =
      Boolean(executionOwner) &&
      request.executionOwner !== undefined &&
      request.executionOwner !== executionOwner;
    // Worked out before acquire, because the request's own lease would already make the count 1.
    // Other holders rule out renewal, as they may be using the models.
    const renews =
      kind === 'comfyui' &&
      allowStart &&
      (reclaimAfterFailure || releaseAfterRun || hasNewOwner) &&
      count(kind) === 0;
    // Taken before the first wait, so that no idle timer can end the helper while this request is
    // still on its way.
    acquire(kind);
    try {
      // A release that is already running is awaited below instead of being asked for twice.
      if (renews && !releasingModels && !comfyHasFault()) {
        await renewComfy(request.port || COMFY_MANAGED_PORT);
      }
      // If that release failed, its error ends this request too, and the lease goes back in the
      // catch.
      if (kind === 'comfyui') await releasingModels;
      await stopping.get(kind);
      // stopOwned may have closed the authority during the waits above; without this second look a
      // helper would be started after the end.
      assertOpen();
      if (kind === 'agent-bridge') {
        const running = supervisor.owns(kind) && reusableManagedRuntime(supervisor.snapshot(kind));
        const state = running || (await options.ensureAgentBridge());
        return { ...state, leaseCount: count(kind) };
      }
      // Recorded only after the waits, since a finished release of models resets the owner and
      // would wipe an earlier entry.
      if (request.executionOwner !== undefined) executionOwner = request.executionOwner;
      const state = await comfy.ensure(request, allowStart);
      return { ...state, leaseCount: count(kind) };
    } catch (error) {
      drop(kind);
      throw error;
    }
  }

  /** The models of an earlier run make room, unless the process has work again by the time it would be asked. */
  async function renewComfy(port: number): Promise<void> {
    const before = supervisor.snapshot('comfyui');
    // Compares with the process seen at the start, and also demands that it is managed, ready and
    // on the requested port.
    const isThatProcess = () => {
      const { ownership, status, port: itsPort, pid, generation } = supervisor.snapshot('comfyui');
      return (
        supervisor.owns('comfyui') &&
        ownership === 'managed' &&
        status === 'ready' &&
        itsPort === port &&
        pid === before.pid &&
        generation === before.generation
      );
    };
    if (!isThatProcess()) return;
    await releaseReadyComfyModels(port, async () => {
      // The health check comes right before the release, and the identity is tested after its
      // answer, because the process may have changed while it was awaited.
      const health = await healthProbe(port);
      return !isClosed && health.ready && health.busy === false && isThatProcess();
    });
  }

  function releaseReadyComfyModels(port: number, confirmIdle?: () => Promise<boolean>): Promise<void> {
    const release = async () => {
      // A refusal leaves the flags and the owner as they are, so a later request or idle check can
      // try again.
      if (confirmIdle && !(await confirmIdle())) return;
      // The flags fall only after success. When this throws they stay set, which makes
      // reclaimComfy retry after 10000 instead of the full idle time.
      await releaseComfyModels(port);
      reclaimAfterFailure = false;
      releaseAfterRun = false;
      executionOwner = undefined;
    };
    const running = release().finally(() => {
      if (releasingModels === running) releasingModels = undefined;
    });
    releasingModels = running;
    return running;
  }

  function cancelIdle(kind: HelperKind): void {
    clearTimer(timers.get(kind)?.handle);
    timers.delete(kind);
  }

  // Replaces an earlier timer, so a kind has at most one. The timer object serves as identity for
  // the checks after each wait.
  function scheduleIdle(kind: HelperKind, delay = kind === 'comfyui' ? comfyIdleMs : idleMs): void {
    cancelIdle(kind);
    if (isClosed || (kind === 'agent-bridge' && options.keepAgentBridgeReady)) return;
    const timer: IdleTimer = { handle: undefined, isProbing: false };
    timer.handle = setTimer(() => {
      // Nobody awaits a timer's work, so a failure is caught and logged here rather than becoming
      // an unhandled rejection.
      reclaimIdle(kind, timer).catch((error) => console.error('RUNTIME_IDLE_RECLAIM_FAILED', kind, error));
    }, delay);
    timers.set(kind, timer);
  }

  /** Ends the helper only when it is surely idle; in doubt, it is looked at again later. */
  async function reclaimIdle(kind: HelperKind, timer: IdleTimer): Promise<void> {
    const isSameIdle = startProbing(kind, timer);
    if (isSameIdle) await (kind === 'comfyui' ? reclaimComfy(isSameIdle) : reclaimBridge(isSameIdle));
  }

  /** Answers whether it is still the idle process that the timer was armed for. */
  function startProbing(kind: HelperKind, timer: IdleTimer): (() => boolean) | undefined {
    const before = supervisor.snapshot(kind);
    const isSameIdle = () => {
      const { pid, generation } = supervisor.snapshot(kind);
      return (
        timers.get(kind) === timer &&
        count(kind) === 0 &&
        supervisor.owns(kind) &&
        pid === before.pid &&
        generation === before.generation
      );
    };
    if (timer.isProbing || !isSameIdle()) return undefined;
    timer.isProbing = true;
    return isSameIdle;
  }

  // Asks the bridge first and looks at its child processes only if that gave no verified answer. A
  // probe that throws counts as unverified, and a bridge that is busy or unclear gets another full
  // idleMs.
  async function reclaimBridge(isSameIdle: () => boolean): Promise<void> {
    const kind = 'agent-bridge';
    const { pid = 0, port = 0 } = supervisor.snapshot(kind);
    const unverified = (): IdleVerdict => ({ verified: false });
    let verdict = await bridgeIdleProbe({ pid, port }).catch(unverified);
    if (!isSameIdle()) return;
    if (!verdict.verified) {
      verdict = await bridgeChildrenProbe({ pid }).catch(unverified);
      if (!isSameIdle()) return;
    }
    if (!verdict.verified || !verdict.idle) return scheduleIdle(kind);
    timers.delete(kind);
    await stopIdle(kind);
  }

  // A failed health check leaves busy undefined, which counts as uncertain, not idle. A process
  // that is not ready may pass only if it has a device fault, and even then only when it says it
  // is not busy.
  async function reclaimComfy(isSameIdle: () => boolean): Promise<void> {
    const kind = 'comfyui';
    const { port = COMFY_MANAGED_PORT } = supervisor.snapshot(kind);
    const health = await healthProbe(port).catch((): ComfyHealth => ({ ready: false }));
    if (!isSameIdle()) return;
    if (health.busy !== false || !(health.ready || comfyHasFault())) {
      return scheduleIdle(kind, Math.min(comfyIdleMs, UNCERTAIN_COMFY_MS));
    }
    timers.delete(kind);
    if (!keepComfyReady || comfyHasFault()) return stopIdle(kind);
    try {
      // After success no new timer is armed: the process stays up without models until the next
      // lease is given back.
      await releaseReadyComfyModels(port);
    } catch {
      // Whoever took a lease during the failed attempt will arm the timer again when giving it
      // back.
      if (count(kind) > 0 || !supervisor.owns(kind)) return;
      scheduleIdle(kind, reclaimAfterFailure || releaseAfterRun ? FAILED_RELEASE_MS : undefined);
    }
  }

  async function stopIdle(kind: HelperKind): Promise<void> {
    await stop(kind);
    // Still owned after the stop means that it did not end, so it is tried again after the usual
    // idle time.
    if (supervisor.owns(kind)) {
      if (count(kind) === 0) scheduleIdle(kind);
    } else if (kind === 'comfyui') {
      comfy.forgetDeviceFault();
      reclaimAfterFailure = false;
      releaseAfterRun = false;
      // An execution that waited for the stop has named its own by now.
      if (count(kind) === 0) executionOwner = undefined;
    }
  }

  async function stop(kind: HelperKind): Promise<RuntimeState> {
    // Lets a release of models finish first; whether it succeeded does not matter to a process
    // that is about to end.
    if (kind === 'comfyui') await releasingModels?.catch(() => {});
    const inFlight = stopping.get(kind);
    if (inFlight) return inFlight;
    // One whose port is still being checked is not owned yet, and would come up after the end.
    const hasProcess = supervisor.owns(kind) || supervisor.snapshot(kind).status === 'starting';
    return hasProcess ? whileStopping(kind, supervisor.stop(kind)) : supervisor.snapshot(kind);
  }

  async function stopOwned(kind?: HelperKind): Promise<RuntimeState | [RuntimeState, RuntimeState]> {
    // Ending one kind leaves the authority open, so a later ensure can start that helper again.
    if (kind !== undefined) {
      assertKind(kind);
      cancelIdle(kind);
      return stop(kind);
    }
    // Set before the stops begin, so that requests waiting in ensure fail at their second check.
    // It is never reset.
    isClosed = true;
    cancelIdle('agent-bridge');
    cancelIdle('comfyui');
    return Promise.all([stop('agent-bridge'), stop('comfyui')]);
  }

  return Object.freeze({
    ensure,
    release({ kind }, outcome) {
      assertKind(kind);
      drop(kind, outcome);
      return { ...supervisor.snapshot(kind), leaseCount: count(kind) };
    },
    stopOwned: stopOwned as RuntimeAuthority['stopOwned'],
    // Sorted by kind, so the order does not depend on which helper was leased first.
    snapshot: () => ({
      helpers: supervisor.all(),
      leases: Object.fromEntries([...leases].sort(([a], [b]) => (a < b ? -1 : 1))),
      idleMs,
      comfyIdleMs,
    }),
  } satisfies RuntimeAuthority);
}

/** An idle helper never keeps the process alive. */
function unrefTimer(run: () => void, ms: number): unknown {
  return setTimeout(run, ms).unref();
}
