/*
 * The long-lived helper processes of one process: started once their port is free, ready by their own word, ended with
 * their whole tree. A crash is a state like others; what follows from it is up to the callers.
 *
 * Each request draws a new intent, and older ones give way to it. Each task that changes a process opens a new
 * generation, which makes all writes of older tasks void.
 */

import type { ChildProcess } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { messageOf } from '../../config/contracts/failure.ts';
import { isPositiveWhole } from '../../config/contracts/json-values.ts';
import { createRuntimeOperationRegistry, type OperationKind } from './runtime-operation-registry.ts';
import { isRuntimeName } from './runtime-plan.ts';
import {
  confirmLateStop,
  type RuntimeSpec,
  type SpawnedProcess,
  type Supervision,
  startRuntime,
  UNCONFIRMED_END,
} from './runtime-start.ts';
import { createRuntimeStateStore, type RuntimeState } from './runtime-state-store.ts';
import {
  createRuntimeProcessBoundary,
  type PortInspection,
  type ProcessIdentity,
} from './runtimeProcessBoundary.ts';

export interface RuntimeSupervisorOptions {
  /** For the journals of state changes. */
  archiveDirectory: string;
  spawnProcess(spec: RuntimeSpec): SpawnedProcess;
  /**
   * Called once for a termination in progress; a further stop of the same child waits for that one
   * instead of calling again.
   */
  terminateProcess(child: ChildProcess, identity: ProcessIdentity): Promise<unknown>;
  /**
   * When left out, each port counts as free.
   */
  inspectPort?(port: number, options: { signal: AbortSignal }): Promise<PortInspection>;
  now?(): number;
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
  /**
   * Defaults to 5000, one second more than the 4000 ms of grace in terminateOwnedProcess. With
   * less than the grace, a process that has to be forced could be reported as TERMINATION_FAILED
   * although it ends.
   */
  terminationTimeoutMs?: number;
}

export interface RuntimeOutput {
  pid: number;
  generation: number;
  at: number;
  text: string;
}

/**
 * A broken precondition throws, or rejects for the async methods, with a code as its message. Work
 * that fails is told by the errorCode of the answered state.
 */
export interface RuntimeSupervisor {
  snapshot(name: string): RuntimeState;
  all(): RuntimeState[];
  owns(name: string): boolean;
  /** Hears the standard error of exactly this process. Answers the end of the subscription. */
  observeOutput(
    process: { name: string; pid: number; generation: number },
    listener: (output: RuntimeOutput) => void,
  ): () => void;
  /** Notes a process that somebody else started. */
  observeExternal(
    name: string,
    details: { port?: number; pid?: number; ready?: boolean; detail?: string },
  ): RuntimeState;
  forgetExternal(name: string): RuntimeState;
  /** Takes up a ready process that an earlier run of this application has left behind. */
  adopt(
    name: string,
    child: ChildProcess,
    details: Pick<RuntimeState, 'port' | 'protocolVersion' | 'providers'>,
  ): RuntimeState;
  /** These three answer the state that their work ended in, also when it failed. */
  start(name: string, spec: RuntimeSpec): Promise<RuntimeState>;
  stop(name: string): Promise<RuntimeState>;
  restart(name: string, spec: RuntimeSpec): Promise<RuntimeState>;
}

/**
 * Limit for one delivery, not for a whole subscription: of a chunk of 10000 characters the
 * listener gets the last 8192.
 */
const OUTPUT_CHARACTERS = 8192;

