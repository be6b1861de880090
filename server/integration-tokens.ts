// Tokens for other programs of this machine: each allows some things, for some time, and none outlives the server.
import { randomBytes } from 'node:crypto';
import { finding } from '../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject, listOf } from '../config/contracts/json-values.ts';
import { createElapsedClock } from '../local-backend/processes/elapsed-clock.ts';

/**
 * `expiresAt` is a time of the clock passed to `createIntegrationTokens` and has to be compared
 * with that one.
 */
export interface IntegrationScopedToken {
  readonly scopes: readonly string[];
  readonly expiresAt: number;
}

const SCOPES = [
  ...['*', 'projects:read', 'canvas:read', 'canvas:write', 'agent:run', 'assets:read', 'assets:write'],
];
const MAX_TOKENS = 256;
const DAY_MS = 86_400_000;
const LIFETIME = { usual: DAY_MS, shortest: 60_000, longest: 30 * DAY_MS };

export function createIntegrationTokens(now: () => number = createElapsedClock()) {
  const tokens = new Map<string, IntegrationScopedToken>();
  // A token ends at the very millisecond of `expiresAt`; `allows` draws the same line and doesn't
  // depend on this having run.
  function prune(): void {
    for (const [token, { expiresAt }] of tokens) if (expiresAt <= now()) tokens.delete(token);
  }
  return Object.freeze({
    prune,
    allows(token: unknown, scope: string): boolean {
      const known = typeof token === 'string' ? tokens.get(token) : undefined;
      return (
        known !== undefined &&
        known.expiresAt > now() &&
        ['*', scope].some((each) => known.scopes.includes(each))
      );
    },
    /** Answers the fault where none can be made. */
    issue({ scopes: asked, ttlMs }: JsonObject) {
      // Duplicates and unknown scopes fall away silently: `canvas:read`, `canvas:read`, `x` leaves
      // one scope.
      const scopes = [...new Set(listOf(asked).map(String))].filter((scope) => SCOPES.includes(scope));
      if (scopes.length === 0) return { status: 400, fault: finding('integration_scopes_empty') };
      // Expired tokens go first, so that they don't use up the limit.
      prune();
      if (tokens.size >= MAX_TOKENS) return { status: 429, fault: finding('integration_tokens_full') };
      // Zero or something that is no number means a day. Other wishes are brought into the limits:
      // 1000 ms becomes a minute, as does a negative number, and 40 days become 30.
      const wished = isFiniteNumber(ttlMs) && ttlMs !== 0 ? ttlMs : LIFETIME.usual;
      const expiresAt = now() + Math.min(Math.max(wished, LIFETIME.shortest), LIFETIME.longest);
      const token = randomBytes(32).toString('base64url');
      tokens.set(token, { scopes, expiresAt });
      return { token, scopes, expiresAt };
    },
  });
}
