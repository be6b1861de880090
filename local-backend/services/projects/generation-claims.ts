// Which window works on which card: only one at a time orders something for it. A window that is gone stops renewing its
// claim, and another one may have the card.

import { failure } from '../../../config/contracts/failure.ts';
import type { NodeClaim } from '../../../config/contracts/generation-claim.ts';
import { CLAIM_MS } from '../../../config/contracts/generation-claim.ts';

/** By the steady clock: an hour that somebody sets the other one on would free every card whose picture is in the making. */
export function createGenerationClaims(now: () => number = () => performance.now()) {
  const claims = new Map<string, { holder: string; until: number }>();
  const keyOf = ({ projectId, canvasId, nodeId }: NodeClaim) => JSON.stringify([projectId, canvasId, nodeId]);

  return Object.freeze({
    /** Also renews the claim of the same holder. */
    claim(wanted: NodeClaim): { ok: true } {
      const at = now();
      for (const [key, { until }] of claims) if (until <= at) claims.delete(key);
      const key = keyOf(wanted);
      const { holder } = wanted;
      if ((claims.get(key)?.holder ?? holder) !== holder) throw failure('generation_already_running');
      claims.set(key, { holder, until: at + CLAIM_MS });
      return { ok: true };
    },
    release(given: NodeClaim): { ok: true } {
      const key = keyOf(given);
      if (claims.get(key)?.holder === given.holder) claims.delete(key);
      return { ok: true };
    },
  });
}
