// The work on supervised processes: one task at a time for each, and the handles that cut waiting short.
import type { ChildProcess } from 'node:child_process';
import type { RuntimeState } from './runtime-state-store.ts';

export type OperationKind = 'start' | 'stop' | 'restart';

export interface PendingWait {
  cancel(): void;
}

/** A termination in flight, kept so that a repeated request joins it. */
export interface Termination {
  child: ChildProcess;
  ended: Promise<void>;
}

export interface RuntimeOperationRegistry {
  /** The request of that kind in flight. */
  active(kind: OperationKind, name: string): Promise<RuntimeState> | undefined;
  track(kind: OperationKind, name: string, operation: Promise<RuntimeState>): void;
  /** Forgets the operation, unless a later one has taken its place. */
  finish(kind: OperationKind, name: string, operation: Promise<RuntimeState>): void;
  forget(kind: OperationKind, name: string): void;
  pendingStart(name: string): (PendingWait & { generation: number }) | undefined;
  setPendingStart(name: string, handle: (PendingWait & { generation: number }) | undefined): void;
  pendingPreflight(name: string): PendingWait | undefined;
  setPendingPreflight(name: string, handle: PendingWait | undefined): void;
  termination(name: string): Termination | undefined;
  setTermination(name: string, record: Termination | undefined): void;
  cancelPending(name: string): void;
  /** Runs the task at once when nothing else is queued for the name, else after all that is. */
  enqueue(name: string, task: () => Promise<RuntimeState>): Promise<RuntimeState>;
}

export function createRuntimeOperationRegistry(): RuntimeOperationRegistry {
  const operations = new Map<string, Map<string, Promise<RuntimeState>>>(
    ['start', 'stop', 'restart'].map((kind) => [kind, new Map()]),
  );
  const queues = new Map<string, Promise<unknown>>();
  const [pendingStart, setPendingStart] = slots<PendingWait & { generation: number }>();
  const [pendingPreflight, setPendingPreflight] = slots<PendingWait>();
  const [termination, setTermination] = slots<Termination>();
  const ofKind = (kind: OperationKind) => {
    const found = operations.get(kind);
    if (!found) throw new Error('RUNTIME_OPERATION_KIND_INVALID');
    return found;
  };

  return Object.freeze({
    active: (kind, name) => ofKind(kind).get(name),
    track: (kind, name, operation) => void ofKind(kind).set(name, operation),
    finish(kind, name, operation) {
      if (ofKind(kind).get(name) === operation) ofKind(kind).delete(name);
    },
    forget: (kind, name) => void ofKind(kind).delete(name),
    pendingStart,
    setPendingStart,
    pendingPreflight,
    setPendingPreflight,
    termination,
    setTermination,
    cancelPending(name) {
      pendingPreflight(name)?.cancel();
      pendingStart(name)?.cancel();
    },
    enqueue(name, task) {
      const before = queues.get(name);
      const operation = before ? before.then(task) : Promise.try(task);
      // The tail never fails, so that one failed task does not stop those behind it.
      const tail = operation
        .catch(() => {})
        .then(() => {
          if (queues.get(name) === tail) queues.delete(name);
        });
      queues.set(name, tail);
      return operation;
    },
  } satisfies RuntimeOperationRegistry);
}

function slots<Value>() {
  const values = new Map<string, Value>();
  return [
    (name: string): Value | undefined => values.get(name),
    (name: string, value: Value | undefined): void => {
      if (value === undefined) values.delete(name);
      else values.set(name, value);
    },
  ] as const;
}
