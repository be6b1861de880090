// A change that was asked for twice under one name happens once: whoever got no answer may safely ask again. When nobody waits for
// it any more, it is told to end.
import { failure, failureOf } from '../../config/contracts/failure.ts';
import type { JsonObject } from '../../config/contracts/json-values.ts';

export interface WorkspaceInvocationAuthority {
  /** `gone` tells that who asks has left. */
  run<Answer>(
    payload: JsonObject,
    operation: (signal: AbortSignal) => Promise<Answer>,
    gone?: AbortSignal,
  ): Promise<Answer>;
}

interface Invocation {
  readonly fingerprint: string;
  readonly result: Promise<unknown>;
  readonly ending: AbortController;
  waiting: number;
}

const LIFETIME_MS = 600_000;
/** Whose line broke asks again at once. */
const RETURN_MS = 2000;
const INVOCATION_ID = /^[A-Za-z0-9:_-]{8,200}$/;

export function createWorkspaceInvocationAuthority(ttlMs = LIFETIME_MS): WorkspaceInvocationAuthority {
  const known = new Map<string, Invocation>();

  function begin(key: string, fingerprint: string, operation: (signal: AbortSignal) => Promise<unknown>) {
    const ending = new AbortController();
    const result = Promise.try(operation, ending.signal);
    const entry: Invocation = { fingerprint, result, ending, waiting: 0 };
    const forget = () => {
      if (known.get(key) === entry) known.delete(key);
    };
    known.set(key, entry);
    setTimeout(forget, ttlMs).unref();
    result.catch((error: unknown) => {
      // Once the user has agreed, the same may be asked again.
      if (failureOf(error).code.startsWith('WORKSPACE_PERMISSION_')) forget();
    });
    return entry;
  }

  function waitWith(entry: Invocation, gone: AbortSignal): void {
    entry.waiting += 1;
    const leave = () => {
      entry.waiting -= 1;
      setTimeout(() => entry.waiting === 0 && entry.ending.abort(), RETURN_MS).unref();
    };
    if (gone.aborted) leave();
    else gone.addEventListener('abort', leave, { once: true });
  }

  return Object.freeze({
    run<Answer>(
      payload: JsonObject,
      operation: (signal: AbortSignal) => Promise<Answer>,
      gone?: AbortSignal,
    ): Promise<Answer> {
      const id = String(payload.invocationId ?? '').trim();
      if (!INVOCATION_ID.test(id)) throw failure('WORKSPACE_INVOCATION_INVALID');
      const key = JSON.stringify([payload.projectId ?? 'default', id]);
      const fingerprint = JSON.stringify(payload);
      const earlier = known.get(key);
      if (earlier && earlier.fingerprint !== fingerprint) throw failure('WORKSPACE_INVOCATION_CHANGED');
      const entry = earlier ?? begin(key, fingerprint, operation);
      if (gone) waitWith(entry, gone);
      return entry.result as Promise<Answer>;
    },
  });
}
