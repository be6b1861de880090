// Connects what the user has answered with what is then carried out: a command runs only as it stands in the project's record of
// it, and only if the rules allow it now or he has just approved exactly this.
import type { AgentActionRecord } from '../../config/contracts/agents/run-records.ts';
import { readWorkspaceVerificationCommand } from '../../config/contracts/agents/verification-command.ts';
import {
  OUTDATED,
  type WorkspacePermissionRule,
} from '../../config/contracts/agents/workspace-command-policy.ts';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import {
  isObject,
  isSameText,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../config/contracts/json-values.ts';
import { digest } from '../files/desktop-configuration.ts';
import { createElapsedClock } from '../processes/elapsed-clock.ts';
import {
  describeCommand,
  evaluateWorkspaceCommand,
  isCommandMethod,
  removalTargets,
  type WorkspacePermissionDecision,
} from './command-permission.ts';
import type { WorkspacePermissionAudit } from './permission-audit.ts';
import type { WorkspaceFileAuthority } from './workspace-file-authority.ts';
import { refusedFor } from './workspace-paths.ts';

export interface CommandIdentity {
  projectId: string;
  actionId: string;
  method: string;
}

/**
 * `policyDigest`, `contentDigest` and `unreadDigest` pin the state in which the decision was made;
 * an approval is later held against them.
 */
export type DecidedPermission = WorkspacePermissionDecision & {
  policyDigest: string;
  contentDigest?: string;
  /** What agents have written meanwhile: it may be what runs. */
  unread?: readonly string[];
  unreadDigest?: string;
};

/**
 * An answer waiting for its command to be dispatched. `descriptor` is missing for a rejection,
 * which is taken without assessing the command.
 */
interface HeldDecision {
  readonly method: string;
  readonly decision: 'once' | 'always' | 'reject';
  readonly descriptor?: DecidedPermission;
  readonly receipt: JsonObject;
  readonly params: JsonObject;
  readonly expiresAt: number;
}

export interface CommandDecisionOptions {
  files: Pick<WorkspaceFileAuthority, 'authorization' | 'updateAuthorization' | 'workspaceOf'>;
  readAction(projectId: string, actionId: string): Promise<unknown>;
  audit: Pick<WorkspacePermissionAudit, 'record'>;
  now?: () => number;
}

/**
 * Two minutes from the answer to the dispatch, measured on the clock passed as `now`.
 */
const VALID_MS = 120_000;
const MAX_HELD = 512;
const MAX_TOLD_RULES = 12;
const DECISIONS: readonly unknown[] = ['once', 'always', 'reject'];
/**
 * With these failures the policy itself can't be read, which amounts to a denial and is recorded
 * as one. Other failures of the check are just passed on.
 */
const UNREADABLE = [
  'DESKTOP_CONFIGURATION_INVALID',
  'WORKSPACE_PERMISSION_POLICY_INVALID',
  'WORKSPACE_AUTHORIZATION_ROOT_INVALID',
];

/** What the record tells of a decision. */
export function permissionAuditFacts(
  decision: WorkspacePermissionDecision & { policyDigest?: string },
): JsonObject {
  // The checks go in as a digest, so the record can tie entries to one command without holding its
  // text.
  const { policyDigest, effect, source, ruleIds, checks } = decision;
  return {
    policyDigest,
    effect,
    source,
    ...(ruleIds && { ruleIds: ruleIds.slice(0, MAX_TOLD_RULES) }),
    ...(checks && { resourceDigest: digest(checks) }),
  };
}

const deniedFor = ({ reason }: WorkspacePermissionDecision) =>
  failure('WORKSPACE_PERMISSION_DENIED', reason ? { text: reason } : {});

export function createWorkspaceCommandDecisionAuthority({
  files,
  readAction,
  audit,
  now = createElapsedClock(),
}: CommandDecisionOptions) {
  // Held in memory only, so after a restart a command that needs approval has to be asked about
  // again.
  const held = new Map<string, HeldDecision>();

  // Evaluates a command against the present rules and code without writing to the audit. `assess`
  // adds the record for the preflight, while `authorize` calls this directly and writes its own
  // entries.
  async function check(projectId: unknown, method: unknown, params: JsonObject): Promise<DecidedPermission> {
    if (!isText(projectId) || !isCommandMethod(method)) throw failure('WORKSPACE_PERMISSION_REQUEST_INVALID');
    // First, since it tells what is wrong with a command that can't be read.
    const { rules } = files.authorization();
    // The result is dropped; the call is there so that a command that can't be described fails
    // before the workspace is looked at.
    describeCommand(method, params);
    const workspace = files.workspaceOf(projectId);
    // The default `OUTDATED` sorts out rules without a digest together with the outdated ones.
    // What is left are this project's rules that are bound to certain code.
    const isOfCode = ({ contentDigest: allowed = OUTDATED, ...rule }: WorkspacePermissionRule) =>
      allowed !== OUTDATED && rule.projectId === projectId;
    // Looking through all code is worth it only if the command runs code and some rule depends on
    // that code staying the same.
    const runsCode = workspace.contentDigest(method, params) && rules.some(isOfCode);
    const changed = runsCode ? await workspace.changedCode() : [];
    // Looking at all code may have taken a while.
    const [authorization, contentDigest] = [files.authorization(), workspace.contentDigest(method, params)];
    // With other code behind it, it is no longer the one that was allowed.
    const known = changed.length > 0 ? undefined : contentDigest;
    // With `known` undefined, saved rules bound to a digest no longer fit and the user is asked.
    // The result still carries the real `contentDigest`, so that his answer can be bound to it.
    const decision = evaluateWorkspaceCommand(authorization, projectId, method, params, known);
    const isAsked = decision.effect === 'ask' && method !== 'workspace.remove';
    const unread = isAsked ? workspace.unreadFor(params, changed) : [];
    return {
      ...decision,
      policyDigest: authorization.policyDigest,
      ...(contentDigest && { contentDigest }),
      ...(unread.length > 0 && { unread, unreadDigest: digest(unread) }),
    };
  }

  // A denial is recorded but returned, not thrown, so the caller decides what follows from it.
  async function assess(identity: CommandIdentity, params: JsonObject): Promise<DecidedPermission> {
    const { projectId, method } = identity;
    let decision: DecidedPermission;
    try {
      decision = await check(projectId, method, params);
    } catch (error) {
      const { code } = failureOf(error);
      if (UNREADABLE.includes(code)) audit.record('preflight-denied', { ...identity, code });
      throw error;
    }
    if (decision.effect === 'deny') {
      audit.record('preflight-denied', { ...identity, ...permissionAuditFacts(decision) });
    }
    return decision;
  }

  // Both the run and the action inside it must name this project, and the action this id. A
  // foreign, malformed or cancelled one gives undefined, which callers treat as ended.
  async function storedAction(projectId: string, actionId: string) {
    const run = (await readAction(projectId, actionId)) as AgentActionRecord | null | undefined;
    const { kind, canonicalState } = objectOf(run);
    const action = objectOf(run?.action);
    const isOwn =
      kind === 'agent-action' &&
      objectOf(run).projectId === projectId &&
      action.actionId === actionId &&
      action.projectId === projectId;
    return isOwn && !action.cancelRequested
      ? { action, canonicalState, params: objectOf(action.params) }
      : undefined;
  }

  /** So that the same is not asked again, for the command as it is now. */
  async function allowForGood(
    identity: CommandIdentity,
    descriptor: DecidedPermission,
    receipt: JsonObject,
  ): Promise<void> {
    // Comes before the rules are read, since it waits: rules read earlier could be out of date
    // when they are written back.
    if (descriptor.contentDigest) await files.workspaceOf(identity.projectId).noteCode();
    const { rules } = files.authorization();
    const { contentDigest } = descriptor;
    const saved = descriptor.save.map(
      ({ action, resource }): WorkspacePermissionRule => ({
        action,
        resource,
        effect: 'allow',
        projectId: identity.projectId,
        saved: true,
        ...(contentDigest && { contentDigest }),
      }),
    );
    // Compared with the digests levelled out, so a rule for the same command with older code is
    // replaced. Otherwise each change of a script would leave one more dead rule behind.
    const isKept = (rule: WorkspacePermissionRule) =>
      !saved.some((next) => isSameText({ ...rule, contentDigest: '' }, { ...next, contentDigest: '' }));
    // If the policy has changed since the command was assessed, the update fails. Without the
    // expected digest, `rules` would overwrite whatever was changed in between.
    files.updateAuthorization(
      { rules: [...rules.filter(isKept), ...saved], expectedPolicyDigest: descriptor.policyDigest },
      { ...identity, source: 'chat-always', approvalId: textOf(receipt.id) },
    );
  }

  let last: Promise<unknown> = Promise.resolve();
  // Validates, assesses, records and then holds the answer, in this order: if a step throws,
  // nothing is held and the command stays unapproved.
  async function replyTo(projectId: string, actionId: string, decision: unknown) {
    if (!DECISIONS.includes(decision)) throw failure('WORKSPACE_PERMISSION_REPLY_INVALID');
    const stored = await storedAction(projectId, actionId);
    const isWaiting =
      stored?.action.status === 'awaiting-approval' && stored.canonicalState === 'awaiting-approval';
    if (!isWaiting || !isCommandMethod(stored.action.method)) {
      throw refusedFor('WORKSPACE_PERMISSION_REQUEST_STALE', 'workspace_approval_ended');
    }
    const { params } = stored;
    const identity = { projectId, actionId, method: stored.action.method };
    const key = keyOf(identity);
    const known = held.get(key);
    // "Once" pressed twice within two minutes gives the same receipt and no second audit entry.
    // "Once" followed by "reject" is refused.
    if (known) {
      // Another click on the same answer.
      if (known.decision === decision && known.expiresAt > now()) return { ok: true, receipt: known.receipt };
      throw refusedFor('WORKSPACE_PERMISSION_REQUEST_STALE', 'workspace_approval_answered');
    }
    // Assessed anew, because rules or code may have changed while the question stood open. A
    // rejection skips this, so it works even when the policy can't be read.
    const descriptor = decision === 'reject' ? undefined : await assess(identity, params);
    if (descriptor?.effect === 'deny') throw deniedFor(descriptor);
    // `save` is empty when the command can't be allowed for good, and also when it no longer needs
    // asking.
    if (decision === 'always' && !descriptor?.save.length)
      throw failure('WORKSPACE_PERMISSION_SCOPE_CHANGED');
    const checks = describeCommand(identity.method, params)?.checks ?? [];
    const receipt = audit.record('user-decision', {
      ...identity,
      decision,
      channel: 'chat',
      ...(descriptor ? permissionAuditFacts(descriptor) : { resourceDigest: digest(checks) }),
    });
    // The descriptor exists here, since an "always" without one has already failed above. The rule
    // must be stored before the answer is held: `authorize` lets "always" through by the rule, not
    // by the held answer.
    if (decision === 'always') await allowForGood(identity, descriptor!, receipt);
    // A Map keeps the order of insertion, so the first key is the oldest. With 512 held, that one
    // goes before the next is added; if it was a "once", its command needs a new approval.
    const [oldest] = held.keys();
    if (held.size >= MAX_HELD && oldest !== undefined) held.delete(oldest);
    held.set(key, {
      method: identity.method,
      decision: decision as HeldDecision['decision'],
      ...(descriptor && { descriptor }),
      receipt,
      params,
      expiresAt: now() + VALID_MS,
    });
    return { ok: true, receipt };
  }

  return Object.freeze({
    check,
    assess,
    /** One after the other: of two presses on one question the first one counts. */
    reply(projectId: string, actionId: string, decision: unknown) {
      // `last` swallows the failure so that one refused reply doesn't block those behind it; the
      // caller still gets the failure through `answer`.
      const answer = last.then(() => replyTo(projectId, actionId, decision));
      last = answer.catch(() => {});
      return answer;
    },
    /** Right before the command runs. Answers what the record tells of it. */
    async authorize(method: string, payload: JsonObject): Promise<JsonObject> {
      const [projectId, actionId] = [textOf(payload.projectId) || 'default', textOf(payload.invocationId)];
      const identity = { projectId, actionId, method };
      const stored = await storedAction(projectId, actionId);
      // The action must have been handed over for running, under the same method. This keeps a
      // finished or still waiting action from being run through its id.
      const isDispatched =
        stored?.action.method === method &&
        stored.action.status === 'running' &&
        stored.canonicalState === 'dispatched';
      if (!isDispatched) {
        throw refusedFor('WORKSPACE_PERMISSION_REQUEST_STALE', 'workspace_command_not_dispatched');
      }
      // The decision is made on the recorded parameters, and the payload must then match them.
      // Judged by itself, a payload could differ from what the user was shown.
      const decision = await check(projectId, method, stored.params);
      const { checks } = describeCommand(method, payload) ?? {};
      if (!isSameText(decision.checks, checks) || !sameExecution(method, stored.params, payload)) {
        throw failure('WORKSPACE_PERMISSION_REQUEST_CHANGED');
      }
      const facts = permissionAuditFacts(decision);
      if (decision.effect === 'deny') {
        audit.record('dispatch-denied', { ...identity, ...facts });
        throw deniedFor(decision);
      }
      const key = keyOf(identity);
      const known = held.get(key);
      // Only "once" counts as an approval here, and only while the command, the code behind it and
      // the list of unread files are what they were at the answer. If any of them differs, a
      // command that needs asking is refused.
      const isApproved =
        known?.decision === 'once' &&
        known.expiresAt > now() &&
        known.method === method &&
        isSameText(known.descriptor?.checks, decision.checks) &&
        // A script may have been written anew since he has looked.
        known.descriptor?.contentDigest === decision.contentDigest &&
        known.descriptor?.unreadDigest === decision.unreadDigest &&
        sameExecution(method, known.params, payload);
      // A held rejection wins even over rules that now allow the command, and its expiry isn't
      // looked at.
      if (known?.decision === 'reject' || (decision.effect === 'ask' && !isApproved)) {
        audit.record('dispatch-denied', { ...identity, ...facts, reason: 'approval-required' });
        throw refusedFor('WORKSPACE_PERMISSION_REQUIRED', 'workspace_approval_missing');
      }
      // An approval is good for a single run; a second dispatch that needs asking finds nothing
      // held.
      held.delete(key);
      // Comes last, so that a refused command doesn't mark as read what the user has not approved.
      if (known?.descriptor?.unreadDigest) files.workspaceOf(projectId).noteRead(stored.params);
      return { ...facts, approvalId: known?.receipt.id, decision: known?.decision ?? 'automatic' };
    },
    // Just records a rejection made in the desktop's own dialog; it neither reads nor changes the
    // held answers.
    rejectDesktop(identity: CommandIdentity, params: JsonObject) {
      if (!isCommandMethod(identity.method)) throw failure('WORKSPACE_PERMISSION_REQUEST_INVALID');
      const checks = describeCommand(identity.method, params)?.checks ?? [];
      const facts = { decision: 'reject', channel: 'desktop', resourceDigest: digest(checks) };
      audit.record('user-decision', { ...identity, ...facts });
      return { ok: true };
    },
  });
}

/**
 * Encoded as a list, so that ids containing separators can't run together: `a` with `b,c` differs
 * from `a,b` with `c`. The method isn't part of the key and is compared separately.
 */
const keyOf = ({ projectId, actionId }: CommandIdentity): string => JSON.stringify([projectId, actionId]);

/** Whether two requests would run the very same. */
function sameExecution(method: string, expected: JsonObject, actual: JsonObject): boolean {
  return isSameText(executionOf(method, expected), executionOf(method, actual));
}

/**
 * Reduces parameters to what decides the run, so differences of mere notation don't count: an
 * argument `5` equals `'5'`, and blanks around `cwd` are ignored.
 */
function executionOf(method: string, params: JsonObject): unknown {
  if (method === 'workspace.run_command') return readWorkspaceVerificationCommand(params);
  if (method === 'workspace.remove') return removalTargets(params).map((path) => path.trim());
  if (method === 'workspace.shell_write') return [params.sessionId, params.input];
  const { command, args, script, cwd, env, stdin, timeoutMs, maxOutputBytes } = params;
  const variables = isObject(env) ? Object.entries(env).map(([name, value]) => [name, String(value)]) : [];
  // The variables are sorted by name, so `{ B: 1, A: 2 }` and `{ A: 2, B: 1 }` give the same list.
  // A timeout of 0 equals a missing one, whereas an output limit of 0 doesn't.
  return {
    command: textOf(command).trim(),
    args: listOf(args).map(String),
    script,
    cwd: textOf(cwd).trim(),
    env: variables.sort(([one = ''], [other = '']) => (one < other ? -1 : 1)),
    stdin: isText(stdin) ? stdin : undefined,
    timeoutMs: Number(timeoutMs) || undefined,
    maxOutputBytes: maxOutputBytes === undefined ? undefined : Number(maxOutputBytes),
  };
}
