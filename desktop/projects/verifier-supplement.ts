// More work for an agent's verifier costs money: only the user's own hand in the workspace can grant it.
import type { Sender } from '../runtime/desktop-runtime.ts';

export interface SupplementRequest {
  sender: Sender;
  manager: object;
  payload: unknown;
  workspacePage: string;
}

interface SupplementManager {
  authorizeAgentVerifierSupplement(projectId: string, supplement: Record<string, unknown>): unknown;
}

/**
 * These reach the manager every time, as undefined when the page left them out. An amendment is
 * passed on only if the payload has one, so it is listed apart.
 */
const MEMBERS = ['requestId', 'threadKey', 'expectedSequence', 'additionalHttp', 'model'] as const;
const ALLOWED: ReadonlySet<string> = new Set(['projectId', ...MEMBERS, 'amendment']);

/**
 * The page is judged before the payload, so a malformed request from elsewhere gets the user-input
 * error.
 */
export async function authorizeVerifierSupplementFromInput(request: SupplementRequest): Promise<unknown> {
  const { page } = request.sender;
  // The page may close or load something else while it is asked.
  const isWorkspace = () => !page.destroyed && page.address.split(/[?#]/)[0] === request.workspacePage;
  // Another page is not even asked, and a failed question counts as no.
  const touched = isWorkspace() && (await page.touched().catch(() => false));
  if (!touched || !isWorkspace()) throw new Error('AGENT_VERIFIER_SUPPLEMENT_USER_INPUT_REQUIRED');

  const payload = request.payload as Record<string, unknown> | null;
  const isValid =
    typeof payload === 'object' &&
    payload !== null &&
    typeof payload.projectId === 'string' &&
    Object.keys(payload).every((key) => ALLOWED.has(key));
  // One unknown key refuses the whole request. The values of the other members are handed to the
  // manager as they came.
  if (!isValid) throw new Error('AGENT_VERIFIER_SUPPLEMENT_INVALID');
  const supplement = Object.fromEntries(MEMBERS.map((member) => [member, payload[member]]));
  return (request.manager as SupplementManager).authorizeAgentVerifierSupplement(
    payload.projectId as string,
    {
      ...supplement,
      ...('amendment' in payload && { amendment: payload.amendment }),
    },
  );
}
