// The helpers that an agent has at work: each by itself, for as long as the page lives. How one thinks is up to whoever started it.
import { childAgentText, childAgentWaitMs } from '../../../config/contracts/agents/child-agents.ts';
import { newHelperThread } from '../../../config/contracts/agents/provider-threads.ts';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';

/**
 * A helper leaves 'running' once and for good. 'unknown' is set when its executor fails with
 * CANCEL_OUTCOME_UNKNOWN.
 */
export type ChildStatus = 'running' | 'completed' | 'failed' | 'cancelled' | 'unknown';

export interface ChildEvent {
  readonly type: string;
  readonly text?: string;
  readonly sequence: number;
  readonly at: number;
}

/** Whose conversation it works for. */
export interface ChildOwner {
  readonly projectId: string;
  readonly threadKey: string;
}

/**
 * Not changed in place: each event puts a new one in its stead, so one handed out earlier keeps
 * showing its own moment.
 */
export interface ChildAgentSnapshot {
  readonly id: string;
  readonly owner: ChildOwner;
  readonly role: string;
  readonly goal: string;
  readonly status: ChildStatus;
  readonly events: readonly ChildEvent[];
  readonly result?: string;
  readonly error?: string;
}

export interface ChildHandle {
  readonly id: string;
  readonly role: string;
  readonly goal: string;
  readonly signal: AbortSignal;
  emit(event: { type: string; text?: string }): void;
  /** With `isLast` and none waiting, it takes no more of them. */
  takeMessages(isLast?: boolean): readonly string[];
}

/** Answers the result. */
export type ChildExecutor = (child: ChildHandle) => Promise<string>;

interface Child {
  snapshot: ChildAgentSnapshot;
  readonly ending: AbortController;
  messages: string[];
  isListening: boolean;
  /**
   * Resolves once the helper has ended, in whatever way, and never rejects; the outcome is read
   * from the snapshot.
   */
  readonly settled: Promise<void>;
}

export interface ChildAgents {
  subscribe(listener: (child: ChildAgentSnapshot) => void): () => void;
  list(owner: ChildOwner): readonly ChildAgentSnapshot[];
  get(owner: ChildOwner, id: string): ChildAgentSnapshot | undefined;
  delegate(
    owner: ChildOwner,
    work: { role: string; goal: string },
    executor: ChildExecutor,
  ): ChildAgentSnapshot;
  cancel(owner: ChildOwner, id: string): ChildAgentSnapshot;
  /** All that work for a conversation. */
  cancelAll(owner: ChildOwner): void;
  send(owner: ChildOwner, id: string, message: unknown): { id: string; queued: number };
  wait(owner: ChildOwner, id: string, ms: unknown, signal?: AbortSignal): Promise<ChildAgentSnapshot>;
}

/**
 * Counts ended helpers only, those of all conversations together.
 */
const MOST_KEPT = 50;
/** Of one conversation: each costs requests to its model. */
const MOST_AT_WORK = 4;
/**
 * A longer goal is cut to this length, not refused.
 */
const MAX_GOAL = 8000;
const BUSY = '子 Agent 仍在处理中，请完成或取消后重试退出。';