export function createRuntimeSupervisor(options: RuntimeSupervisorOptions): RuntimeSupervisor {
  const { now = Date.now, inspectPort = async () => ({ listening: false }) } = options;
  const clock = {
    now,
    setTimer: options.setTimer ?? setTimeout,
    clearTimer: options.clearTimer ?? ((timer: unknown) => clearTimeout(timer as NodeJS.Timeout)),
  };
  const states = createRuntimeStateStore({ archiveDirectory: options.archiveDirectory, now });
  const operations = createRuntimeOperationRegistry();
  const { spawnProcess, terminateProcess, terminationTimeoutMs = 5000 } = options;
  const boundary = createRuntimeProcessBoundary({
    ...clock,
    terminateProcess,
    inspectPort,
    terminationTimeoutMs,
    operations,
  });
  // An entry means that a process is still ours to end. stopTask removes it only after a confirmed
  // end, so a child that would not go keeps blocking its name for observeExternal and adopt.
  const children = new Map<string, ChildProcess>();
  const supervision: Supervision = { states, operations, boundary, children, clock, spawnProcess };

  const assertManaged = (name: string, spec?: RuntimeSpec) => {
    const isExternal = (spec as { ownership?: string } | undefined)?.ownership === 'external';
    if (isExternal || states.snapshot(name).ownership === 'external') {
      throw new Error('EXTERNAL_RUNTIME_NOT_MANAGED');
    }
  };
  // Runs before an intent is drawn, so a refused request disturbs nothing that is under way. The
  // command is checked with `spec?.` first, which also catches a missing spec before it is
  // destructured.
  const assertStartable = (name: string, spec: RuntimeSpec) => {
    assertManaged(name, spec);
    if (!isRuntimeName(name) || typeof spec?.command !== 'string' || !isAbsolute(spec.command)) {
      throw new Error('RUNTIME_SPEC_INVALID');
    }
    const { readiness, protocolVersion } = spec;
    if (typeof readiness !== 'function' || typeof protocolVersion !== 'string' || !protocolVersion.trim()) {
      throw new Error('RUNTIME_READINESS_REQUIRED');
    }
  };

  const run = (kind: OperationKind, name: string, task: () => Promise<RuntimeState>) => {
    const operation = operations.enqueue(name, task);
    operations.track(kind, name, operation);
    const finish = () => operations.finish(kind, name, operation);
    // Handling both outcomes clears the tracking after a failure too, and keeps this side branch
    // from becoming an unhandled rejection. The caller still gets the failure through the returned
    // operation.
    operation.then(finish, finish);
    return operation;
  };
  // Repeats the checks of the request, since the state of the name may have changed before the
  // task gets its turn.
  const startTask = async (request: Parameters<typeof startRuntime>[1]) => {
    assertStartable(request.name, request.spec);
    return startRuntime(supervision, request);
  };

  async function stopTask(name: string): Promise<RuntimeState> {
    assertManaged(name);
    const startedUnder = states.snapshot(name).generation;
    // From here on, writes under the old generation are void. That is why the exit handler in
    // adopt does not turn a wanted stop into a crash. If the state was written under 1, the
    // identity carries 1 and the result is written under 2.
    const generation = states.nextGeneration(name);
    const child = children.get(name);
    if (child) {
      const identity = { pid: child.pid, generation: startedUnder, tree: true } as const;
      const onLateStop = () => confirmLateStop(supervision, name, child, generation);
      try {
        await boundary.terminateOwned(name, child, identity, onLateStop);
      } catch (error) {
        // The failure is answered, not thrown, and the child stays in the map with its pid in the
        // state. restartTask depends on this to see that the old process may still run.
        return states.set(name, generation, {
          ownership: 'managed',
          status: 'error',
          errorCode: 'TERMINATION_FAILED',
          terminationError: messageOf(error),
          lastError: UNCONFIRMED_END,
          pid: child.pid,
        });
      }
      children.delete(name);
    }
    // The pid is removed by name because it is not among the fields that a new status drops. Port
    // and command stay known after the stop.
    return states.set(name, generation, { ownership: 'managed', status: 'stopped', pid: undefined });
  }

  async function restartTask(name: string, spec: RuntimeSpec, intent: number, deadline: number) {
    const { port, restartCount } = states.snapshot(name);
    // Read before stopTask, which removes the child. It is given only when the port stays the
    // same, since only then can the old process be what still holds it; a move from 5000 to 5001
    // leaves it undefined.
    const releasedPid = port === spec.port ? children.get(name)?.pid : undefined;
    const stopped = await stopTask(name);
    // Starting after a failed stop could leave two processes under one name, and a newer request
    // makes this restart pointless.
    if (stopped.errorCode === 'TERMINATION_FAILED' || states.intent(name) !== intent) return stopped;
    const started = await startTask({ name, spec, intent, deadline, releasedPid });
    const isNewest = states.intent(name) === intent && started.generation === states.generation(name);
    // The patch has no status, so the store keeps errorCode and the like. A failed start thus
    // counts as well: 2 becomes 3 and the error stays readable.
    return isNewest
      ? states.set(name, started.generation, { restartCount: restartCount + 1 })
      : states.snapshot(name);
  }

  const assertNotManaged = (name: string) => {
    if (!isRuntimeName(name)) throw new Error('RUNTIME_EXTERNAL_INVALID');
    // The child map alone is not enough, because a start that is still checking its port has no
    // child yet.
    if (children.has(name) || operations.pendingStart(name)) throw new Error('MANAGED_RUNTIME_ACTIVE');
  };
  // Draws an intent so that older requests give way, and a generation so that their writes are
  // void. As that generation is the newest, the store accepts this write.
  const writeExternal = (name: string, patch: Parameters<typeof states.set>[2]) => {
    states.nextIntent(name);
    return states.set(name, states.nextGeneration(name), { restartCount: 0, ...patch });
  };

  return Object.freeze({
    snapshot: states.snapshot,
    all: states.all,
    owns: (name) => children.has(name),

    observeOutput({ name, pid, generation }, listener) {
      const child = children.get(name);
      // Asked again for each chunk, since the name may have passed to another child meanwhile. It
      // compares the generation of the written state, so output flows on until a newer task
      // writes.
      const isThatProcess = () => {
        const state = states.snapshot(name);
        return (
          child !== undefined &&
          children.get(name) === child &&
          child.pid === pid &&
          state.generation === generation &&
          state.ownership === 'managed'
        );
      };
      const stderr = child?.stderr;
      if (!stderr || !isThatProcess() || typeof listener !== 'function') return () => {};
      const deliver = (chunk: Buffer | string) => {
        if (!isThatProcess()) return;
        // An error thrown by a listener would otherwise escape from the stream's event and could
        // bring down the whole process.
        try {
          listener({ pid, generation, at: now(), text: chunk.toString('utf8').slice(-OUTPUT_CHARACTERS) });
        } catch {}
      };
      stderr.on('data', deliver);
      return () => void stderr.off('data', deliver);
    },

    observeExternal(name, { port, pid, ready, detail }) {
      const isPort = port === undefined || (Number.isInteger(port) && port >= 1 && port <= 65535);
      if (!isPort || (pid !== undefined && !isPositiveWhole(pid)))
        throw new Error('RUNTIME_EXTERNAL_INVALID');
      assertNotManaged(name);
      const status = ready === true ? 'ready' : 'external';
      // Details left out are passed as undefined and so removed: a second observation without a
      // pid forgets the earlier one.
      return writeExternal(name, { ownership: 'external', status, port, pid, detail });
    },

    forgetExternal(name) {
      assertNotManaged(name);
      if (states.snapshot(name).ownership !== 'external') return states.snapshot(name);
      return writeExternal(name, {
        ownership: 'managed',
        status: 'stopped',
        port: undefined,
        pid: undefined,
      });
    },

    adopt(name, child, details) {
      assertNotManaged(name);
      states.nextIntent(name);
      const generation = states.nextGeneration(name);
      children.set(name, child);
      // A later stop opens a newer generation, so this write counts only for an end that nobody
      // asked for.
      child.once('exit', () => {
        if (children.get(name) !== child) return;
        children.delete(name);
        states.set(name, generation, { status: 'crashed', errorCode: 'CHILD_EXIT', pid: undefined });
      });
      const { pid } = child;
      const adopted = { ownership: 'managed', status: 'ready', restartCount: 0, readyAt: now() } as const;
      return states.set(name, generation, { ...adopted, ...details, pid });
    },

    async start(name, spec) {
      assertStartable(name, spec);
      const inFlight = operations.active('start', name);
      if (inFlight) return inFlight;
      // Without this, a stop requested after this start would be answered by the earlier stop
      // still in flight, and the new process would stay.
      operations.forget('stop', name);
      const intent = states.nextIntent(name);
      const deadline = now() + boundary.startupTimeout(spec);
      return run('start', name, () => startTask({ name, spec, intent, deadline }));
    },

    async stop(name) {
      assertManaged(name);
      const inFlight = operations.active('stop', name);
      if (inFlight) return inFlight;
      operations.forget('start', name);
      // Drawn before the cancelling, so that a start woken by it already finds itself outdated.
      states.nextIntent(name);
      operations.cancelPending(name);
      return run('stop', name, () => stopTask(name));
    },

    async restart(name, spec) {
      assertStartable(name, spec);
      const inFlight = operations.active('restart', name);
      if (inFlight) return inFlight;
      operations.forget('start', name);
      operations.forget('stop', name);
      const intent = states.nextIntent(name);
      // Counted from the request, so ending the old process uses up startup time: with 60000 ms
      // and a stop that takes 4000, the start has 56000 left.
      const deadline = now() + boundary.startupTimeout(spec);
      operations.cancelPending(name);
      return run('restart', name, () => restartTask(name, spec, intent, deadline));
    },
  } satisfies RuntimeSupervisor);
}
