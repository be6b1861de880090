// Carries out one operation on a storage folder, away from the thread that serves the windows.
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../config/contracts/failure.ts';
import {
  type ProjectStorageRelocator,
  prepareProjectStorageRelocator,
} from '../../local-backend/repositories/relocation/storage-relocation.ts';
import { readStorageJournal } from './storage-journal.ts';
import { applyPendingMigration, inspectStorageFiles, scheduleStorageMigration } from './storage-migration.ts';

/**
 * Takes one storage request from the worker's data, carries it out and posts one answer to the
 * thread that started it: the value, or the message of what was thrown. Inspecting and scheduling
 * go straight to the migration functions, while applying a move of projects first looks into the
 * journal for whether a relocator is needed.
 */
export type StorageRequest =
  | { operation: 'inspect'; payload: { root: string } }
  | { operation: 'schedule'; payload: { journalPath: string; source: unknown; target: unknown } }
  | { operation: 'applyPending'; payload: { journalPath: string; defaultRoot: string; kind?: 'projects' } };

function carryOut({ operation, payload }: StorageRequest): unknown {
  if (operation === 'inspect') return inspectStorageFiles(payload.root);
  if (operation === 'schedule') {
    return scheduleStorageMigration(payload.journalPath, payload.source, payload.target);
  }
  if (operation !== 'applyPending') throw new Error('STORAGE_OPERATION_UNSUPPORTED');
  const { journalPath, defaultRoot, kind } = payload;
  return applyPendingMigration(journalPath, defaultRoot, kind && relocatorFor(journalPath));
}

/** One that can't be had is reported where it is needed, and in the journal. */
function relocatorFor(journalPath: string): ProjectStorageRelocator | undefined {
  const { status, projectPathsRebased } = readStorageJournal(journalPath);
  // A relocator is prepared for a move still to come, and for a complete one whose paths are not
  // rebased yet. 'failed', or 'complete' with rebased paths, goes without.
  if (status !== 'pending' && (status !== 'complete' || projectPathsRebased)) return undefined;
  try {
    return prepareProjectStorageRelocator();
  } catch (error) {
    // The error is kept and thrown only when the relocator is called.
    return () => {
      throw error;
    };
  }
}

try {
  parentPort!.postMessage({ ok: true, value: carryOut(workerData as StorageRequest) });
} catch (error) {
  parentPort!.postMessage({ ok: false, message: messageOf(error) });
}
