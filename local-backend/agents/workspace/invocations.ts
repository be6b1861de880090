// A change that was asked for twice under one name happens once: whoever got no answer may safely ask again.
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';

export interface WorkspaceInvocationAuthority {
  run<Answer>(payload: JsonObject, operation: () => Promise<Answer>): Promise<Answer>;
}

interface Invocation {
  readonly fingerprint: string;
  readonly result: Promise<unknown>;
}

const LIFETIME_MS = 600_000;
const INVOCATION_ID = /^[A-Za-z0-9:_-]{8,200}$/;

export function createWorkspaceInvocationAuthority(ttlMs = LIFETIME_MS): WorkspaceInvocationAuthority {
  const known = new Map<string, Invocation>();
  return Object.freeze({
    run<Answer>(payload: JsonObject, operation: () => Promise<Answer>): Promise<Answer> {
      const id = String(payload.invocationId ?? '').trim();
      if (!INVOCATION_ID.test(id)) throw failure('WORKSPACE_INVOCATION_INVALID');
      // An id counts within its project: the same id under 'default' and under another project
      // makes two entries. As JSON, the pair can't run together into another pair's key.
      const key = JSON.stringify([payload.projectId ?? 'default', id]);
      // The text keeps the order of the keys, so the same fields in another order count as
      // changed.
      const fingerprint = JSON.stringify(payload);
      const earlier = known.get(key);
      if (earlier) {
        if (earlier.fingerprint !== fingerprint) throw failure('WORKSPACE_INVOCATION_CHANGED');
        return earlier.result as Promise<Answer>;
      }
      // With Promise.try even an operation that throws at once gives a rejected promise, so its
      // entry is kept like any other.
      const result = Promise.try(operation);
      const entry = { fingerprint, result };
      const forget = () => {
        // After a refusal a new entry may stand under this key, and the older timer must not
        // remove that one.
        if (known.get(key) === entry) known.delete(key);
      };
      known.set(key, entry);
      // The time runs from the start of the operation, not from its end.
      setTimeout(forget, ttlMs).unref();
      result.catch((error: unknown) => {
        // Once the user has agreed, the same may be asked again.
        if (failureOf(error).code.startsWith('WORKSPACE_PERMISSION_')) forget();
      });
      return result;
    },
  });
}
