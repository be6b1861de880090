// Keeps all other windows from ordering something for a card while this one does. The server knows who came first.
import { failureOf } from '../../config/contracts/failure.ts';
import { CLAIM_RENEWAL_MS } from '../../config/contracts/generation-claim.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';

type Authority = Pick<LocalBackend, 'generationClaim' | 'generationRelease'>;

const TAKEN = 'generation_already_running';
/** The host no longer hears a page that is hidden for good, and a phone tells of nothing before. One that stays renews its claim. */
const LEAVING = ['beforeunload', 'pagehide'];

/** Rejects where another window is at it; answers how to give the card free again. */
export async function claimNode(
  { generationClaim, generationRelease }: Authority,
  node: { projectId: string; canvasId: string; nodeId: string },
): Promise<() => Promise<unknown>> {
  const claim = { ...node, holder: randomUUID() };
  // A server that is away for a moment holds up nobody: what needs it says so.
  await generationClaim(claim).catch((error) => {
    if (failureOf(error).code === TAKEN) throw error;
  });
  const renewal = setInterval(() => generationClaim(claim).catch(() => {}), CLAIM_RENEWAL_MS);
  const free = () => generationRelease(claim).catch(() => {});
  const release = () => {
    clearInterval(renewal);
    for (const sign of LEAVING) globalThis.removeEventListener?.(sign, free);
    return free();
  };
  for (const sign of LEAVING) globalThis.addEventListener?.(sign, free);
  return release;
}
