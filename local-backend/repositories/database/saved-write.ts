// Changes of the database image that are saved whole or leave no trace, in memory or on disk.

import { readFileSync } from 'node:fs';
import { discardFile } from '../../files/atomic-file.ts';
import { errorCode } from '../../files/error-code.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { persist, recoveryCopies, restoreDatabase, writeVerifiedRecoveryBackup } from './database-image.ts';

/** Answered in place of a change: what was written is rolled back, and the caller gets `answer`. */
export class Unchanged<Answer> {
  readonly answer: Answer;

  constructor(answer: Answer) {
    this.answer = answer;
  }
}

/** One transaction and one save that raise no revision: text versions, previews, counters. */
export function savedWrite<Answer>(store: ProjectStore, work: () => Answer | Unchanged<Answer>): Answer {
  return restoringOnFailure(store, () => {
    const outcome = transactionUnlessUnchanged(store, work);
    if (outcome instanceof Unchanged) return outcome.answer;
    persist(store);
    return outcome;
  });
}

/** Runs work that commits and saves on its own, several times if need be. A failure puts the whole image back. */
export function restoringOnFailure<Answer>(store: ProjectStore, work: () => Answer): Answer {
  // An image taken inside a transaction may hold half of it.
  if (store.image.db.inTransaction) throw new Error('project_write_nested');
  const before = store.image.db.serialize();
  try {
    return work();
  } catch (error) {
    restoreDatabase(store, before);
    throw error;
  }
}

/** Several of these writes, saved once at their end: until then nothing of them reaches the disk. */
export function savedTogether<Answer>(store: ProjectStore, work: () => Answer): Answer {
  return restoringOnFailure(store, () => {
    store.image.isSavedLater = true;
    let answer: Answer;
    try {
      answer = work();
    } finally {
      store.image.isSavedLater = false;
    }
    persist(store);
    return answer;
  });
}

/**
 * For what deletes files: the project is saved before they go, and on a full disk the copies that stand by for its database
 * make room for that. There is a copy again as soon as one fits.
 */
export function removalOnFullDisk<Answer>(store: ProjectStore, remove: () => Answer): Answer {
  try {
    return remove();
  } catch (error) {
    const copies = recoveryCopies(store.projectDirectory);
    if (errorCode(error) !== 'ENOSPC' || copies.length === 0) throw error;
    copies.forEach(discardFile);
  }
  store.image.isSavedWithoutCopy = true;
  try {
    return remove();
  } finally {
    store.image.isSavedWithoutCopy = false;
    try {
      writeVerifiedRecoveryBackup(store, readFileSync(store.databasePath));
    } catch (error) {
      console.warn('[projects] there is no room for a copy of the database yet', errorCode(error));
    }
  }
}

function transactionUnlessUnchanged<Answer>(
  store: ProjectStore,
  work: () => Answer | Unchanged<Answer>,
): Answer | Unchanged<Answer> {
  try {
    return store.image.db.transaction(() => {
      const outcome = work();
      if (outcome instanceof Unchanged) throw outcome;
      return outcome;
    });
  } catch (outcome) {
    if (outcome instanceof Unchanged) return outcome;
    throw outcome;
  }
}
