// One start of a supervised process: from the check of its port to its own word that it is ready.
import type { ChildProcess } from 'node:child_process';
import { messageOf } from '../../config/contracts/failure.ts';
import { isPositiveWhole } from '../../config/contracts/json-values.ts';
import type { RuntimeOperationRegistry } from './runtime-operation-registry.ts';
import type { RuntimeState, RuntimeStatePatch, RuntimeStateStore } from './runtime-state-store.ts';
import type { Clock, PreflightOutcome, RuntimeProcessBoundary } from './runtimeProcessBoundary.ts';
import { collectStderr } from './stderr-tail.ts';

export interface RuntimeSpec {
  /** An absolute path. */
  command: string;
  args?: readonly string[];
  cwd?: string;
  /** The whole environment. */
  env?: NodeJS.ProcessEnv;
  windowsHide?: boolean;
  port?: number;
  /** For everything from the request on. */
  startupTimeoutMs?: number;
  protocolVersion: string;
  /**
   * Must answer with the pid of the started child and the protocolVersion of this spec, or the
   * start fails.
   */
  readiness(started: StartedChild): Promise<RuntimeReadiness>;
  ownership?: 'managed';
  managedKind?: string;
}

export interface StartedChild {
  child: ChildProcess;
  pid: number;
  port: number | undefined;
  generation: number;
}

export interface RuntimeReadiness {
  readonly ready: boolean;
  readonly pid: number;
  readonly protocolVersion: string;
  readonly providers?: Readonly<Record<string, unknown>>;
  readonly models?: Readonly<Record<string, unknown>>;
}

/** The second form is for a child whose process id is known only some time after it was asked for. */
export type SpawnedProcess = ChildProcess | { process: ChildProcess; deferredPid: true };

export interface Supervision {
  states: RuntimeStateStore;
  operations: RuntimeOperationRegistry;
  boundary: RuntimeProcessBoundary;
  /** The processes that this supervisor owns. */
  children: Map<string, ChildProcess>;
  clock: Clock;
  spawnProcess(spec: RuntimeSpec): SpawnedProcess;
}

export interface StartRequest {
  name: string;
  spec: RuntimeSpec;
  /**
   * The number of the request this start serves. Once the store holds another for the name, a
   * later request has taken over and this start must not write its outcome.
   */
  intent: number;
  /**
   * A moment on the supervision's clock, not a duration.
   */
  deadline: number;
  /** The process that a restart has just ended on the same port. */
  releasedPid?: number;
}

interface Failure {
  errorCode: string;
  lastError: string;
}

export const UNCONFIRMED_END = 'owned process tree termination was not confirmed';

const PORT_DRAIN_MS = 4000;
const PORT_DRAIN_POLL_MS = 100;
const PID_POLL_MS = 10;

/**
 * Checks the port, spawns, registers the child and waits for readiness. A taken port or a failed
 * spawn comes back as an error state, not as a rejection.
 */
export async function startRuntime(supervision: Supervision, request: StartRequest): Promise<RuntimeState> {
  const { states, children } = supervision;
  const { name, spec, intent } = request;
  // A request that was overtaken, or whose name already has a child, gets the present state and
  // uses up no generation.
  if (states.intent(name) !== intent || children.has(name)) return states.snapshot(name);
  const generation = states.nextGeneration(name);
  const write = (patch: RuntimeStatePatch) => states.set(name, generation, patch);
  write({
    status: 'starting',
    startupPhase: 'checking-port',
    ownership: 'managed',
    command: spec.command,
    port: spec.port,
    pid: undefined,
  });

  const port = await checkPort(supervision, request, generation);
  if ('cancelled' in port) return write({ status: 'stopping', pid: undefined });
  if ('errorCode' in port) {
    const lastError =
      port.errorCode === 'PORT_INSPECTION_FAILED'
        ? 'runtime port inspection failed'
        : 'runtime startup deadline elapsed';
    return write({ status: 'error', errorCode: port.errorCode, pid: undefined, lastError });
  }
  // The port check took time, so the request may be outdated. From here to the registered cancel
  // handle a successful start has no further wait, so no other request can slip in between.
  if (states.intent(name) !== intent || states.generation(name) !== generation) return states.snapshot(name);
  if (port.listening) {
    return write({
      status: 'error',
      errorCode: 'PORT_OWNED_EXTERNALLY',
      ownerPid: port.pid,
      lastError: `port ${spec.port} is already owned`,
    });
  }

  let spawned: SpawnedProcess;
  try {
    spawned = supervision.spawnProcess(spec);
  } catch (error) {
    return write({ status: 'error', errorCode: 'SPAWN_FAILED', lastError: messageOf(error) });
  }
  const child = spawned && 'process' in spawned ? spawned.process : spawned;
  // A child announced as deferred whose pid is already there is treated like an ordinary one.
  const isDeferred = spawned && 'deferredPid' in spawned && child?.pid === undefined;
  if (!child || typeof child.once !== 'function' || !(isDeferred || isPositiveWhole(child.pid))) {
    // This child never enters the children map, so it is ended here, or nothing would keep track
    // of it.
    if (child) await supervision.boundary.terminateOwned(name, child, { tree: true }).catch(() => {});
    return write({
      status: 'error',
      errorCode: 'SPAWN_PROTOCOL_INVALID',
      lastError: 'spawn did not return an owned child with pid/events',
    });
  }
  // Must precede awaitReadiness, whose isHeld test relies on this entry.
  children.set(name, child);
  write({ startupPhase: 'waiting-readiness', pid: child.pid });
  return awaitReadiness(supervision, request, { child, generation, isDeferred });
}

