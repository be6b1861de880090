// Where a storage folder of the application lies: schedules its move, and carries it out at the next start.
import { isAbsolute } from 'node:path';
import { Worker } from 'node:worker_threads';
import { createSerialWork } from '../../local-backend/processes/serial-work.ts';
import { ensureStorageRoot } from '../app/application-folders.ts';
import { readStorageJournal, type StorageMigrationJournal } from './storage-journal.ts';
import { applyPendingMigration, type StorageOutcome } from './storage-migration.ts';
import type { StorageRequest } from './storage-worker.ts';

export interface StorageRootInspection {
  root: string;
  ready: true;
  files: number;
  bytes: number;
}

export type StorageMigrationAuthority = ReturnType<typeof createStorageMigrationAuthority>;

export function createStorageMigrationAuthority({
  journalPath,
  kind,
}: {
  journalPath: string;
  /** Projects know where they lie, so their records move with them. */
  kind?: 'projects';
}) {
  if (!isAbsolute(journalPath)) throw new Error('STORAGE_JOURNAL_PATH_INVALID');
  // One queue for scheduling and applying, so that two of them don't work on the same journal at
  // once. status() doesn't wait in it and reads what is on disk.
  const inTurn = createSerialWork();
  return Object.freeze({
    status: (): StorageMigrationJournal => readStorageJournal(journalPath),
    scheduleAsync: (source: string, target: unknown) =>
      inTurn(() =>
        onStorageThread<StorageMigrationJournal>({
          operation: 'schedule',
          payload: { journalPath, source, target },
        }),
      ),
    applyPendingAsync: (defaultRoot: string) =>
      inTurn<StorageOutcome>(async () => {
        // Read inside the turn, so that a move scheduled just before is already seen.
        const { status, projectPathsRebased } = readStorageJournal(journalPath);
        // A finished move of projects whose records weren't rebased still has work to do: with
        // kind 'projects', status 'complete' and no projectPathsRebased, it goes to the thread. So
        // do 'pending' and 'failed'.
        const isSettled = status === 'idle' || (status === 'complete' && (!kind || projectPathsRebased));
        // Most starts only look where the folder is: a thread for that would take longer than all else before the window.
        if (isSettled) return applyPendingMigration(journalPath, defaultRoot);
        // What a worker is given gets cloned, and functions can't be, so the kind travels as text
        // instead of a relocator.
        return onStorageThread({
          operation: 'applyPending',
          payload: { journalPath, defaultRoot, ...(kind && { kind }) },
        });
      }),
  });
}

export async function inspectStorageRootAsync(given: string): Promise<StorageRootInspection> {
  const root = await ensureStorageRoot(given);
  const counted = await onStorageThread<{ files: number; bytes: number }>({
    operation: 'inspect',
    payload: { root },
  });
  return { root, ready: true, ...counted };
}

type Answer = { ok: true; value: unknown } | { ok: false; message: string };

function onStorageThread<Result>(workerData: StorageRequest): Promise<Result> {
  const worker = new Worker(new URL('./storage-worker.ts', import.meta.url), { workerData });
  // The first event settles the promise. The exit after an answer changes nothing, while a thread
  // that ends without one rejects instead of leaving the caller waiting.
  return new Promise((resolve, reject) => {
    worker.once('message', (answer: Answer) => {
      // Only the text of a failure crosses the thread, so codes such as STORAGE_ROOTS_OVERLAP are
      // compared by message.
      if (answer.ok) resolve(answer.value as Result);
      else reject(new Error(answer.message));
    });
    worker.once('error', reject);
    worker.once('exit', (code) => reject(new Error(`STORAGE_WORKER_EXIT_${code}`)));
  });
}
