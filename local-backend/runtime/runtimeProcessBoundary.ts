// Where the supervisor meets the system: ports that may be taken, and process trees that may refuse to end.
import type { ChildProcess } from 'node:child_process';
import { endProcessTree } from '../processes/child-process.ts';
import type { RuntimeOperationRegistry } from './runtime-operation-registry.ts';

export interface PortInspection {
  listening: boolean;
  /** Of the listener, when it is known. */
  pid?: number;
}

export type PreflightOutcome = PortInspection | { errorCode: string } | { cancelled: true };

export interface ProcessIdentity {
  pid?: number;
  generation?: number;
  tree: true;
}

export interface Clock {
  now(): number;
  setTimer(run: () => void, ms: number): unknown;
  clearTimer(timer: unknown): void;
}

export interface BoundaryOptions extends Clock {
  terminateProcess(child: ChildProcess, identity: ProcessIdentity): Promise<unknown>;
  /** The signal fires once nobody waits for the answer any more. */
  inspectPort(port: number, options: { signal: AbortSignal }): Promise<PortInspection>;
  terminationTimeoutMs: number;
  operations: RuntimeOperationRegistry;
}

export interface RuntimeProcessBoundary {
  startupTimeout(spec: { startupTimeoutMs?: number }): number;
  /** Never fails. */
  inspectPortUntilDeadline(
    name: string,
    port: number | undefined,
    generation: number,
    deadlineAt: number,
  ): Promise<PreflightOutcome>;
  /** Fails when the end is not confirmed in time; `onLateStop` hears of it when it comes after all. */
  terminateOwned(
    name: string,
    child: ChildProcess,
    identity: ProcessIdentity,
    onLateStop?: () => void,
  ): Promise<void>;
}

const DEFAULT_STARTUP_MS = 60_000;
/** Less than the supervisor waits for the end, so that a process that had to be forced still counts as ended. */
const TERMINATION_GRACE_MS = 4000;

export function createRuntimeProcessBoundary(options: BoundaryOptions): RuntimeProcessBoundary {
  const { operations, now, setTimer, clearTimer, terminationTimeoutMs } = options;

  return Object.freeze({
    startupTimeout: ({ startupTimeoutMs }) =>
      startupTimeoutMs && startupTimeoutMs > 0 ? startupTimeoutMs : DEFAULT_STARTUP_MS,

    async inspectPortUntilDeadline(name, port, _generation, deadlineAt) {
      if (port === undefined) return { listening: false };
      const { promise: cutShort, resolve } = Promise.withResolvers<PreflightOutcome>();
      const handle = { cancel: () => resolve({ cancelled: true }) };
      const timer = setTimer(
        () => resolve({ errorCode: 'STARTUP_TIMEOUT' }),
        Math.max(0, deadlineAt - now()),
      );
      operations.setPendingPreflight(name, handle);
      const abandoned = new AbortController();
      try {
        const inspected = Promise.try(options.inspectPort, port, { signal: abandoned.signal }).catch(() => ({
          errorCode: 'PORT_INSPECTION_FAILED',
        }));
        return await Promise.race([inspected, cutShort]);
      } finally {
        clearTimer(timer);
        abandoned.abort();
        if (operations.pendingPreflight(name) === handle) operations.setPendingPreflight(name, undefined);
      }
    },

    async terminateOwned(name, child, identity, onLateStop) {
      let termination = operations.termination(name);
      if (termination?.child !== child) {
        const started = {
          child,
          ended: Promise.try(options.terminateProcess, child, identity).then(() => {}),
        };
        const forget = () => {
          if (operations.termination(name) === started) operations.setTermination(name, undefined);
        };
        started.ended.then(forget, forget);
        operations.setTermination(name, started);
        termination = started;
      }
      const { promise: limit, reject } = Promise.withResolvers<never>();
      const timer = setTimer(() => {
        reject(new Error('the process tree did not end in time'));
        if (onLateStop) termination.ended.then(onLateStop, () => {});
      }, terminationTimeoutMs);
      try {
        await Promise.race([termination.ended, limit]);
      } finally {
        clearTimer(timer);
      }
    },
  } satisfies RuntimeProcessBoundary);
}

/** Succeeds once the child, which has a process group of its own, and all its descendants have ended. */
export async function terminateOwnedProcess(child: ChildProcess): Promise<void> {
  const exited = new Promise<void>((resolve) => {
    if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) resolve();
    else child.once('exit', () => resolve());
  });
  await endProcessTree(child, TERMINATION_GRACE_MS);
  await exited;
}
