/*
 * Runs the saving, recovery and reloading of a project database against real files, and judges
 * them by what then lies on disk. A test typically opens a project, changes the image in memory,
 * saves it, and then damages, removes or locks files before reading again. The snapshot's revision
 * number marks an image, so the revision that comes back tells which copy was used. The project id
 * is "film" throughout, and the checks on file names beside the database show whether a failed
 * save or a recovery left something behind.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs, {
  chmodSync,
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ProjectStore } from '../projects/project-store.ts';
import {
  flush,
  openProjectDatabase,
  persist,
  readDatabaseWithRecovery,
  readSnapshotRevision,
  reloadIfStale,
  verifyDatabaseBytes,
} from './database-image.ts';
import { ProjectDatabase } from './engine.ts';
import { openAgain, openEmptyProject, openTestProject, withFailingDisk } from './test-project.ts';

function recoveryImages(store: ProjectStore): string[] {
  // The stamp in a name is padded to 16 digits, so sorting by text is sorting by age. The oldest
  // comes first here, while the recovery itself goes from the newest down.
  return readdirSync(join(store.projectDirectory, '.recovery'))
    .sort()
    .map((name) => join(store.projectDirectory, '.recovery', name));
}

/** Names beside the database that a recovery or a failed save may have made. */
function databaseFiles(store: ProjectStore): string[] {
  return readdirSync(store.projectDirectory).filter((name) => name.startsWith('project.sqlite'));
}

function readWithRecovery({ projectDirectory, databasePath, projectId }: ProjectStore): Uint8Array {
  // Undefined would mean that neither a database nor a usable copy exists; the tests that call
  // this leave at least one of them.
  return readDatabaseWithRecovery(projectDirectory, databasePath, projectId)!;
}

function damage(file: string): void {
  const handle = openSync(file, 'r+');
  // Overwrites one 4096-byte block near the middle and leaves the size alone: with 40960 bytes the
  // write starts at 5 * 4096 = 20480. The header stays intact, so the damage has to be found by
  // the integrity check or a failing read.
  writeSync(handle, Buffer.alloc(4096, 0xa5), 0, 4096, Math.floor(statSync(file).size / 8192) * 4096);
  closeSync(handle);
}

function setRevision(store: ProjectStore, revision: number): void {
  store.image.db.run('UPDATE snapshots SET revision = ?', revision);
  // Each call also adds a recovery copy and drops those beyond the limit, so the number of calls
  // decides which revisions remain as copies.
  persist(store);
}

test('saves keep the two newest images, also after the clock was set back', (test) => {
  const store = openTestProject(test);
  const [oldest] = recoveryImages(store);
  // A copy stamped far ahead stands for a clock that was set back since. New stamps then count on
  // from it: the three saves end in 0001, 0002 and 0003. With the plain time they would sort as
  // older than this one, and it would never be dropped.
  renameSync(oldest!, oldest!.replace(/project-[0-9]+/, 'project-9000000000000000'));
  for (const revision of [2, 3, 4]) setRevision(store, revision);
  const images = recoveryImages(store);
  assert.equal(images.length, 2);
  assert.deepEqual(readFileSync(images[1]!), readFileSync(store.databasePath));
  assert.equal(readSnapshotRevision(readFileSync(images[0]!), 'film'), 3);
});

test('a damaged database opens from the newest good copy, and is kept', (test) => {
  const store = openTestProject(test);
  for (const revision of [2, 3]) setRevision(store, revision);
  damage(store.databasePath);
  // After two saves the copies hold revisions 2 and 3. Index 1 is the newer, so recovery has to
  // pass over it and settle for revision 2.
  damage(recoveryImages(store)[1]!);
  const damaged = readFileSync(store.databasePath);

  const bytes = readWithRecovery(store);

  assert.equal(readSnapshotRevision(bytes, 'film'), 2);
  assert.deepEqual(readFileSync(store.databasePath), Buffer.from(bytes));
  const [, setAside, ...others] = databaseFiles(store);
  assert.match(setAside!, /^project\.sqlite\.corrupt-[0-9]+-[0-9a-f-]+$/);
  assert.deepEqual(readFileSync(join(store.projectDirectory, setAside!)), damaged);
  assert.deepEqual(others, []);
});

test('a full disk puts no older copy in the place of a damaged database', (test) => {
  const store = openTestProject(test);
  for (const revision of [2, 3]) setRevision(store, revision);
  damage(store.databasePath);
  const damaged = readFileSync(store.databasePath);
  const recover = () => void readWithRecovery(store);
  // The copy with revision 3 is sound and only writing it back fails. That error has to end the
  // recovery; if it counted as a bad copy, the search would go on to revision 2.
  assert.throws(() => withFailingDisk(1, recover), { code: 'ENOSPC' });
  assert.deepEqual(readFileSync(store.databasePath), damaged);
  assert.equal(readSnapshotRevision(readWithRecovery(store), 'film'), 3);
});

