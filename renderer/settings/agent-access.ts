// What agents may reach on this machine. The page only asks: the host puts whatever gives them more room to the user, and the
// server decides.
import {
  APPROVAL_NAMES,
  APPROVALS,
  type CommandApproval,
  normalizeWorkspaceCommandPolicy,
} from '../../config/contracts/agents/workspace-command-policy.ts';
import { failure } from '../../config/contracts/failure.ts';
import { isText, listOf, objectOf } from '../../config/contracts/json-values.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { readWorkspaceAuthorization } from '../backend/workspace-files.ts';

export interface AgentAccess {
  readonly commandApproval: CommandApproval;
  readonly fullAccess: boolean;
  readonly authorizedRoots: readonly string[];
  readonly policyDigest?: unknown;
}

export const APPROVAL_OPTIONS = APPROVALS.map((value) => ({ value, label: APPROVAL_NAMES[value] }));

function accessOf(policy: unknown): AgentAccess {
  const { fullAccess, authorizedRoots, policyDigest } = objectOf(policy);
  return {
    commandApproval: normalizeWorkspaceCommandPolicy(policy).commandApproval,
    fullAccess: fullAccess === true,
    authorizedRoots: listOf(authorizedRoots).filter(isText),
    policyDigest,
  };
}

export const readAgentAccess = async (): Promise<AgentAccess> => accessOf(await readWorkspaceAuthorization());

export const mayChangeAgentAccess = (): boolean =>
  getLocalBackend().offers('updateAgentWorkspaceAuthorization');

/** On the rules as they are now, whatever was shown. */
export async function changeAgentAccess(
  change: (now: AgentAccess) => Partial<AgentAccess>,
  origin: 'settings' | 'chat-menu' = 'settings',
): Promise<AgentAccess> {
  const backend = getLocalBackend();
  if (!backend.offers('updateAgentWorkspaceAuthorization'))
    throw failure('WORKSPACE_PERMISSION_HOST_REQUIRED');
  const { policyDigest: expectedPolicyDigest, ...now } = await readAgentAccess();
  return accessOf(
    await backend.updateAgentWorkspaceAuthorization({ ...now, ...change(now), expectedPolicyDigest, origin }),
  );
}

/** Running everything without a question means having access to everything. */
export const withApproval = (commandApproval: CommandApproval): Partial<AgentAccess> => ({
  commandApproval,
  ...(commandApproval === 'allow' && { fullAccess: true }),
});