/** The port of a process that was just ended may take a moment to become free. */
async function checkPort(
  { boundary, states, clock }: Supervision,
  { name, spec, intent, deadline, releasedPid }: StartRequest,
  generation: number,
): Promise<PreflightOutcome> {
  // Waits for at most 4000, and never past the deadline of the start.
  const drained = Math.min(deadline, clock.now() + PORT_DRAIN_MS);
  for (;;) {
    const found = await boundary.inspectPortUntilDeadline(name, spec.port, generation, deadline);
    // Only a restart waits, and only while the listener is unknown or the process just ended. Any
    // other pid on the port is answered at once and leads to PORT_OWNED_EXTERNALLY.
    const mayBecomeFree =
      releasedPid !== undefined &&
      'listening' in found &&
      found.listening &&
      (found.pid === undefined || found.pid === releasedPid) &&
      clock.now() < drained &&
      states.intent(name) === intent;
    if (!mayBecomeFree) return found;
    await new Promise<void>((resolve) => clock.setTimer(resolve, PORT_DRAIN_POLL_MS));
  }
}

/**
 * Readiness, timeout, cancel, error and exit compete here, and the first to pass decide settles
 * the promise. Later ones change nothing about the answer, though an exit still updates the state.
 */
function awaitReadiness(
  supervision: Supervision,
  { name, spec, intent, deadline }: StartRequest,
  { child, generation, isDeferred }: { child: ChildProcess; generation: number; isDeferred: boolean },
): Promise<RuntimeState> {
  const { states, operations, boundary, children, clock } = supervision;
  const { promise, resolve } = Promise.withResolvers<RuntimeState>();
  // isHeld asks whether this child is still the registered one; isCurrent asks in addition that no
  // later request has come. Exits need only the first, outcomes of the start need both.
  const isHeld = () => states.generation(name) === generation && children.get(name) === child;
  const isCurrent = () => states.intent(name) === intent && isHeld();
  const stderrTail = collectStderr(child.stderr, isHeld);
  let isDecided = false;
  let hasBegun = false;
  let pidTimer: unknown;

  /** True for the one who decides the outcome. */
  const decide = () => {
    if (isDecided) return false;
    isDecided = true;
    clock.clearTimer(deadlineTimer);
    clock.clearTimer(pidTimer);
    // Only the handle of this generation is removed, since a later start may have set its own.
    if (operations.pendingStart(name)?.generation === generation) operations.setPendingStart(name, undefined);
    return true;
  };
  const settle = (patch: RuntimeStatePatch) => {
    // When a later request has taken over, the patch is dropped and the state as it stands is
    // answered. That is why callers can pass an empty patch merely to finish.
    if (decide()) resolve(isCurrent() ? states.set(name, generation, patch) : states.snapshot(name));
  };
  const fail = (errorCode: string, lastError: string) => {
    // Decides before the process is ended, so that the exit this causes cannot become the answer.
    // The caller gets the result only after the termination was tried.
    if (decide()) resolve(endFailed({ errorCode, lastError }));
  };

  async function endFailed(failure: Failure): Promise<RuntimeState> {
    if (!isCurrent()) return states.snapshot(name);
    const identity = { pid: child.pid, generation, tree: true } as const;
    try {
      await boundary.terminateOwned(name, child, identity, () =>
        confirmLateStop(supervision, name, child, generation),
      );
    } catch (error) {
      // The child stays in the map and its pid in the state, as it may still run. The first reason
      // moves to causeCode, and confirmLateStop later recognises this case by TERMINATION_FAILED.
      return states.set(name, generation, {
        status: 'error',
        errorCode: 'TERMINATION_FAILED',
        causeCode: failure.errorCode,
        terminationError: messageOf(error),
        lastError: failure.lastError || UNCONFIRMED_END,
        stderrTail: stderrTail(),
        pid: child.pid,
      });
    }
    // The exit handler may have removed it already, and another child must not be removed in its
    // place.
    if (children.get(name) === child) children.delete(name);
    return states.set(name, generation, {
      status: 'error',
      ...failure,
      stderrTail: stderrTail(),
      pid: undefined,
    });
  }

  async function askReadiness(pid: number): Promise<void> {
    try {
      const answer = await spec.readiness({ child, pid, port: spec.port, generation });
      if (!isCurrent()) return settle({});
      // Comparing the pid keeps an answer from a different process from passing as this child's.
      const isValid =
        answer?.ready === true && answer.protocolVersion === spec.protocolVersion && answer.pid === pid;
      if (!isValid) return fail('READINESS_PROTOCOL_INVALID', 'runtime readiness response is invalid');
      const { protocolVersion, providers, models } = answer;
      settle({ status: 'ready', pid, protocolVersion, providers, models, readyAt: clock.now() });
    } catch (error) {
      fail('READINESS_FAILED', messageOf(error));
    }
  }

  const begin = () => {
    // The spawn event and the pid poll can both lead here, but readiness is asked once.
    if (isDecided || hasBegun) return;
    hasBegun = true;
    if (!isCurrent()) return settle({});
    const { pid } = child;
    if (!isPositiveWhole(pid)) {
      return fail('SPAWN_PROTOCOL_INVALID', 'spawn event did not expose an owned child pid');
    }
    // For a deferred child this is where the pid first reaches the state.
    if (states.snapshot(name).pid !== pid) states.set(name, generation, { pid });
    queueMicrotask(() => void askReadiness(pid));
  };
  const beginWithPid = () => {
    // Called by the spawn event, the microtask and its own timer; clearing first keeps a single
    // poll running. It repeats every 10 until the pid is there or the outcome is decided.
    clock.clearTimer(pidTimer);
    if (isPositiveWhole(child.pid)) begin();
    else if (!isDecided) pidTimer = clock.setTimer(beginWithPid, PID_POLL_MS);
  };

  const deadlineTimer = clock.setTimer(
    () => fail('STARTUP_TIMEOUT', 'runtime did not become ready before timeout'),
    Math.max(0, deadline - clock.now()),
  );
  operations.setPendingStart(name, {
    generation,
    // Only ends the waiting and marks the state as stopping; the child stays registered, and
    // ending it is left to whoever cancelled.
    cancel() {
      if (decide()) resolve(states.set(name, generation, { status: 'stopping', pid: child.pid }));
    },
  });
  child.once('error', (error) => fail('CHILD_ERROR', messageOf(error)));
  child.once('exit', (exitCode, exitSignal) => {
    // Also when a later request has come that found the process running: it is gone all the same.
    if (!isHeld()) return;
    // Built before decide runs, so isDecided still tells whether readiness came first. Exit code 1
    // after it gives "runtime exited after readiness (1)"; without a code the signal is named, and
    // code 0 is kept as 0.
    const crashed: RuntimeStatePatch = {
      status: 'crashed',
      errorCode: 'CHILD_EXIT',
      exitCode,
      exitSignal,
      pid: undefined,
      stderrTail: stderrTail(),
      lastError: `runtime exited ${isDecided ? 'after' : 'before'} readiness (${exitCode ?? exitSignal ?? 'unknown'})`,
    };
    const state = states.set(name, generation, crashed);
    if (decide()) resolve(state);
    children.delete(name);
  });
  if (isDeferred) {
    child.once('spawn', beginWithPid);
    // Looks without waiting for the event as well, in case the pid is already known.
    queueMicrotask(beginWithPid);
  } else if (child.spawnfile) queueMicrotask(begin);
  else child.once('spawn', begin);
  return promise;
}

/** A process that was given up as not ending has ended after all. */
export function confirmLateStop(
  { states, children }: Supervision,
  name: string,
  child: ChildProcess,
  generation: number,
): void {
  const state = states.snapshot(name);
  // Acts only if the same child of the same generation is still marked as not ended, so a late
  // notice cannot overwrite the state of a newer process.
  const isThatStop =
    children.get(name) === child &&
    state.generation === generation &&
    state.ownership === 'managed' &&
    state.errorCode === 'TERMINATION_FAILED';
  if (!isThatStop) return;
  children.delete(name);
  states.set(name, generation, { ownership: 'managed', status: 'stopped', pid: undefined });
}