test('a database that went missing comes back from its newest copy', (test) => {
  const store = openTestProject(test);
  setRevision(store, 2);
  rmSync(store.databasePath);
  assert.equal(readSnapshotRevision(readWithRecovery(store), 'film'), 2);
  // With no file to set aside, no "corrupt" name may appear.
  assert.deepEqual(databaseFiles(store), ['project.sqlite']);
});

test('without a good copy a damaged database stays where it is', (test) => {
  const store = openTestProject(test);
  const good = readFileSync(store.databasePath);
  const aside = join(store.projectsRoot, 'good.sqlite');
  writeFileSync(aside, good);
  for (const image of recoveryImages(store)) {
    rmSync(image);
    // The links lead to a sound image, so only the refusal of symbolic links keeps it from being
    // used as a copy.
    symlinkSync(aside, image);
  }
  const other = new ProjectDatabase(good);
  other.run("UPDATE project_info SET project_id = 'play'");
  const cases: [bytes: Uint8Array, code: string][] = [
    [Buffer.from('no database at all'), 'project_database_corrupt'],
    [new Uint8Array(), 'project_database_corrupt'],
    [other.serialize(), 'project_database_identity_mismatch'],
  ];
  // The project id is still the wrong one, but the missing table is reported because it is looked
  // for first. The case above was serialized before this and keeps its table.
  other.exec('DROP TABLE meta');
  cases.push([other.serialize(), 'project_database_schema_missing']);
  other.close();
  for (const [bytes, code] of cases) {
    writeFileSync(store.databasePath, bytes);
    assert.throws(() => readWithRecovery(store), { message: code });
    assert.deepEqual(databaseFiles(store), ['project.sqlite']);
  }
});

test('a database that may not be read is not taken for a damaged one', (test) => {
  const store = openTestProject(test);
  const { projectsRoot, projectDirectory, databasePath } = store;
  chmodSync(projectsRoot, 0o777);
  // The child may give up root's rights, so the folders are opened to everyone. Otherwise the
  // error could come from a folder and not from the database file.
  chmodSync(projectDirectory, 0o777);
  chmodSync(databasePath, 0);
  const script = `
    import { readDatabaseWithRecovery } from '${import.meta.resolve('./database-image.ts')}';
    // No right stops root from reading; the modules are loaded by now, whoever may read them.
    if (process.getuid?.() === 0) process.setuid(65534);
    try {
      readDatabaseWithRecovery(${JSON.stringify(projectDirectory)}, ${JSON.stringify(databasePath)}, 'film');
    } catch (error) {
      console.log(error.code);
    }
  `;
  // A process can't take root's rights back after giving them up, hence a child of its own.
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' });
  assert.equal(stdout, 'EACCES\n');
  // Copies were at hand, yet none was put in place and nothing was set aside.
  assert.deepEqual(databaseFiles(store), ['project.sqlite']);
});

test('a save never overwrites what another process saved meanwhile', (test) => {
  const store = openTestProject(test);
  const other = openAgain(test, store);
  // Takes over whatever the second opening may have written, so that the refusal below comes from
  // the save of revision 7 alone.
  reloadIfStale(store);
  setRevision(other, 7);
  const saved = readFileSync(store.databasePath);
  assert.throws(() => persist(store), { message: 'project_database_changed_during_write' });
  assert.deepEqual(readFileSync(store.databasePath), saved);
  // Unlike a bare save, a flush reloads first, so it answers with the other writer's revision.
  assert.equal(flush(store).revision, 7);
  rmSync(store.databasePath);
  assert.throws(() => reloadIfStale(store), { message: 'project_not_found' });
});

test('a save shows in the signature even when the clock stands still, or ticks every two seconds', (test) => {
  const store = openTestProject(test);
  // An even number of seconds about an hour ahead, which both ticks can represent. Any new file is
  // older than this, as if the clock stood still.
  const future = 2 * Math.ceil(Date.now() / 2000) + 3600;
  const { utimesSync } = fs;
  for (const tick of [0.001, 2]) {
    utimesSync(store.databasePath, future, future);
    // Setting the time changed the signature; without this reload the save would be refused as a
    // foreign change.
    reloadIfStale(store);
    const before = store.image.persistedSignature;
    // Rounds times down to the tick. With two seconds, steps of 1, 2, 4 up to 1024 ms all fall
    // back to the old time, and 2048 ms is the first that shows. The small addend keeps a division
    // that lands just under a whole number from losing a tick.
    fs.utimesSync = (path, atime, mtime) =>
      utimesSync(path, atime, Math.floor(Number(mtime) / tick + 1e-3) * tick);
    // Named imports of fs see the replacement only after this call, and the original only after
    // the one in the finally block.
    syncBuiltinESMExports();
    try {
      persist(store);
    } finally {
      fs.utimesSync = utimesSync;
      syncBuiltinESMExports();
    }
    assert.notEqual(store.image.persistedSignature, before, `a tick of ${tick} seconds`);
  }
});

