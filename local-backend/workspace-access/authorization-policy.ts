// What the user lets agents do outside the canvas. It stands in the settings file, where he can also change it by hand, so it is
// read anew for every use.

import { renameSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import {
  normalizeWorkspaceCommandPolicy,
  type WorkspaceAuthorizationPolicy,
} from '../../config/contracts/agents/workspace-command-policy.ts';
import { failure, failureOf, finding } from '../../config/contracts/failure.ts';
import { isObject, isText, type JsonObject, pick } from '../../config/contracts/json-values.ts';
import { comparablePath } from '../files/contained-path.ts';
import {
  digest,
  readDesktopConfiguration,
  updateDesktopConfiguration,
} from '../files/desktop-configuration.ts';
import { unlessMissing } from '../files/optional-file.ts';
import { openOwnValues } from '../files/own-marks.ts';
import type { WorkspacePermissionAudit } from './permission-audit.ts';

/**
 * The digest covers the normalized policy without the digest itself, so equal policies give equal
 * digests however the settings file spells them. Callers hand it back as `expectedPolicyDigest` to
 * show which state they decided on.
 */
export type ReadPolicy = WorkspaceAuthorizationPolicy & { policyDigest: string };

/**
 * Goes into the audit entry, and `source` also into the marker beside the policy; it has no
 * influence on what the policy becomes.
 */
export interface PolicyChangeOrigin {
  source?: 'settings' | 'chat-menu' | 'chat-always';
  approvalId?: string;
  projectId?: string;
  actionId?: string;
  method?: string;
}

export interface WorkspaceAuthorizationConfiguration {
  read(): ReadPolicy;
  /** Fails when `expectedPolicyDigest` is no longer that of the policy. */
  update(change: JsonObject, origin?: PolicyChangeOrigin): ReadPolicy;
}

export interface AuthorizationPlaces {
  configurationFile: string;
  /** Of older versions. */
  legacyFile?: string;
  audit?: Pick<WorkspacePermissionAudit, 'record' | 'observe'>;
}

const KEY = 'agentAuthorization';
const MARKER = 'agentAuthorizationChange';
const FIELDS = ['fullAccess', 'authorizedRoots', 'commandApproval', 'rules'];
const MODES: readonly unknown[] = ['ask', 'workspace', 'allow'];
/**
 * Caps the rule ids in one audit entry; the full number is told separately.
 */
const MAX_TOLD_RULES = 12;

/**
 * Blank entries are dropped, but one relative path rejects the whole list: resolving it would tie
 * the permission to the folder the process happens to run in.
 */
function normalizeRoots(roots: unknown = []): string[] {
  const invalid = (reason: string) =>
    failure('WORKSPACE_AUTHORIZATION_ROOT_INVALID', { reason: finding(reason) });
  if (!Array.isArray(roots) || !roots.every(isText)) throw invalid('workspace_roots_no_list');
  const named = roots.map((root) => root.trim()).filter((root) => root !== '');
  if (!named.every((root) => isAbsolute(root))) throw invalid('workspace_root_relative');
  // Roots with the same comparable path collapse into one, which keeps the place of the first and
  // the spelling of the last.
  return [...new Map(named.map((root) => [comparablePath(root), resolve(root)])).values()];
}

/** In one order of members, since its text is digested. */
export function normalizeAuthorization(given: unknown = {}): WorkspaceAuthorizationPolicy {
  // A wrong type is an error and isn't read as "off": `fullAccess: 'true'` throws, while a missing
  // member takes its default.
  const isSound =
    isObject(given) &&
    [undefined, true, false].includes(given.fullAccess as never) &&
    (given.commandApproval === undefined || MODES.includes(given.commandApproval));
  if (!isSound) {
    throw failure('WORKSPACE_PERMISSION_POLICY_INVALID', { reason: finding('workspace_policy_invalid') });
  }
  const { commandApproval, rules } = normalizeWorkspaceCommandPolicy(given);
  return {
    fullAccess: given.fullAccess === true,
    authorizedRoots: normalizeRoots(given.authorizedRoots),
    commandApproval,
    rules,
  };
}

const withDigest = (policy: WorkspaceAuthorizationPolicy): ReadPolicy => ({
  ...policy,
  policyDigest: digest(policy),
});

export function createWorkspaceAuthorizationConfiguration({
  configurationFile,
  legacyFile,
  audit,
}: AuthorizationPlaces): WorkspaceAuthorizationConfiguration {
  let isMigrated = legacyFile === undefined;
  const readLegacy = (file: string) => readDesktopConfiguration(file).value;
  /** It lies among the projects: with somebody else's, a policy may come that allows everything. */
  const ownPolicies =
    legacyFile === undefined
      ? undefined
      : openOwnValues('own-authorization', legacyFile, () => [readLegacy(legacyFile)]);

  // Runs before each read and update until it has succeeded once. A failure leaves `isMigrated`
  // false, so the next call tries again.
  function migrateLegacy(): void {
    if (isMigrated || legacyFile === undefined) return;
    // The marker alone counts too: if the policy was deleted by hand but its marker remains, the
    // legacy one isn't brought back.
    const isSettled = (value: JsonObject) => Object.hasOwn(value, KEY) || Boolean(value[MARKER]);
    if (!isSettled(readDesktopConfiguration(configurationFile).value)) {
      const legacy = readLegacy(legacyFile);
      // A legacy file that isn't recognized as the user's own yields the defaults. These are
      // written as well, so the question is settled for later starts.
      const policy = normalizeAuthorization(ownPolicies?.has(legacy) ? legacy : {});
      // Asked again on the current content, since a policy may have been written after the first
      // look; that one must not be overwritten.
      updateDesktopConfiguration(configurationFile, (current) =>
        isSettled(current) ? undefined : { ...current, [KEY]: policy },
      );
    }
    // Has to follow the write. Renamed first, a failing write would lose the old policy; this way
    // round, an interruption leaves a settled configuration and just the renaming to do.
    try {
      renameSync(legacyFile, `${legacyFile}.migrated`);
    } catch (error) {
      unlessMissing(error);
    }
    isMigrated = true;
  }

  function read(): ReadPolicy {
    migrateLegacy();
    const { value } = readDesktopConfiguration(configurationFile);
    const policy = withDigest(normalizeAuthorization(value[KEY]));
    // The marker holds the digest of the last recorded change, so the audit can tell from the two
    // digests whether the policy was edited by hand since.
    audit?.observe(policy.policyDigest, value[MARKER], policy);
    return policy;
  }

  return Object.freeze({
    read,
    update(change: JsonObject, origin: PolicyChangeOrigin = {}) {
      // Members outside `FIELDS`, such as `expectedPolicyDigest`, must not get into the stored
      // policy.
      const fields = pick(
        change,
        FIELDS.filter((name) => Object.hasOwn(change, name)),
      );
      if (fields.authorizedRoots !== undefined)
        fields.authorizedRoots = normalizeRoots(fields.authorizedRoots);
      const { source = 'settings' } = origin;
      let next: ReadPolicy | undefined;
      let value: JsonObject;
      try {
        migrateLegacy();
        value = updateDesktopConfiguration(configurationFile, (current) => {
          // Computed inside the updater, so the expected digest is compared with the very content
          // about to be replaced and not with an earlier read.
          const previous = withDigest(normalizeAuthorization(current[KEY]));
          const { expectedPolicyDigest } = change;
          if (expectedPolicyDigest !== undefined && expectedPolicyDigest !== previous.policyDigest) {
            throw failure('WORKSPACE_AUTHORIZATION_CHANGED');
          }
          const { policyDigest: _, ...known } = previous;
          // A partial change keeps the rest: `{ commandApproval: 'allow' }` leaves roots, rules
          // and full access as they were.
          next = withDigest(normalizeAuthorization({ ...known, ...fields }));
          // The old policy is observed with its own marker before that marker is replaced;
          // afterwards a change by hand could no longer be told.
          audit?.observe(previous.policyDigest, current[MARKER], previous);
          // Without a stored policy the defaults are written even though the digest is the same,
          // so that they stand in the file from then on.
          if (next.policyDigest === previous.policyDigest && Object.hasOwn(current, KEY)) return undefined;
          // Recorded before the write because the entry's id goes into the marker, which is stored
          // together with the policy. If the write fails, the entry stays a mere request.
          const marker = audit?.record(
            'policy-change-requested',
            changeFacts(previous, next, { ...origin, source }),
          );
          const { policyDigest, ...policy } = next;
          return {
            ...current,
            [KEY]: policy,
            ...(marker && { [MARKER]: { id: marker.id, digest: policyDigest, source } }),
          };
        });
      } catch (cause) {
        // Failures that already carry a telling code, such as a changed policy, reach the caller
        // unaltered; the others become a failure to persist.
        if (/^(?:WORKSPACE|DESKTOP_CONFIGURATION)_/.test(failureOf(cause).code)) throw cause;
        throw failure('WORKSPACE_AUTHORIZATION_PERSIST_FAILED', {}, { cause });
      }
      const saved = withDigest(normalizeAuthorization(value[KEY]));
      // The policy is already stored here, so this failure has a code of its own: the change
      // holds, and just its observation is outstanding.
      try {
        audit?.observe(saved.policyDigest, value[MARKER], saved);
      } catch (cause) {
        throw failure('WORKSPACE_AUTHORIZATION_AUDIT_PENDING', {}, { cause });
      }
      return saved;
    },
  });
}

function changeFacts(previous: ReadPolicy, next: ReadPolicy, origin: PolicyChangeOrigin): JsonObject {
  const { source, projectId, actionId, method, approvalId } = origin;
  // Rules are compared by digest, so an edited rule counts as removed. With 15 removed, 12 ids are
  // listed and the count says 15.
  const kept = next.rules.map(digest);
  const removed = previous.rules.map(digest).filter((id) => !kept.includes(id));
  return {
    source,
    projectId,
    actionId,
    method,
    approvalId,
    previousDigest: previous.policyDigest,
    policyDigest: next.policyDigest,
    fromMode: previous.commandApproval,
    mode: next.commandApproval,
    fullAccess: next.fullAccess,
    removedRuleIds: removed.slice(0, MAX_TOLD_RULES),
    removedRuleCount: removed.length,
  };
}
