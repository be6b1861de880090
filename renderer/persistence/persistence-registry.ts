// Who in this page may hold unsaved work. Editors register as participants, long operations as exit guards; a
// window that closes asks them all, and an operation that reads a project flushes those of its scope first.

export interface PersistenceScope {
  projectId: string;
  /**
   * Left out in a request, it means the whole project. A request that names one does not reach
   * participants registered without it.
   */
  resource?: string;
}

export interface PersistenceParticipant {
  scope: PersistenceScope;
  label?: string;
  /**
   * Runs before checkpoints and may take time: once for each closing, and in a scope flush for
   * dirty participants when drafts are asked for.
   */
  prepare?(): Promise<void> | void;
  /**
   * Synchronous, so all drafts are handed over in one go before the page gets a turn.
   */
  checkpoint?(): void;
  flush?(): Promise<void> | void;
  dirty?(): boolean;
  /**
   * A text means that saving is impossible now; it becomes the message of the error that
   * `requireUnblocked` throws.
   */
  blocker?(): string | null | undefined;
  /**
   * Called when a preparation ends without the window closing, also for participants that
   * registered during it.
   */
  cancel?(): void;
}

const participants = new Set<PersistenceParticipant>();
/**
 * Keyed by a fresh object for each guard, so two operations with the same message hold two guards.
 */
const exitGuards = new Map<object, string>();
const listeners = new Set<() => void>();
let preparationToken: string | null = null;
/**
 * Grows with each registration and each actual removal. An editor that closes while another opens
 * leaves the count of participants equal but moves this by 2.
 */
let generation = 0;

export function registerPersistenceParticipant(participant: PersistenceParticipant): () => void {
  participants.add(participant);
  generation += 1;
  return () => {
    // A second call finds nothing to delete and leaves the generation alone.
    if (participants.delete(participant)) generation += 1;
  };
}

/** Without a scope all of them. */
export const persistenceParticipants = (within?: PersistenceScope): PersistenceParticipant[] =>
  [...participants].filter(
    ({ scope }) =>
      !within ||
      (scope.projectId === within.projectId &&
        (within.resource === undefined || scope.resource === within.resource)),
  );
export const participantGeneration = (): number => generation;
export const currentPersistenceToken = (): string | null => preparationToken;
export const isPersistencePreparing = (): boolean => preparationToken !== null;
export const hasExitGuard = (): boolean => exitGuards.size > 0;

export function onPersistencePreparationChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function setPreparationToken(token: string | null): void {
  // Cancelling belongs to the step from a token to null; setting null when none was set just tells
  // the listeners.
  const ended = preparationToken !== null && token === null;
  preparationToken = token;
  // Listeners go first, so the page takes input again before participants hear of the
  // cancellation. The copy lets a listener unsubscribe while the loop runs.
  for (const listener of [...listeners]) attempt(listener, 'preparation listener failed');
  if (!ended) return;
  for (const participant of persistenceParticipants()) {
    attempt(() => participant.cancel?.(), 'participant cancellation failed');
  }
}

/**
 * Keeps one failing listener or participant from holding up the rest.
 */
function attempt(work: () => void, failure: string): void {
  try {
    work();
  } catch (error) {
    console.error(`[workspace-persistence] ${failure}`, error);
  }
}

export function registerExitGuard(message: string, signal?: AbortSignal): () => void {
  // Work that starts during a preparation could change what has just been saved, so it is refused
  // here.
  if (isPersistencePreparing()) throw new Error('window_saving');
  signal?.throwIfAborted();
  const guard = {};
  exitGuards.set(guard, message);
  // May be called twice, by the owner and by the signal, with no further effect. An abort lifts
  // the guard even if the work behind it has not stopped yet.
  const release = () => {
    exitGuards.delete(guard);
    signal?.removeEventListener('abort', release);
  };
  signal?.addEventListener('abort', release, { once: true });
  return release;
}

export function withExitGuard<Args extends unknown[], Result>(
  work: (...args: Args) => Result,
  message: string,
): (...args: Args) => Result {
  return function (this: unknown, ...args: Args): Result {
    // Taken before the work starts: while a preparation is on, this throws and `work` is not
    // called.
    const release = registerExitGuard(message);
    let settled: Result;
    try {
      settled = work.apply(this, args);
    } catch (error) {
      release();
      throw error;
    }
    // A result that is not a native promise, other thenables included, counts as finished and
    // frees the guard at once.
    if (!(settled instanceof Promise)) {
      release();
      return settled;
    }
    // The caller gets the promise that `finally` makes, which passes on the value or the rejection
    // after the guard is gone.
    return settled.finally(release) as Result;
  };
}

export function guardPersistenceMethods(target: object, names: readonly string[], message: string): void {
  for (const name of names) {
    const member = Object.getOwnPropertyDescriptor(target, name);
    // Inherited methods and getters are refused, as their descriptor is missing or holds no
    // function.
    if (typeof member?.value !== 'function') throw new Error('Persistence method must be an own function');
    // Spreading the old descriptor keeps the member as enumerable and writable as it was.
    Object.defineProperty(target, name, { ...member, value: withExitGuard(member.value, message) });
  }
}

/** Fails with the code that says why nothing can be saved at this moment. */
export function requireUnblocked(among: readonly PersistenceParticipant[], withGuards = true): void {
  // The oldest guard wins over any participant's blocker. A map keeps insertion order, so the
  // first value is the one registered first.
  const guard = withGuards ? exitGuards.values().next().value : undefined;
  const blocker = guard ?? among.map((participant) => participant.blocker?.()).find(Boolean);
  if (blocker) throw new Error(blocker);
}

export function checkpointDrafts(among: readonly PersistenceParticipant[]): void {
  for (const participant of among) participant.checkpoint?.();
}

/**
 * A timer and not a resolved promise: pending promise callbacks get to run before the caller goes
 * on.
 */
export const yieldToPage = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, 0));

export async function flushPersistenceScope(
  scope: PersistenceScope,
  options: { checkpointDrafts?: boolean } = {},
): Promise<{ checkpointed: boolean } | undefined> {
  // Read anew at each step, since participants may come and go during the awaits.
  const members = () => persistenceParticipants(scope);
  let checkpointed = false;
  if (options.checkpointDrafts) {
    // Guards are left out, so an operation that holds one itself can still flush its project.
    requireUnblocked(members(), false);
    let prepared = false;
    for (const participant of members()) {
      if (!participant.prepare || !participant.dirty?.()) continue;
      await participant.prepare();
      prepared = true;
    }
    // Asked after the preparations, which may have cleaned some participants or made others dirty.
    const drafts = members().filter((participant) => participant.checkpoint && participant.dirty?.());
    checkpointDrafts(drafts);
    checkpointed = drafts.length > 0;
    // Gives the page a turn to pass the drafts on before the flushes, and skips it when nothing
    // was handed over.
    if (prepared || checkpointed) await yieldToPage();
  }
  // Whoever has closed meanwhile has saved before, and can't be asked any more.
  for (const participant of members()) if (participants.has(participant)) await participant.flush?.();
  // `checkpointed` says whether a dirty draft was found; a plain flush has nothing to tell.
  return options.checkpointDrafts ? { checkpointed } : undefined;
}
