// How the commands of agents are approved, and whether a change gives them more room than they had.
import { failure, finding } from '../failure.ts';
import { isDigest, isObject, type JsonObject, objectOf } from '../json-values.ts';

export interface WorkspaceAuthorizationPolicy extends WorkspaceCommandPolicy {
  /** To any folder and any command of this machine. */
  fullAccess: boolean;
  authorizedRoots: string[];
}

export interface WorkspaceCommandPolicy {
  commandApproval: CommandApproval;
  /** The last one that fits a command decides. */
  rules: WorkspacePermissionRule[];
}

export interface WorkspacePermissionRule {
  action: '*' | 'shell' | 'external_directory' | 'delete';
  resource: string;
  effect: 'allow' | 'ask' | 'deny';
  projectId?: string;
  /** Made by an "always" answer. */
  saved?: true;
  /** Of what runs, as it was then: another script of the same name is asked about again. */
  contentDigest?: string;
}

/** In place of the digest once its code is another one: nothing has this one, and its user reads why he is asked again. */
export const OUTDATED = '0'.repeat(64);

export type CommandApproval = (typeof APPROVALS)[number];

/** Each gives more room than the one before it. */
export const APPROVALS = ['ask', 'workspace', 'allow'] as const;
export const APPROVAL_NAMES: Readonly<Record<CommandApproval, string>> = {
  ask: '每次询问',
  workspace: '工作区内自动允许',
  allow: '全部自动允许',
};
const ACTIONS: readonly unknown[] = ['*', 'shell', 'external_directory', 'delete'];
const EFFECTS: readonly unknown[] = ['allow', 'ask', 'deny'];
const MAX_RESOURCE = 8192;

export function normalizeWorkspaceCommandPolicy(raw: unknown): WorkspaceCommandPolicy {
  const { commandApproval, rules = [], fullAccess } = objectOf(raw);
  if (!Array.isArray(rules) || !rules.every(isRule)) {
    throw failure('WORKSPACE_PERMISSION_POLICY_INVALID', { reason: finding('workspace_rules_invalid') });
  }
  const known = APPROVALS.find((mode) => mode === commandApproval) ?? 'ask';
  return {
    commandApproval: known === 'allow' && fullAccess !== true ? 'ask' : known,
    rules: rules.map(({ action, resource, effect, projectId, saved, contentDigest }) => ({
      action,
      resource,
      effect,
      ...(projectId !== undefined && { projectId }),
      ...(saved && { saved }),
      ...(contentDigest !== undefined && { contentDigest }),
    })),
  };
}

export function isLooserApproval(current: CommandApproval, next: CommandApproval): boolean {
  return APPROVALS.indexOf(next) > APPROVALS.indexOf(current);
}

/**
 * Whether the next rules may let anything through that the current ones did not. Only three changes surely don't:
 * a removed "allow", an added "deny", and an added "ask" that comes before every "deny".
 */
export function widensRules(
  current: readonly WorkspacePermissionRule[],
  next: readonly WorkspacePermissionRule[],
): boolean {
  let rest = current.map((rule) => ({ text: JSON.stringify(rule), isAllow: rule.effect === 'allow' }));
  let hasDeny = false;
  for (const rule of next) {
    const text = JSON.stringify(rule);
    const kept = rest.findIndex((each) => each.text === text);
    if (kept >= 0 && rest.slice(0, kept).every((removed) => removed.isAllow)) rest = rest.slice(kept + 1);
    else if (rule.effect === 'allow' || (rule.effect === 'ask' && hasDeny)) return true;
    hasDeny ||= rule.effect === 'deny';
  }
  return !rest.every((removed) => removed.isAllow);
}

function isRule(value: unknown): value is WorkspacePermissionRule {
  if (!isObject(value)) return false;
  const { action, resource, effect, projectId, saved, contentDigest }: JsonObject = value;
  return (
    ACTIONS.includes(action) &&
    typeof resource === 'string' &&
    resource.length >= 1 &&
    resource.length <= MAX_RESOURCE &&
    EFFECTS.includes(effect) &&
    (projectId === undefined || (typeof projectId === 'string' && /^[\w.-]+$/.test(projectId))) &&
    (saved === undefined || (saved === true && projectId !== undefined && effect === 'allow')) &&
    (contentDigest === undefined || (saved === true && isDigest(contentDigest)))
  );
}
