/*
 * Leases of long-lived helper processes. Whoever needs a helper takes a lease and gives it back; one that nobody has held
 * for a while is ended, or rests. What it takes to have it ready, and when it is idle, are the rules of each helper.
 * Decisions that follow a wait look again whether the process they were about is still the one that runs.
 */
import type { ChildProcess } from 'node:child_process';
import { failure } from '../../config/contracts/failure.ts';
import type { RuntimeSpec } from './runtime-start.ts';
import type { RuntimeState } from './runtime-state-store.ts';
import type { RuntimeSupervisor } from './runtime-supervisor.ts';

export interface ProcessIdentity {
  pid: number;
  generation: number;
}

/** The rules of one helper. */
export interface Helper<Request, Outcome> {
  /** How long it is left alone once nobody holds it; infinite for one that always stays. */
  idleMs: number;
  /** How long until it is looked at again when it may be at work. */
  doubtMs: number;
  /** Comes first, under the new lease. `isFirst` when nobody else holds one. */
  makeRoom?(request: Request, lease: { isFirst: boolean; allowStart: boolean }): Promise<void>;
  /** Answers the ready helper. */
  ensure(request: Request, allowStart: boolean): Promise<RuntimeState>;
  /** Hears how a lease ended, and answers how long the helper may be idle from now on. */
  released?(outcome: Outcome | undefined): number;
  /** Never answers true while in doubt. */
  isIdle(): Promise<boolean>;
  /** Lets an idle process run on with less; nothing when it is to end. A time asks for another try. */
  rest?(): Promise<{ againMs?: number }> | undefined;
  beforeStop?(): Promise<unknown>;
  /** An idle process has ended; somebody may hold a lease on the next one. */
  ended?(isHeld: boolean): void;
}

/** What the rules of a helper see of its process, and do with it. */
export interface HelperProcess {
  state(): RuntimeState;
  isOwned(): boolean;
  leaseCount(): number;
  /** Fails once all helpers were ended for good. */
  assertOpen(): void;
  /** Fires when all helpers are ended for good. */
  readonly closing: AbortSignal;
  start(spec: RuntimeSpec): Promise<RuntimeState>;
  /** Whoever wants the helper meanwhile waits for it. */
  restart(spec: RuntimeSpec): Promise<RuntimeState>;
  stop(): Promise<RuntimeState>;
  adopt(child: ChildProcess, details: Parameters<RuntimeSupervisor['adopt']>[2]): RuntimeState;
  observeExternal: (details: Parameters<RuntimeSupervisor['observeExternal']>[1]) => RuntimeState;
  forgetExternal(): RuntimeState;
}

export interface HelperLeasesOptions<Request extends { kind: string }, Outcome> {
  supervisor: RuntimeSupervisor;
  helpers: Record<Request['kind'], (process: HelperProcess) => Helper<Request, Outcome>>;
  setTimer?(run: () => void, ms: number): unknown;
  clearTimer?(timer: unknown): void;
}

export type Leased = RuntimeState & { leaseCount: number };

interface Entry<Request, Outcome> {
  kind: string;
  helper: Helper<Request, Outcome>;
  /** Absent until the first one. */
  leases?: number;
  timer?: { handle: unknown; isProbing: boolean };
  stopping?: Promise<RuntimeState>;
}

/** Callers know it from the first helper there was. */
const CLOSED = 'COMFY_RUNTIME_NOT_READY';

