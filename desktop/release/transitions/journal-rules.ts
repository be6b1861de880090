// The journal of an upgrade: how far it has come, and thereby how an interrupted one is finished or undone.
import { resolve } from 'node:path';
import { fail } from '../../../config/contracts/release/fail.ts';
import { RELEASE_CONTRACT } from '../../../config/contracts/release/release-contract.ts';
import { compareVersions } from '../../../config/contracts/release/release-version.ts';
import { closed, count, holds, list, type Of, oneOf } from '../../../config/contracts/schema.ts';
import { isInside } from '../../../local-backend/files/contained-path.ts';
import { absolutePath, DEPLOYMENT, isIssued, safeName } from './deployments.ts';

/**
 * Sets out the shape of a journal, the steps it may take and the conditions that its parts must
 * meet together. A journal is valid when its whole history can be walked from "planned" to its
 * present status. Validity and authority are separate: `validateJournal` only judges the content,
 * while `authoriseJournal` enters one particular object, which is what `isAuthorisedJournal` asks
 * for.
 */
const STATUS = oneOf('planned', 'staged', 'swapped', 'committed', 'rollback-required', 'rolled-back');
export type JournalStatus = Of<typeof STATUS>;

/**
 * "committed" and "rolled-back" are final. A rollback can be called for once something is staged,
 * but not while the upgrade is merely planned.
 */
const SUCCESSORS: Readonly<Record<JournalStatus, readonly JournalStatus[]>> = {
  planned: ['staged'],
  staged: ['swapped', 'rollback-required'],
  swapped: ['committed', 'rollback-required'],
  'rollback-required': ['rolled-back'],
  committed: [],
  'rolled-back': [],
};

const JOURNAL = closed({
  schemaVersion: oneOf(1),
  operationId: safeName,
  operationNonce: safeName,
  reservationId: safeName,
  appId: oneOf(RELEASE_CONTRACT.appId),
  /** What is left by a rollback, and what comes back. */
  source: DEPLOYMENT,
  target: DEPLOYMENT,
  userDataRoot: absolutePath,
  projectRoot: absolutePath,
  status: STATUS,
  revision: count,
  history: list(STATUS),
});
export type RollbackJournal = Of<typeof JOURNAL>;

const authorised = new WeakSet<object>();

export const isAuthorisedJournal = (value: unknown): boolean => isIssued(authorised, value);
export const authoriseJournal = (journal: RollbackJournal): void => void authorised.add(journal);

export const mayFollow = (status: JournalStatus, next: JournalStatus): boolean =>
  SUCCESSORS[status].includes(next);

export function validateJournal(journal: unknown): RollbackJournal {
  return holds(JOURNAL, journal) && isConsistent(journal) ? journal : fail('ROLLBACK_JOURNAL_INVALID');
}

/**
 * The source is the newer deployment and follows the target directly: with a target sequence of 4
 * it must be 5. The revision counts the history, so "planned", "staged", "swapped" goes with
 * revision 3 and status "swapped". An empty history fails, as it doesn't begin with "planned".
 */
function isConsistent({ source, target, history, ...journal }: RollbackJournal): boolean {
  // Resolved first, so that segments such as ".." can't hide that one folder lies within the
  // other.
  const [userData, projects] = [resolve(journal.userDataRoot), resolve(journal.projectRoot)];
  return (
    source.arch === target.arch &&
    source.updateSequence === target.updateSequence + 1 &&
    isLater(source.version, target.version) &&
    !isInside(userData, projects) &&
    !isInside(projects, userData) &&
    journal.revision === history.length &&
    history[0] === 'planned' &&
    history.at(-1) === journal.status &&
    history.every((status, at) => at === 0 || mayFollow(history[at - 1]!, status))
  );
}

/**
 * The schema takes any text as a version. One that can't be compared makes the journal invalid
 * instead of throwing an error of its own.
 */
function isLater(version: string, other: string): boolean {
  try {
    return compareVersions(version, other) > 0;
  } catch {
    return false;
  }
}
