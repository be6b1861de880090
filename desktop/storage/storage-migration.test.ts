/*
 * Runs storage moves on real temporary folders, from scheduling to the start that carries them
 * out. Each test makes its own folders and journal, and most call the synchronous functions
 * directly; the last one goes through the authority and its worker thread. Starts that were cut
 * short are imitated by writing the journal, the marker or the staging folder as they would have
 * been left. The order within a test matters, since each start reads the journal that the step
 * before it wrote.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createStorageMigrationAuthority, inspectStorageRootAsync } from './storage-authority.ts';
import { markerName, type StorageMigrationJournal } from './storage-journal.ts';
import { applyPendingMigration, scheduleStorageMigration } from './storage-migration.ts';

/** A folder with two files in use, and a place for it. */
function storage() {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-storage-'));
  const journal = join(folder, 'data', 'storage-migration.json');
  const source = join(folder, 'old');
  // The parent folder "disk" doesn't exist yet, so the move has to create it; the name also has a
  // space and characters beyond ASCII.
  const newPlace = join(folder, 'disk', '新 place');
  mkdirSync(join(source, 'film', 'assets'), { recursive: true });
  writeFileSync(join(source, 'film', 'project.json'), '{}');
  // Larger than one read block of 1,048,576 bytes, so hashing takes three reads with content. With
  // the 2 bytes of project.json the sum is 3,000,002.
  writeFileSync(join(source, 'film', 'assets', 'take.mp4'), 'x'.repeat(3_000_000));
  return {
    folder,
    journal,
    source,
    target: newPlace,
    read: (): StorageMigrationJournal => JSON.parse(readFileSync(journal, 'utf8')),
    write: (record: object) => writeFileSync(journal, JSON.stringify(record)),
    schedule: (target: unknown = newPlace) => scheduleStorageMigration(journal, source, target),
    // Without relocate the migration gets undefined and leaves the records alone; with it, the
    // names in damaged are reported as projects nobody could read.
    start: (relocate?: (staging: string) => void, damaged: string[] = []) =>
      applyPendingMigration(
        journal,
        join(folder, 'default'),
        relocate &&
          ((staging) => {
            relocate(staging);
            return damaged;
          }),
      ),
    // Called at the end of each test by "using", also when an assertion throws.
    [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }),
  };
}

test('a move copies, proves and publishes; the old folder stays', () => {
  using at = storage();
  // No journal exists yet, which reads as idle, so the default folder is used.
  assert.equal(at.start().activeRoot, join(at.folder, 'default'));
  const { files, bytes } = at.schedule();
  assert.deepEqual([files, bytes], [2, 3_000_002]);
  // The start lists the source anew, so this file comes along although the journal still says 2
  // files.
  writeFileSync(join(at.source, 'late.txt'), 'added after it was scheduled');

  const relocate = (staging: string) => writeFileSync(join(staging, 'film', 'project.json'), '{"moved":1}');
  const outcome = at.start(relocate, ['夜景']);
  assert.deepEqual([outcome.status, outcome.activeRoot], ['complete', at.target]);
  assert.deepEqual(outcome.damagedProjects, ['夜景']);
  assert.equal(readFileSync(join(at.target, 'film', 'project.json'), 'utf8'), '{"moved":1}');
  // Relocation worked on the copy, so the old records are unchanged.
  assert.equal(readFileSync(join(at.source, 'film', 'project.json'), 'utf8'), '{}');
  // The marker travelled with the copy and must be gone by now.
  assert.deepEqual(readdirSync(at.target).sort(), ['film', 'late.txt']);
  assert.equal(at.start().activeRoot, at.target, 'and it is the folder from now on');
});

test('what can’t become a new place is refused before anything is written', () => {
  using at = storage();
  const full = join(at.folder, 'full');
  mkdirSync(full);
  writeFileSync(join(full, 'mine.txt'), '');
  // The overlap cases are the source itself, a folder in it and a folder around it. None of them
  // is empty, so they also show that overlap is checked before emptiness.
  for (const [code, target] of [
    ['STORAGE_TARGET_NOT_EMPTY', full],
    ['STORAGE_ROOTS_OVERLAP', at.source],
    ['STORAGE_ROOTS_OVERLAP', join(at.source, 'film')],
    ['STORAGE_ROOTS_OVERLAP', at.folder],
    ['STORAGE_TARGET_INVALID', 'relative'],
    // Another device than the folder that holds it.
    ...(process.platform === 'linux' ? ([['STORAGE_TARGET_IS_DISK', '/proc']] as const) : []),
  ] as const) {
    assert.throws(() => at.schedule(target), { message: code });
  }
  symlinkSync('/etc', join(at.source, 'link'));
  assert.throws(() => at.schedule(), { message: 'STORAGE_SOURCE_SYMLINK_UNSUPPORTED' });
  // Scheduling writes the journal only after its checks have passed.
  assert.equal(existsSync(at.journal), false);
});