export function createChildAgents(guardExit: (message: string) => () => void): ChildAgents {
  const children = new Map<string, Child>();
  const listeners = new Set<(child: ChildAgentSnapshot) => void>();

  /** One conversation knows nothing of another one's helpers. */
  function known(owner: ChildOwner, id: string): Child {
    const child = children.get(id);
    const { projectId, threadKey } = child?.snapshot.owner ?? {};
    // An id that belongs to another conversation fails just as one that does not exist.
    if (!child || projectId !== owner.projectId || threadKey !== owner.threadKey) {
      throw failure('CHILD_AGENT_NOT_FOUND');
    }
    return child;
  }

  // Adds the event and merges members such as the status in one step, then tells the listeners, so
  // none of them sees an ending event with the status still running. The sequence counts from 1:
  // 'started' is 1, the next event 2.
  function note(
    child: Child,
    event: { type: string; text?: string },
    members: Partial<ChildAgentSnapshot> = {},
  ) {
    const { events } = child.snapshot;
    const noted = { ...event, sequence: events.length + 1, at: Date.now() };
    child.snapshot = { ...child.snapshot, ...members, events: [...events, noted] };
    for (const listener of listeners) {
      // A listener that throws is only logged; otherwise it would break into the helper's run and
      // keep the listeners after it from hearing.
      try {
        listener(child.snapshot);
      } catch (error) {
        console.error('CHILD_AGENT_EVENT_OBSERVER_FAILED', error);
      }
    }
  }

  async function run(child: Child, executor: ChildExecutor): Promise<void> {
    const { id, role, goal } = child.snapshot;
    const { signal } = child.ending;
    // Cancelled between delegate and the microtask that calls this, it ends without its executor
    // being called.
    if (signal.aborted) return note(child, { type: 'cancelled' }, { status: 'cancelled' });
    try {
      const result = await executor({
        ...{ id, role, goal, signal },
        emit: (event) => note(child, event),
        takeMessages(isLast = false) {
          // Hands over the whole list and starts a new one, so no message is taken twice. With
          // isLast and two waiting, both are returned and it goes on listening; only an isLast
          // call that finds none closes it, so a message sent shortly before the end is still
          // seen.
          const taken = child.messages;
          child.messages = [];
          if (isLast && taken.length === 0) child.isListening = false;
          return taken;
        },
      });
      // An executor that still answers after the abort counts as cancelled, but its result is
      // kept.
      const status = signal.aborted ? 'cancelled' : 'completed';
      note(child, { type: status, text: result }, { status, result });
    } catch (error) {
      // Looked at before the signal, since an aborted helper whose cancelling is uncertain must
      // not be shown as cancelled.
      const isUnknown = failureOf(error).code === 'CANCEL_OUTCOME_UNKNOWN';
      const status = isUnknown ? 'unknown' : signal.aborted ? 'cancelled' : 'failed';
      const text = messageOf(error);
      note(child, { type: status, text }, { status, error: text });
    }
  }

  function forgetOldest(): void {
    // The Map keeps the order of starting, so of 53 ended helpers the 3 started first go, whenever
    // they ended. Running ones are not dropped.
    const done = [...children.values()].filter(({ snapshot }) => snapshot.status !== 'running');
    for (const { snapshot } of done.slice(0, Math.max(0, done.length - MOST_KEPT)))
      children.delete(snapshot.id);
  }

  const ownedBy = ({ projectId, threadKey }: ChildOwner): Child[] =>
    [...children.values()].filter(
      ({ snapshot: { owner } }) => owner.projectId === projectId && owner.threadKey === threadKey,
    );

  function cancel(child: Child): ChildAgentSnapshot {
    // Only asks the helper to stop. Its snapshot says running until the executor settles, and
    // until then it takes up one of the places at work.
    if (child.snapshot.status === 'running') child.ending.abort();
    return child.snapshot;
  }

  return Object.freeze({
    subscribe(listener: (child: ChildAgentSnapshot) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    list: (owner: ChildOwner) => ownedBy(owner).map(({ snapshot }) => snapshot),
    get(owner: ChildOwner, id: string) {
      try {
        return known(owner, id).snapshot;
      } catch {
        return undefined;
      }
    },
    delegate(owner: ChildOwner, { role, goal }: { role: string; goal: string }, executor: ChildExecutor) {
      // Checked before the exit guard is taken, so a refusal leaves nothing to release.
      if (ownedBy(owner).filter(({ snapshot }) => snapshot.status === 'running').length >= MOST_AT_WORK) {
        const text = `${MOST_AT_WORK} helpers are at work already: wait for one with agent.wait, or stop one.`;
        throw failure('CHILD_AGENT_LIMIT', { text });
      }
      const release = guardExit(BUSY);
      const id = newHelperThread();
      const { promise: settled, resolve } = Promise.withResolvers<void>();
      const child: Child = {
        snapshot: { id, owner, role, goal: goal.slice(0, MAX_GOAL), status: 'running', events: [] },
        ending: new AbortController(),
        messages: [],
        isListening: true,
        settled,
      };
      // It is in the map before its first event, so a listener can already look it up by its id.
      children.set(id, child);
      note(child, { type: 'started' });
      const started = child.snapshot;
      // Whoever has asked hears of it first.
      queueMicrotask(() =>
        run(child, executor).finally(() => {
          // Runs on every ending. resolve comes last, so whoever waited finds the guard released
          // and the oldest forgotten.
          child.isListening = false;
          child.messages = [];
          release();
          forgetOldest();
          resolve();
        }),
      );
      return started;
    },
    cancel: (owner: ChildOwner, id: string) => cancel(known(owner, id)),
    cancelAll(owner: ChildOwner) {
      for (const child of ownedBy(owner)) cancel(child);
    },
    send(owner: ChildOwner, id: string, message: unknown) {
      const child = known(owner, id);
      if (child.snapshot.status !== 'running') throw failure('CHILD_AGENT_NOT_RUNNING');
      // After a cancel the status is still running for a while, so the signal is asked, too.
      if (!child.isListening || child.ending.signal.aborted) {
        throw failure('CHILD_AGENT_NOT_ACCEPTING_MESSAGES');
      }
      child.messages.push(childAgentText(message, 'message'));
      return { id, queued: child.messages.length };
    },
    async wait(owner: ChildOwner, id: string, ms: unknown, signal?: AbortSignal) {
      const child = known(owner, id);
      // Resolved by the timer or by the caller's signal. Either ends only the waiting: the helper
      // works on, and the caller gets the snapshot of that moment.
      const { promise: late, resolve } = Promise.withResolvers<void>();
      const timer = setTimeout(resolve, childAgentWaitMs(ms));
      const leave = () => resolve();
      signal?.addEventListener('abort', leave, { once: true });
      await Promise.race([child.settled, late]);
      clearTimeout(timer);
      signal?.removeEventListener('abort', leave);
      return child.snapshot;
    },
  });
}
