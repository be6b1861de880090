// Keeps the journal of an upgrade, says how it is written down, and what an interrupted upgrade needs.
import { join } from 'node:path';
import { fail } from '../../../config/contracts/release/fail.ts';
import { RELEASE_CONTRACT } from '../../../config/contracts/release/release-contract.ts';
import { frozen } from './deployments.ts';
import {
  authoriseJournal,
  isAuthorisedJournal,
  type JournalStatus,
  mayFollow,
  type RollbackJournal,
  validateJournal,
} from './journal-rules.ts';
import { isVerifiedUpgrade } from './transition-plan.ts';

export { validateJournal } from './journal-rules.ts';

const VERIFY = 'verify-installed-pending-cleared';
/**
 * These four steps are shared by the two rollback rows below. The artifact is put back and checked
 * before 'rolled-back' is written, and the pending operation is cleared last, so a stop halfway
 * leaves a sign that work remains.
 */
const RESTORE = [
  'restore-target-artifact',
  'verify-installed-state',
  'persist-rolled-back',
  'clear-pending-operation',
] as const;
const DISCARD = {
  action: 'discard-staging',
  terminal: false,
  writeOrder: ['remove-staging', 'persist-journal-discarded'],
} as const;

export interface RecoveryAnswer {
  readonly action: string;
  readonly terminal: boolean;
  readonly nextStatus?: JournalStatus;
  readonly writeOrder: readonly string[];
}

/**
 * The record is keyed by JournalStatus, so a status added to that type doesn't compile until it
 * has an answer here. A 'swapped' journal first has to be written as 'rollback-required'. One that
 * already stands there goes straight to the restore steps.
 */
const RECOVERIES: Readonly<Record<JournalStatus, RecoveryAnswer>> = frozen({
  committed: { action: 'verify-committed-install', terminal: true, writeOrder: [VERIFY] },
  'rolled-back': { action: 'verify-rolled-back-install', terminal: true, writeOrder: [VERIFY] },
  planned: DISCARD,
  staged: DISCARD,
  swapped: {
    action: 'rollback',
    terminal: false,
    nextStatus: 'rollback-required',
    writeOrder: ['persist-rollback-required', ...RESTORE],
  },
  'rollback-required': {
    action: 'rollback',
    terminal: false,
    nextStatus: 'rolled-back',
    writeOrder: [...RESTORE],
  },
});

/**
 * Takes only a plan that planReleaseTransition issued for an upgrade. An install or rollback plan,
 * or a copy of an upgrade plan, is refused.
 */
export function createRollbackJournal({ upgradePlan }: { upgradePlan: unknown }): RollbackJournal {
  if (!isVerifiedUpgrade(upgradePlan)) return fail('ROLLBACK_JOURNAL_INVALID');
  const { operationId, nonce, reservationId } = upgradePlan.operationToken;
  return issue({
    schemaVersion: 1,
    operationId,
    operationNonce: nonce,
    reservationId,
    appId: RELEASE_CONTRACT.appId,
    source: upgradePlan.target!,
    target: upgradePlan.source!,
    userDataRoot: upgradePlan.userDataRoot,
    projectRoot: upgradePlan.projectRoot,
    status: 'planned',
    revision: 1,
    history: ['planned'],
  });
}

/**
 * Makes a new journal and leaves the given one as it is. From 'planned' at revision 1, a step to
 * 'staged' gives revision 2 and the history planned, staged, so revision and history length grow
 * together.
 */
export function advanceRollbackJournal(given: unknown, status: JournalStatus): RollbackJournal {
  const journal = requireAuthorised(given);
  if (!mayFollow(journal.status, status)) return fail('ROLLBACK_JOURNAL_TRANSITION_INVALID');
  const { revision, history } = journal;
  return issue({ ...journal, status, revision: revision + 1, history: [...history, status] });
}

/** What was read from the disk counts once somebody has confirmed it. */
export async function verifyPersistedRollbackJournal({
  journal: given,
  inspectJournal,
}: {
  journal: unknown;
  inspectJournal?: (journal: RollbackJournal) => unknown;
}): Promise<RollbackJournal> {
  // The clone is what gets inspected, authorised and returned. The caller may still change its own
  // object while the inspection is awaited, and that doesn't reach this one.
  const journal = frozen(structuredClone(validateJournal(given)));
  if (!inspectJournal) return fail('ROLLBACK_JOURNAL_AUTHORITY_UNAVAILABLE');
  if ((await inspectJournal(journal)) !== true) return fail('ROLLBACK_JOURNAL_NOT_AUTHORIZED');
  authoriseJournal(journal);
  return journal;
}

/**
 * Only describes the write and touches no disk. The temporary file lies in the same folder as its
 * target, so the rename stays within one directory, and its contents are flushed before it takes
 * the target's name.
 */
export function planRollbackJournalPersistence(given: unknown) {
  const { userDataRoot, operationId } = requireAuthorised(given);
  const directory = join(userDataRoot, 'updates');
  return frozen({
    directory,
    target: join(directory, 'rollback-journal.json'),
    temporary: join(directory, `rollback-journal.${operationId}.tmp`),
    steps: ['write-temporary', 'fsync-temporary', 'rename-over-target', 'fsync-directory'],
  });
}

export const recoverRollbackJournal = (given: unknown): RecoveryAnswer =>
  RECOVERIES[requireAuthorised(given).status];

/**
 * Shape comes first, authority second. A journal parsed back from JSON can pass the first test and
 * still fails the second until verifyPersistedRollbackJournal has confirmed it.
 */
function requireAuthorised(given: unknown): RollbackJournal {
  const journal = validateJournal(given);
  return isAuthorisedJournal(journal) ? journal : fail('ROLLBACK_JOURNAL_NOT_AUTHORIZED');
}

function issue(journal: RollbackJournal): RollbackJournal {
  frozen(journal);
  authoriseJournal(journal);
  return journal;
}
