// What an installation ought to look like after each phase of its plan, and what may be told of it to others.
import { fail } from '../../../config/contracts/release/fail.ts';
import { RELEASE_CONTRACT } from '../../../config/contracts/release/release-contract.ts';
import {
  expectedState,
  frozen,
  type InstalledState,
  isSameDeployment,
  isVerifiedInstallation,
} from './deployments.ts';
import { isAuthorisedJournal, type RollbackJournal, validateJournal } from './journal-rules.ts';
import { isAuthorisedPlan, type ReleaseTransitionPlan } from './transition-plan.ts';

/**
 * Checks that an installation and its journal stand where a phase of an authorised plan needs
 * them, and answers the state that ought to be found next. Each phase has its own condition on the
 * operation, the installed deployment, the pending operation and the status of the journal. The
 * settled phases are kept per plan, in memory. The same match between journal and plan also guards
 * the diagnostic, which carries versions, a digest and codes but no paths.
 */
export type SettlementPhase =
  'install-completed' | 'upgrade-swapped' | 'upgrade-committed' | 'rollback-completed';

/**
 * Only short codes pass, such as "UPDATE_LAUNCHER_CHANGED". A message with spaces, small letters
 * or a path doesn't.
 */
const SAFE_CODE = /^[A-Z\d_]{1,64}$/;
const settled = new WeakMap<object, Set<SettlementPhase>>();

/** Each phase of a plan is settled once. */
export function settleDeploymentState({
  phase,
  plan,
  installed,
  journal,
}: {
  phase: SettlementPhase;
  plan: unknown;
  installed?: unknown;
  journal?: unknown;
}): InstalledState {
  if (!isAuthorisedPlan(plan)) return fail('RELEASE_PLAN_NOT_AUTHORIZED');
  const phases = settled.get(plan) ?? new Set();
  if (phases.has(phase)) return fail('DEPLOYMENT_SETTLEMENT_REPLAY');
  const { operation, operationId, source, target, installRoot } = plan;
  const journalId = plan.journalOperationId ?? null;
  /** The plan of that operation, and the installation and journal as they ought to be. */
  const isAt = (wanted: string, deployment: typeof source, pending: string | null, status: string) =>
    operation === wanted &&
    isVerifiedInstallation(installed) &&
    installed.installRoot === installRoot &&
    isSameDeployment(installed, deployment) &&
    installed.pendingOperationId === pending &&
    journalMatchesPlan(journal, plan) &&
    (journal as RollbackJournal).status === status;
  // Each answer is the pending operation of the next state: a name, or null for none. Undefined
  // means that the phase doesn't fit, so null and undefined must not be merged. In an upgrade,
  // "upgrade-swapped" expects the source with nothing pending and answers the target with the
  // operation pending; "upgrade-committed" expects just that and answers the target with null.
  const answers: Readonly<Record<SettlementPhase, () => string | null | undefined>> = {
    'install-completed': () =>
      operation === 'install' && installed === undefined && journal === undefined ? null : undefined,
    'upgrade-swapped': () => (isAt('upgrade', source, null, 'swapped') ? operationId : undefined),
    'upgrade-committed': () => (isAt('upgrade', target, operationId, 'committed') ? null : undefined),
    'rollback-completed': () => (isAt('rollback', source, journalId, 'rolled-back') ? null : undefined),
  };
  // A phase that isn't among the four, even an inherited name such as "toString", ends as a
  // mismatch.
  const pending = Object.hasOwn(answers, phase) ? answers[phase]() : undefined;
  if (pending === undefined || !target) return fail('DEPLOYMENT_SETTLEMENT_MISMATCH');
  // Noted only after everything has matched, so a phase that failed can be tried again with the
  // same plan.
  settled.set(plan, phases.add(phase));
  return expectedState(target, installRoot, pending);
}

/** For whoever is asked for help: it names no folder. */
export function createOfflineReleaseDiagnostic({
  plan,
  journal,
  errorCode,
}: {
  plan: unknown;
  journal?: unknown;
  errorCode?: unknown;
}) {
  if (!isAuthorisedPlan(plan)) return fail('RELEASE_DIAGNOSTIC_INVALID');
  const known = journal === undefined ? undefined : validateJournal(journal);
  // Being valid isn't enough: the match also asks for the very journal object that was authorised,
  // so an equal copy is refused.
  if (known && !journalMatchesPlan(known, plan)) return fail('RELEASE_DIAGNOSTIC_JOURNAL_MISMATCH');
  // An error code that doesn't fit the pattern is left out without an error.
  return frozen({
    schemaVersion: 1,
    appId: RELEASE_CONTRACT.appId,
    operation: plan.operation,
    fromVersion: plan.fromVersion,
    toVersion: plan.toVersion,
    ...(plan.artifact && { artifactSha256: plan.artifact.sha256 }),
    ...(known && { journalStatus: known.status }),
    ...(typeof errorCode === 'string' && SAFE_CODE.test(errorCode) && { errorCode }),
    preserveUserData: true,
  });
}

/**
 * A journal is written from the point of view of the rollback. For an upgrade from 1 to 2 its
 * source is 2 and its target 1, so source and target are compared crosswise with the plan.
 */
function journalMatchesPlan(given: unknown, plan: ReleaseTransitionPlan): boolean {
  if (!isAuthorisedJournal(given)) return false;
  const journal = given as RollbackJournal;
  const { operation, operationToken: token, source, target } = plan;
  if (journal.userDataRoot !== plan.userDataRoot || journal.projectRoot !== plan.projectRoot) return false;
  if (operation === 'upgrade') {
    return (
      journal.operationId === token.operationId &&
      journal.operationNonce === token.nonce &&
      journal.reservationId === token.reservationId &&
      isSameDeployment(journal.source, target) &&
      isSameDeployment(journal.target, source)
    );
  }
  // What comes back is compared by version, digest and architecture only; its deployment id and
  // update sequence may differ from those in the journal.
  return (
    operation === 'rollback' &&
    journal.operationId === plan.journalOperationId &&
    isSameDeployment(journal.source, source) &&
    journal.target.version === target?.version &&
    journal.target.artifactSha256 === target.artifactSha256 &&
    journal.target.arch === target.arch
  );
}