export function createHelperLeases<Request extends { kind: string }, Outcome>(
  options: HelperLeasesOptions<Request, Outcome>,
) {
  type Held = Entry<Request, Outcome>;
  const { supervisor, setTimer = unrefTimer } = options;
  const { clearTimer = (timer: unknown) => clearTimeout(timer as NodeJS.Timeout) } = options;
  const entries = new Map<string, Held>();
  const closing = new AbortController();
  for (const kind of Object.keys(options.helpers) as Request['kind'][]) {
    entries.set(kind, { kind, helper: options.helpers[kind](processOf(kind)) });
  }

  function entryOf(kind: string): Held {
    const entry = entries.get(kind);
    if (!entry) throw new Error('RUNTIME_KIND_INVALID');
    return entry;
  }

  function assertOpen(): void {
    if (closing.signal.aborted) throw failure(CLOSED);
  }

  function processOf(kind: string): HelperProcess {
    return {
      state: () => supervisor.snapshot(kind),
      isOwned: () => supervisor.owns(kind),
      leaseCount: () => count(entryOf(kind)),
      assertOpen,
      closing: closing.signal,
      start: (spec) => supervisor.start(kind, spec),
      restart: (spec) => whileStopping(entryOf(kind), supervisor.restart(kind, spec)),
      stop: () => whileStopping(entryOf(kind), supervisor.stop(kind)),
      adopt: (child, details) => supervisor.adopt(kind, child, details),
      observeExternal: (details) => supervisor.observeExternal(kind, details),
      forgetExternal: () => supervisor.forgetExternal(kind),
    };
  }

  /** Known as in flight until it settles. */
  function whileStopping(entry: Held, work: Promise<RuntimeState>): Promise<RuntimeState> {
    const settled = work.finally(() => {
      if (entry.stopping === settled) entry.stopping = undefined;
    });
    entry.stopping = settled;
    return settled;
  }

  async function ensure(request: Request, execution: { allowStart?: boolean } = {}): Promise<Leased> {
    const entry = entryOf(request.kind);
    const { helper } = entry;
    const allowStart = execution.allowStart !== false;
    assertOpen();
    cancelIdle(entry);
    entry.leases = count(entry) + 1;
    try {
      await helper.makeRoom?.(request, { isFirst: entry.leases === 1, allowStart });
      await entry.stopping;
      assertOpen();
      const state = await helper.ensure(request, allowStart);
      return { ...state, leaseCount: count(entry) };
    } catch (error) {
      drop(entry);
      throw error;
    }
  }

  function drop(entry: Held, outcome?: Outcome): void {
    const { kind, helper } = entry;
    const wasHeld = count(entry) > 0;
    entry.leases = Math.max(0, count(entry) - 1);
    if (!supervisor.owns(kind)) return;
    const idleMs = helper.released?.(wasHeld ? outcome : undefined);
    if (entry.leases === 0) scheduleIdle(entry, idleMs);
  }

  function cancelIdle(entry: Held): void {
    clearTimer(entry.timer?.handle);
    entry.timer = undefined;
  }

  function scheduleIdle(entry: Held, delay = entry.helper.idleMs): void {
    cancelIdle(entry);
    if (closing.signal.aborted || delay === Number.POSITIVE_INFINITY) return;
    const timer: Held['timer'] = { handle: undefined, isProbing: false };
    timer.handle = setTimer(() => {
      reclaim(entry, timer).catch((error) => console.error('RUNTIME_IDLE_RECLAIM_FAILED', entry.kind, error));
    }, delay);
    entry.timer = timer;
  }

  /** In doubt, the helper is looked at again later. */
  async function reclaim(entry: Held, timer: NonNullable<Held['timer']>): Promise<void> {
    const { kind, helper } = entry;
    const before = supervisor.snapshot(kind);
    const isFree = () => count(entry) === 0 && supervisor.owns(kind);
    const isSameIdle = () => {
      const { pid, generation } = supervisor.snapshot(kind);
      return entry.timer === timer && isFree() && pid === before.pid && generation === before.generation;
    };
    if (timer.isProbing || !isSameIdle()) return;
    timer.isProbing = true;
    const isIdle = await helper.isIdle();
    if (!isSameIdle()) return;
    if (!isIdle) return scheduleIdle(entry, helper.doubtMs);
    entry.timer = undefined;

    const resting = helper.rest?.();
    if (resting) {
      const { againMs } = await resting;
      if (againMs !== undefined && isFree()) scheduleIdle(entry, againMs);
      return;
    }
    await stop(entry);
    if (!supervisor.owns(kind)) helper.ended?.(count(entry) > 0);
    else if (isFree()) scheduleIdle(entry);
  }

  async function stop(entry: Held): Promise<RuntimeState> {
    const { kind, helper } = entry;
    await helper.beforeStop?.();
    if (entry.stopping) return entry.stopping;
    // One whose port is still being checked is not owned yet, and would come up after the end.
    const hasProcess = supervisor.owns(kind) || supervisor.snapshot(kind).status === 'starting';
    return hasProcess ? whileStopping(entry, supervisor.stop(kind)) : supervisor.snapshot(kind);
  }

  return {
    /** Takes a lease and answers a ready helper; a failure gives the lease back. */
    ensure,
    release(kind: string, outcome?: Outcome): Leased {
      const entry = entryOf(kind);
      drop(entry, outcome);
      return { ...supervisor.snapshot(kind), leaseCount: count(entry) };
    },
    async stop(kind: string): Promise<RuntimeState> {
      const entry = entryOf(kind);
      cancelIdle(entry);
      return stop(entry);
    },
    /** Ends all of them for good, and answers their states in the order of their rules. */
    async close(): Promise<RuntimeState[]> {
      closing.abort();
      for (const entry of entries.values()) cancelIdle(entry);
      return Promise.all([...entries.values()].map(stop));
    },
    /** Of the kinds that anybody has held so far. */
    leases(): Record<string, number> {
      const counted = [...entries.values()].filter(({ leases }) => leases !== undefined);
      return Object.fromEntries(counted.map((entry) => [entry.kind, count(entry)]).sort());
    },
  };
}

const count = ({ leases = 0 }: { leases?: number }) => leases;

/** An idle helper never keeps the process alive. */
function unrefTimer(run: () => void, ms: number): unknown {
  return setTimeout(run, ms).unref();
}
