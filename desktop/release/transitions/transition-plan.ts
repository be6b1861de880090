// Plans every move of an installation between releases: what is replaced by what, and what nobody may touch.
import { hash } from 'node:crypto';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import { fail } from '../../../config/contracts/release/fail.ts';
import { RELEASE_CONTRACT } from '../../../config/contracts/release/release-contract.ts';
import type { ReleaseSignature } from '../../../config/contracts/release/release-manifest.ts';
import { CHANNEL_RANK, compareVersions } from '../../../config/contracts/release/release-version.ts';
import { isInside } from '../../../local-backend/files/contained-path.ts';
import { isVerifiedRelease, type VerifiedRelease } from '../trust/release-verification.ts';
import {
  type DeploymentIdentity,
  deploymentOf,
  frozen,
  isEmptyTarget,
  isIssued,
  isSameDeployment,
  isVerifiedInstallation,
  type VerifiedInstallation,
} from './deployments.ts';
import { isAuthorisedJournal, type RollbackJournal, validateJournal } from './journal-rules.ts';
import {
  consumeOperationToken,
  keyOf,
  type OperationToken,
  requireOperationToken,
} from './operation-tokens.ts';

const OPERATIONS = ['install', 'upgrade', 'rollback', 'uninstall'] as const;
export type ReleaseOperation = (typeof OPERATIONS)[number];

export interface ReleaseTransitionPlan {
  readonly operation: ReleaseOperation;
  readonly operationId: string;
  readonly operationToken: OperationToken;
  /**
   * Holds the journal's operation for a rollback and null for an install or an upgrade. An
   * uninstall plan doesn't have the member.
   */
  readonly journalOperationId?: string | null;
  readonly source: DeploymentIdentity | null;
  readonly target: DeploymentIdentity | null;
  readonly fromVersion: string | null;
  readonly toVersion: string | null;
  readonly installRoot: string;
  readonly userDataRoot: string;
  readonly projectRoot: string;
  readonly namespace: { readonly userData: string; readonly projects: string };
  readonly preserve: readonly string[];
  readonly runtimeEntries?: readonly { readonly relative: string; readonly absolute: string }[];
  readonly artifact?: VerifiedRelease['artifact'];
  readonly signature?: ReleaseSignature;
  readonly remove?: string;
  readonly cleanUserData?: false;
}

export interface TransitionRequest {
  operation: ReleaseOperation;
  operationToken: unknown;
  installed?: unknown;
  emptyTarget?: unknown;
  release?: unknown;
  userDataRoot: string;
  projectRoot: string;
  runtimeEntries?: readonly string[];
  journal?: unknown;
}

const { userDataNamespace, projectDataNamespace } = RELEASE_CONTRACT;
/**
 * Plans are recognised by identity, not by their members, so a spread or parsed copy doesn't count
 * as issued. Every plan in the second set is in the first as well, since issue runs before the
 * upgrade is added.
 */
const plans = new WeakSet<object>();
const upgrades = new WeakSet<object>();

export const isAuthorisedPlan = (value: unknown): value is ReleaseTransitionPlan => isIssued(plans, value);
export const isVerifiedUpgrade = (value: unknown): value is ReleaseTransitionPlan =>
  isIssued(upgrades, value);

/**
 * Checks everything that can refuse the request, then uses up the token, then issues the frozen
 * plan. Nothing is installed or removed here. The installed state, the empty target, the release
 * and the journal must be the very objects their verifiers gave out.
 */