test('a save that meets a full disk leaves the file as it was, and the next one succeeds', (test) => {
  const store = openTestProject(test);
  const saved = readFileSync(store.databasePath);
  store.image.db.run('UPDATE snapshots SET revision = 9');
  test.mock.method(console, 'error', () => {});
  let failures = 0;
  for (let call = 1; call < 40; call += 1) {
    const before = store.image.persistedSignature;
    try {
      // A falsy answer ends the loop: by then the save has got through without meeting the
      // failure.
      if (!withFailingDisk(call, () => persist(store))) break;
      // What fails after the file is in place changes nothing about the save.
      assert.equal(readSnapshotRevision(readFileSync(store.databasePath), 'film'), 9);
    } catch (error) {
      // A failed assertion from the try block lands here too, and is not swallowed, since its code
      // isn't ENOSPC.
      assert.equal((error as NodeJS.ErrnoException).code, 'ENOSPC');
      failures += 1;
      assert.deepEqual(readFileSync(store.databasePath), saved);
      assert.equal(store.image.persistedSignature, before);
    }
    assert.deepEqual(databaseFiles(store), ['project.sqlite']);
  }
  // Guards against a loop that ends early and has proved nothing.
  assert.ok(failures > 3);
  persist(store);
  assert.equal(store.image.persistenceFailed, false);
  assert.equal(readSnapshotRevision(readFileSync(store.databasePath), 'film'), 9);
});

test('a project without a first document is saved without copy and list entry, and opens again', (test) => {
  const store = openEmptyProject(test);
  assert.equal(readdirSync(store.projectDirectory).includes('project.json'), false);
  assert.equal(readdirSync(store.projectDirectory).includes('.recovery'), false);
  assert.throws(() => flush(store), { message: 'project_not_bootstrapped' });
  // The check fails for want of a document and there is no copy, so the bytes are returned as they
  // are.
  const bytes = readWithRecovery(store);
  assert.equal(readSnapshotRevision(bytes, 'film'), null);
});

test('what a killed process left behind goes at a later opening', (test) => {
  const store = openTestProject(test);
  // 3700 seconds is just past the hour after which a leftover is removed. The second file keeps
  // its fresh time, as it could belong to a save still under way.
  const lastHour = Date.now() / 1000 - 3700;
  for (const name of ['project.sqlite.tmp-1', 'project.sqlite.tmp-2', 'project.json.tmp-3']) {
    const path = join(store.projectDirectory, name);
    writeFileSync(path, '');
    if (name !== 'project.sqlite.tmp-2') utimesSync(path, lastHour, lastHour);
  }
  readWithRecovery(store);
  assert.deepEqual(
    readdirSync(store.projectDirectory).filter((name) => name.includes('.tmp-')),
    ['project.sqlite.tmp-2'],
  );
});

test('the list entry beside the database follows each save', (test) => {
  const store = openTestProject(test);
  const asset = { kind: 'image', artifactPath: '/a.png', size: 3 };
  store.image.db.run('INSERT INTO assets VALUES (?, ?, 1)', 'asset:x', JSON.stringify(asset));
  setRevision(store, 5);
  const sidecar = JSON.parse(readFileSync(join(store.projectDirectory, 'project.json'), 'utf8'));
  // Holds only because the entry is written after the database is in place and its signature
  // taken.
  assert.equal(sidecar.databaseSignature, store.image.persistedSignature);
  assert.deepEqual([sidecar.metadata.revision, sidecar.metadata.schemaVersion], [5, 12]);
  assert.deepEqual(sidecar.coverAssets.assets, [
    { assetId: 'asset:x', artifactPath: '/a.png', kind: 'image' },
  ]);
});

/** The project's image with its document replaced by one that no rule allows. */
function withInvalidDocument(test: TestContext, schemaVersion: string): Uint8Array {
  const store = openTestProject(test);
  // Works on a second database made from the bytes, so the store's own image keeps its valid
  // document.
  const db = new ProjectDatabase(store.image.db.serialize());
  db.run('UPDATE snapshots SET document_json = ?', '{"nodes":[{"id":"~"}],"edges":[]}');
  db.run("UPDATE meta SET value = ? WHERE key = 'schema_version'", schemaVersion);
  const bytes = db.serialize();
  db.close();
  return bytes;
}

test('only documents of the current version must be valid: opening repairs the older ones', (test) => {
  assert.equal(verifyDatabaseBytes(withInvalidDocument(test, '9'), 'film'), true);
  const current = withInvalidDocument(test, '12');
  assert.throws(() => verifyDatabaseBytes(current, 'film'), { message: 'project_document_node_invalid' });
  // Reading the revision checks the structure alone, so an invalid document doesn't stand in its
  // way.
  assert.equal(readSnapshotRevision(current, 'film'), 1);
});

test('an image that an outside tool left in write-ahead mode opens', (test) => {
  const bytes = Buffer.from(openTestProject(test).image.db.serialize());
  // Bytes 18 and 19 of an SQLite header are the write and read versions; 2 means write-ahead
  // logging.
  bytes[18] = 2;
  bytes[19] = 2;
  const db = openProjectDatabase(bytes);
  assert.equal(db.get('SELECT revision FROM snapshots')?.revision, 1);
  db.close();
  // Opening must not alter the caller's buffer.
  assert.equal(bytes[18], 2);
});