test('a start that ended right after the rename is completed by the next one', () => {
  using at = storage();
  at.schedule();
  const { operationId = '', source = '', target = '', manifestSha256 = '' } = at.start();
  // As it was on disk before the last two steps.
  const { completedAt: _, ...before } = at.read();
  // Nothing was relocated, so source, prepared and published copy share one digest, and
  // manifestSha256 can serve for all three.
  at.write({ ...before, status: 'pending', preparedManifestSha256: manifestSha256 });
  const digests = { sourceDigest: manifestSha256, preparedDigest: manifestSha256 };
  const marker = join(at.target, markerName(operationId));
  writeFileSync(
    marker,
    JSON.stringify({ operationId, source, target, ...digests, projectPathsRebased: true }),
  );

  // A throw in here would be turned into a failed outcome, which the next assertion would notice.
  const resumed = at.start(() => assert.fail('it is moved already'));
  assert.deepEqual([resumed.status, resumed.activeRoot], ['complete', at.target]);
  assert.equal(at.read().status, 'complete');
  assert.equal(existsSync(marker), false);
});

test('a copy that was cut short is never used', () => {
  using at = storage();
  const { operationId } = at.schedule();
  const staging = `${at.target}.migrating-${operationId}`;
  mkdirSync(join(staging, 'film'), { recursive: true });
  // An empty project.json and no take.mp4: the digest can't match that of the source. An existing
  // staging folder is checked, not copied again.
  writeFileSync(join(staging, 'film', 'project.json'), '');
  const outcome = at.start();
  assert.deepEqual([outcome.status, outcome.error], ['failed', 'STORAGE_COPY_VERIFY_FAILED']);
  assert.equal(outcome.activeRoot, at.source);
  // This start didn't create the staging folder, so it doesn't delete it either.
  assert.ok(existsSync(staging));
  assert.equal(existsSync(at.target), false);
});

test('a disk that is away for one start is used again when it is back', () => {
  using at = storage();
  at.schedule();
  at.start();
  renameSync(at.target, `${at.target} away`);
  const away = at.start();
  assert.deepEqual([away.error, away.activeRoot], ['STORAGE_COMPLETED_TARGET_MISSING', at.source]);
  // While the target stays away the journal stays failed, and the old folder is used again.
  assert.equal(at.start().activeRoot, at.source);
  renameSync(`${at.target} away`, at.target);
  // The first call sets the journal back to complete, the second finds it so.
  assert.deepEqual([at.start().status, at.start().activeRoot], ['complete', at.target]);
});

test('a damaged journal is reported and kept', () => {
  using at = storage();
  at.schedule();
  writeFileSync(at.journal, '{"status":');
  const outcome = at.start();
  // A damaged journal names no source, so only the default folder is left to fall back on.
  assert.deepEqual(
    [outcome.error, outcome.activeRoot],
    ['STORAGE_JOURNAL_CORRUPT', join(at.folder, 'default')],
  );
  assert.equal(readFileSync(at.journal, 'utf8'), '{"status":');
});

test('moves and inspections run on a thread of their own', async () => {
  using at = storage();
  const authority = createStorageMigrationAuthority({ journalPath: at.journal, kind: 'projects' });
  await assert.rejects(authority.scheduleAsync(at.source, at.source), { message: 'STORAGE_ROOTS_OVERLAP' });
  await authority.scheduleAsync(at.source, at.target);
  assert.equal(authority.status().status, 'pending');
  const { activeRoot, projectPathsRebased } = await authority.applyPendingAsync(at.source);
  assert.deepEqual([activeRoot, projectPathsRebased], [at.target, true]);
  const { files, bytes } = await inspectStorageRootAsync(at.target);
  // Still two files: a marker left behind would count as a third.
  assert.deepEqual([files, bytes], [2, 3_000_002]);
});