export function planReleaseTransition(request: TransitionRequest): ReleaseTransitionPlan {
  const { operation, installed, emptyTarget, release, runtimeEntries = [] } = request;
  // The type alone doesn't hold for values that come from outside, so the operation is compared at
  // run time too.
  if (!OPERATIONS.includes(operation)) return fail('RELEASE_OPERATION_INVALID');
  const token = requireOperationToken(request.operationToken);
  if (operation === 'install' && !isEmptyTarget(emptyTarget)) return fail('INSTALL_TARGET_NOT_VERIFIED');
  if (operation !== 'install' && !isVerifiedInstallation(installed)) {
    return fail('INSTALLED_STATE_NOT_VERIFIED');
  }
  const source = operation === 'install' ? undefined : (installed as VerifiedInstallation);
  // An install has no earlier deployment, so its root and architecture come from the verified
  // empty target. The other operations take both from the installation, never from the request.
  const place = source ?? (emptyTarget as { installRoot: string; arch: string });
  const roots = requireRoots(place.installRoot, request);
  const common = {
    operation,
    operationId: token.operationId,
    operationToken: token,
    source: source ? deploymentOf(source) : null,
    fromVersion: source?.version ?? null,
    ...roots,
    namespace: { userData: userDataNamespace, projects: projectDataNamespace },
    preserve: [roots.userDataRoot, roots.projectRoot],
  };
  // An uninstall needs no release, so it leaves before the release checks. By now the roots have
  // been accepted, and the plan removes only the install root while both data roots stay listed
  // under preserve.
  if (operation === 'uninstall') {
    consumeOperationToken(token);
    const removal = {
      target: null,
      toVersion: null,
      remove: roots.installRoot,
      cleanUserData: false as const,
    };
    return issue({ ...common, ...removal });
  }

  if (!isVerifiedRelease(release)) return fail('RELEASE_NOT_VERIFIED');
  const { version, artifact, signature } = release;
  if (operation === 'upgrade') requireUpgrade(source!, release);
  const journal = operation === 'rollback' ? requireRollback(source!, release, request, roots) : undefined;
  // This is what checks the architecture for an install, where neither requireUpgrade nor
  // requireRollback runs.
  if (artifact.arch !== place.arch) return fail('RELEASE_ARCH_MISMATCH');
  // The sequence counts moves, not versions, and so rises on a rollback too. An install gives 0 +
  // 1 = 1, an upgrade from there 2, and the rollback after it 3.
  const updateSequence = (source?.updateSequence ?? 0) + 1;
  const identity = { version, artifactSha256: artifact.sha256, arch: artifact.arch, updateSequence };
  // A refusal leaves the token as it was.
  const entries = runtimeEntries.map((entry) => runtimeEntry(roots.installRoot, entry));
  // Stands after the last check that can refuse, including the runtime entries mapped just above.
  // Moved further up, a rejected request would cost the caller its token.
  consumeOperationToken(token);
  const plan = issue({
    ...common,
    journalOperationId: journal?.operationId ?? null,
    target: { ...identity, deploymentId: deploymentId(token, identity) },
    toVersion: version,
    runtimeEntries: entries,
    artifact,
    signature,
  });
  // Membership here is what lets createRollbackJournal accept the plan, so a rollback plan can't
  // begin a journal of its own.
  if (operation === 'upgrade') upgrades.add(plan);
  return plan;
}

interface Roots {
  installRoot: string;
  userDataRoot: string;
  projectRoot: string;
}

/**
 * Returns the three roots resolved, and the rest of the plan uses these rather than the strings of
 * the request. Relative paths are refused before resolve could complete them from the working
 * directory.
 */
function requireRoots(given: string, { userDataRoot, projectRoot }: TransitionRequest): Roots {
  const paths = [given, userDataRoot, projectRoot];
  if (!paths.every((path) => typeof path === 'string' && isAbsolute(path)))
    return fail('RELEASE_ROOTS_INVALID');
  const [install, userData, projects] = paths.map((path) => resolve(path)) as [string, string, string];
  const all = [install, userData, projects];
  // Pairs are told apart by position, not by value, so two equal paths are still held against each
  // other. Both directions are tested: data within the install root would go with it on an
  // uninstall, and an install root within the data would be just as entangled.
  if (all.some((one, at) => all.some((other, place) => at !== place && isInside(one, other)))) {
    return fail('RELEASE_ROOTS_INVALID');
  }
  // The project root needs two fitting names at its end: a last part 'projects' within a folder
  // named after the project namespace. A 'projects' folder lying directly in some other folder is
  // refused.
  const isNamed =
    basename(userData) === userDataNamespace &&
    basename(projects) === 'projects' &&
    basename(dirname(projects)) === projectDataNamespace;
  if (!isNamed) return fail('RELEASE_DATA_NAMESPACE_MISMATCH');
  return { installRoot: install, userDataRoot: userData, projectRoot: projects };
}

/**
 * Answers by returning or throwing. An equal version counts as a downgrade, since the comparison
 * must be above zero, and a release from a lower-ranked channel is refused even when its version
 * is higher.
 */
function requireUpgrade(
  installed: VerifiedInstallation,
  { version, channel, artifact }: VerifiedRelease,
): void {
  if (installed.pendingOperationId !== null) fail('RELEASE_OPERATION_PENDING');
  if (artifact.arch !== installed.arch) fail('RELEASE_ARCH_MISMATCH');
  if (compareVersions(version, installed.version) <= 0) fail('RELEASE_DOWNGRADE_REJECTED');
  if (CHANNEL_RANK[channel] < CHANNEL_RANK[installed.channel]) fail('RELEASE_CHANNEL_DOWNGRADE_REJECTED');
}

/**
 * Ties four things together: the journal, the installation, the release and the roots. The
 * journal's source must be what is installed now, and its target must be the release to go back
 * to, by version and by digest.
 */
function requireRollback(
  installed: VerifiedInstallation,
  { version, artifact }: VerifiedRelease,
  request: TransitionRequest,
  { userDataRoot, projectRoot }: Roots,
): RollbackJournal {
  const journal = validateJournal(request.journal);
  if (!isAuthorisedJournal(journal)) return fail('ROLLBACK_JOURNAL_NOT_AUTHORIZED');
  const { source, target } = journal;
  if ([artifact.arch, source.arch, target.arch].some((arch) => arch !== installed.arch)) {
    return fail('RELEASE_ARCH_MISMATCH');
  }
  // The status must be exactly 'rollback-required', so a journal at 'swapped' has to be advanced
  // first. The installation must also still carry the journal's operation as pending, which keeps
  // a journal of another upgrade from being used.
  const isMatching =
    journal.userDataRoot === userDataRoot &&
    journal.projectRoot === projectRoot &&
    journal.status === 'rollback-required' &&
    installed.pendingOperationId === journal.operationId &&
    isSameDeployment(source, installed) &&
    target.version === version &&
    target.artifactSha256 === artifact.sha256;
  return isMatching ? journal : fail('ROLLBACK_JOURNAL_MISMATCH');
}

/**
 * Entries are relative to the resources folder: 'python/python.exe' becomes
 * 'resources/python/python.exe' under the install root. Backslashes are turned first, so both
 * spellings meet the same checks. A value that isn't a string becomes '', which splits into one
 * empty part and is refused, as are 'a//b' and '../x'.
 */
function runtimeEntry(installRoot: string, given: string) {
  const relative = typeof given === 'string' ? given.replaceAll('\\', '/') : '';
  const resources = resolve(installRoot, 'resources');
  const absolute = resolve(resources, relative);
  const isSound =
    !isAbsolute(relative) &&
    relative.split('/').every((part) => !['', '.', '..'].includes(part)) &&
    isInside(resources, absolute);
  return isSound ? { relative, absolute } : fail('RELEASE_RUNTIME_PATH_INVALID');
}

/**
 * The digest covers the token's key as well as the release, so the id belongs to this operation
 * and not just to a version. The order of the parts and the separator are part of the result:
 * changing either gives other ids for the same input. The 32 hex digits kept are 128 bits.
 */
function deploymentId(token: OperationToken, target: Omit<DeploymentIdentity, 'deploymentId'>): string {
  const { version, artifactSha256, arch, updateSequence } = target;
  const parts = [keyOf(token), version, artifactSha256, arch, updateSequence];
  return `dep_${hash('sha256', parts.join('|')).slice(0, 32)}`;
}

function issue(plan: ReleaseTransitionPlan): ReleaseTransitionPlan {
  frozen(plan);
  plans.add(plan);
  return plan;
}
