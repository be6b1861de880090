/*
 * Tries the project store manager on real folders: how projects are created, opened, listed,
 * deleted and recovered. A second manager on the same root stands for another process or for the
 * next start. Real child processes are used where a test has to kill the writer or see which
 * modules were loaded. Some tests damage files or replace functions of `fs` behind the manager's
 * back, then check both the answer and what is left on the disk.
 */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import fs, {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { OPERATIONS, SERVER_OPERATIONS } from '../../../config/contracts/operations/index.ts';
import type { Operation } from '../../../config/contracts/operations/operation.ts';
import { until } from '../../../journeys/until.ts';
import { attachProjectCanvasStore } from '../canvases/canvas-collection.ts';
import { ProjectDatabase } from '../database/engine.ts';
import { canvas, openTestProject, textNode } from '../database/test-project.ts';
import { assertProjectDisplayNameSafe } from '../projects/project-metadata.ts';
import { createProjectStoreManager } from './manager.ts';
import { openProject } from './open-project.ts';
import { validateStoredProject } from './stored-project.ts';

/**
 * Gives a test its own root in the temporary folder. The manager is closed before the folder under
 * it is removed.
 */
function openManager(context: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-manager-'));
  const manager = createProjectStoreManager(root);
  context.after(() => {
    manager.close();
    rmSync(root, { recursive: true, force: true });
  });
  return { root, manager };
}

test('the store has every method that an operation names', (context) => {
  const { root, manager } = openManager(context);
  const store: object = attachProjectCanvasStore(root, manager);
  // An operation names its method either as a string or as an object with `method`. Those without
  // a `store` entry are left out.
  const named = Object.values<Operation>({ ...OPERATIONS, ...SERVER_OPERATIONS }).flatMap(
    ({ store: call }) => (call ? [typeof call === 'string' ? call : call.method] : []),
  );
  // Comparing the missing names with an empty list makes a failure say which methods are missing.
  assert.deepEqual(
    named.filter((method) => !(method in store)),
    [],
  );
});

test('only the default project comes into being by being used', async (context) => {
  const { root, manager } = openManager(context);
  // The order matters: opening doesn't create even the default project, while `diagnostics` does,
  // at revision 0. The open after that fills it in and reports `healed` with revision 1.
  await assert.rejects(manager.openProject('default'), /^Error: project_not_found$/);
  await assert.rejects(manager.diagnostics('film'), /^Error: project_not_found$/);
  assert.equal((await manager.diagnostics('default')).revision, 0);
  const healed = await manager.openProject('default');
  assert.deepEqual([healed.healed, healed.revision, healed.document.title], [true, 1, 'default']);
  // The project has a document by now, so `bootstrap` answers with that one and ignores the node
  // it was given.
  assert.equal((await manager.bootstrap('default', canvas(textNode('late')))).document.nodes.length, 0);
  // The refused call for `film` must not have left a folder behind.
  assert.deepEqual(
    readdirSync(root).filter((name) => !name.startsWith('.')),
    ['default'],
  );
});

test('a project is created whole, or not at all', async (context) => {
  const { root, manager } = openManager(context);
  // Two nodes with the same id make the document invalid, so the creation fails and must leave no
  // folder.
  const broken = canvas(textNode('a'), textNode('a'));
  await assert.rejects(manager.createProject('film', broken), /^Error: project_document_node_duplicate$/);
  assert.equal(existsSync(join(root, 'film')), false);
  // Both calls start before either has finished. One gets revision 1, and the other finds the
  // place taken instead of overwriting it.
  const created = await Promise.allSettled([1, 2].map(() => manager.createProject('film', canvas())));
  assert.deepEqual(
    created.map((answer) => (answer.status === 'fulfilled' ? answer.value.revision : answer.reason.message)),
    [1, 'project_target_exists'],
  );
  await assert.rejects(manager.createProject('index', canvas()), /^Error: project_id_invalid$/);
  // An empty folder is enough to occupy an id, because the check looks only at whether something
  // has that name.
  mkdirSync(join(root, 'taken'));
  await assert.rejects(manager.createProject('taken', canvas()), /^Error: project_target_exists$/);
});

test('a creation that is killed at any point leaves its id free', async (context) => {
  const { root, manager } = openManager(context);
  // Each number is the count of file calls at which a child process kills itself. All four share
  // one root but use ids of their own, such as `film-12`, so they can run side by side.
  const outcomes = await Promise.all(
    [2, 12, 25, 1000].map(async (calls) => {
      // The manager is loaded before the functions are replaced, as static imports come first.
      // `syncBuiltinESMExports` is what makes its named imports from `node:fs` see the
      // replacements. The kill comes before the original function runs, so the counted call itself
      // never happens.
      const script = `
        import fs from 'node:fs';
        import { syncBuiltinESMExports } from 'node:module';
        import { createProjectStoreManager } from '${new URL('./manager.ts', import.meta.url)}';
        let calls = 0;
        for (const name of ['mkdirSync', 'writeFileSync', 'openSync', 'renameSync', 'linkSync']) {
          const original = fs[name];
          fs[name] = (...args) => {
            if (++calls === ${calls}) process.kill(process.pid, 'SIGKILL');
            return original(...args);
          };
        }
        syncBuiltinESMExports();
        const manager = createProjectStoreManager(${JSON.stringify(root)});
        await manager.createProject('film-${calls}', ${JSON.stringify(canvas())});
        process.exit();`;
      // `exit` delivers code and signal. The signal is null when the process ended by itself.
      const [, signal] = await once(
        spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' }),
        'exit',
      );
      // A success gives its revision. A failure gives its message, a string without `revision`, so
      // `??` falls back to the string.
      const again = await manager.createProject(`film-${calls}`, canvas()).catch(({ message }) => message);
      return [signal, again.revision ?? again];
    }),
  );
  // The first three children die on the way and their ids can be used again, at revision 1. The
  // last never reaches 1000 calls, so it finishes its project, and the second attempt finds the id
  // taken.
  assert.deepEqual(outcomes, [
    ['SIGKILL', 1],
    ['SIGKILL', 1],
    ['SIGKILL', 1],
    [null, 'project_target_exists'],
  ]);
});

test('a link in the projects folder leads no write out of it', async (context) => {
  const { root, manager } = openManager(context);
  const outside = mkdtempSync(join(tmpdir(), 'fabrio-outside-'));
  context.after(() => rmSync(outside, { recursive: true, force: true }));
  // The link has the name of the default project, so a `bootstrap` that followed it would write
  // into `outside`.
  symlinkSync(outside, join(root, 'default'));
  await assert.rejects(manager.bootstrap('default', canvas()), /^Error: file_reparse_point_denied$/);
  await manager.createProject('film', canvas());
  // The same is tried one level deeper: the project's folder is real, but its recovery folder now
  // leads away.
  rmSync(join(root, 'film/.recovery'), { recursive: true });
  symlinkSync(outside, join(root, 'film/.recovery'));
  // Opening may fail or succeed here. Either way the edit below needs a revision, and that of a
  // new project is 1.
  const { revision } = await manager.openProject('film').catch(() => ({ revision: 1 }));
  await assert.rejects(
    manager.updateProjectMetadata('film', { displayName: 'x', expectedRevision: revision }),
    /^Error: file_reparse_point_denied$/,
  );
  // The error messages alone would not show that nothing had been written before the refusal.
  assert.deepEqual(readdirSync(outside), []);
});

test('a node that was stored without a place gets one when its project opens', (context) => {
  const store = openTestProject(context, canvas(textNode('a')));
  const { position: _, ...placeless } = textNode('b');
  const stored = { ...canvas(textNode('a')), nodes: [textNode('a'), placeless] };
  // Writes straight into the table, because the node without a position has to be in the stored
  // document before the project opens.
  store.image.db.run('UPDATE snapshots SET document_json = ? WHERE id = 1', JSON.stringify(stored));
  // Giving the node a place is saved as a change of its own, which takes the revision from 1 to 2.
  // Opening again must find the same place and stay at 2, or each opening would make another
  // revision.
  const opened = openProject(store);
  assert.equal(opened.revision, 2);
  assert.ok(Number.isFinite(opened.document.nodes[1]?.position.x));
  assert.deepEqual(openProject(store).document, opened.document);
  assert.equal(openProject(store).revision, 2, 'once');
});

test('a deleted project is gone for every process that still has it open', async (context) => {
  const { root, manager } = openManager(context);
  const other = createProjectStoreManager(root);
  context.after(() => other.close());
  await manager.createProject('film', canvas());
  // The second manager has the project open before the first deletes it, so it has to notice the
  // deletion by itself.
  await other.openProject('film');
  // An outdated revision is an answer with the current one in it, not an exception, and nothing is
  // deleted.
  assert.deepEqual(await manager.deleteProject('film', 7), {
    ok: false,
    error: 'revision_conflict',
    current: { projectId: 'film', revision: 1 },
  });
  const answer = await manager.deleteProject('film', 1);
  // `answer.ok &&` narrows the type, so that the fields of a successful deletion can be read.
  assert.deepEqual(answer.ok && [answer.permanent, answer.revision], [true, 1]);
  await assert.rejects(other.flush('film'), /^Error: project_not_found$/);
  // A deleted id stays closed to a new project, even though its folder is gone.
  await assert.rejects(manager.createProject('film', canvas()), /^Error: project_not_found$/);
  assert.deepEqual(readdirSync(root), ['.locks', '.quillion']);
});

test('a deleted project whose folder somebody put back opens after the next start', async (context) => {
  const { root, manager } = openManager(context);
  await manager.createProject('film', canvas(textNode('a')));
  // The copy is made while the project still exists, under a name with a leading dot, and takes
  // the project's place after the deletion.
  const copy = join(root, '.copy');
  cpSync(join(root, 'film'), copy, { recursive: true });
  await manager.deleteProject('film');
  renameSync(copy, join(root, 'film'));
  // A manager that starts when the folder is already back has to accept it, although the id was
  // deleted.
  const later = createProjectStoreManager(root);
  context.after(() => later.close());
  assert.equal((await later.openProject('film')).document.nodes.length, 1);
});

test('a deletion that the system refuses leaves the whole project', async (context) => {
  const { root, manager } = openManager(context);
  await manager.createProject('film', canvas(textNode('a')));
  // Keeps the real function, both for the renames that are let through and for putting it back
  // afterwards.
  const { renameSync } = fs;
  fs.renameSync = (from, to) => {
    // Only a rename to a name with `.delete-` in it fails, so the rest of the manager's file work
    // goes on as usual.
    if (String(to).includes('.delete-')) throw Object.assign(new Error('in use'), { code: 'EBUSY' });
    renameSync(from, to);
  };
  syncBuiltinESMExports();
  // `finally` puts the real function back even when the assertion fails. Otherwise later tests in
  // this process would run with the replacement.
  await assert.rejects(manager.deleteProject('film'), /in use/).finally(() => {
    fs.renameSync = renameSync;
    syncBuiltinESMExports();
  });
  // The project must still open, and the second attempt must succeed, so the refused deletion may
  // leave nothing behind that blocks either.
  assert.equal((await manager.openProject('film')).document.nodes.length, 1);
  await manager.deleteProject('film');
  assert.equal(existsSync(join(root, 'film')), false);
});

test('what a deletion had to leave behind, and an archive that was cut short, go at the next start', async (context) => {
  const { root } = openManager(context);
  const remains = join(root, `.film.delete-${crypto.randomUUID()}`);
  mkdirSync(join(remains, 'assets'), { recursive: true });
  const archives = join(root, '_archives');
  mkdirSync(archives);
  // Both files get a time one second after the epoch. The finished archive has to stay in spite of
  // its age, while the old `.tmp` has to go.
  for (const name of ['film-1.quillion-archive', 'film-2.quillion-archive.tmp']) {
    writeFileSync(join(archives, name), '');
    utimesSync(join(archives, name), 1, 1);
  }
  // Another process still writes this one.
  writeFileSync(join(archives, 'film-3.quillion-archive.tmp'), '');
  const manager = createProjectStoreManager(root);
  context.after(() => manager.close());
  const names = () => readdirSync(archives).join(' ');
  // The clearing up may still be running when the manager is returned, so the test waits for its
  // result.
  await until(() => !existsSync(remains) && !names().includes('film-2'), 'the clearing up');
  assert.equal(names(), 'film-1.quillion-archive film-3.quillion-archive.tmp');
});

test('a project whose database was lost or damaged comes back, and says from when it is', async (context) => {
  const { root, manager } = openManager(context);
  context.mock.method(console, 'error', () => {});
  await manager.createProject('film', canvas());
  const rename = async (title: string) => {
    const { revision } = await manager.openProject('film');
    const patch = [{ op: 'replace' as const, path: '/title', value: title }];
    await manager.canonicalPatch('film', { expectedRevision: revision, patch });
  };
  // Creation gives revision 1 and each edit adds one, so the project is at revision 4 after
  // `three`.
  for (const title of ['one', 'two', 'three']) await rename(title);
  const database = join(root, 'film/project.sqlite');
  const titles = async () => [
    (await manager.listProjects()).map(({ projectId }) => projectId),
    (await manager.openProject('film')).document.title,
  ];
  const { revision } = await manager.openProject('film');

  // The newest copy is as new as the database was: nothing is lost, and there is nothing to tell.
  rmSync(database);
  assert.deepEqual(await titles(), [['film'], 'three']);
  // A copy as new as the lost database is no step back, so `restored` is missing and the revision
  // is the same as before.
  const { restored, ...same } = await manager.openProject('film');
  assert.deepEqual([restored, same.revision], [undefined, revision]);

  // This edit makes revision 5. The database and the newest copy are then both spoiled, which
  // leaves the copy with `three` as the newest readable state.
  await rename('four');
  // Relies on the names of the copies sorting by age, so that the last one is the newest.
  const copies = readdirSync(join(root, 'film/.recovery')).filter((name) => name.startsWith('project-'));
  for (const file of [database, join(root, 'film/.recovery', copies.sort().at(-1)!)])
    writeFileSync(file, 'x');
  // A new manager has nothing of the project in memory and must work from the files.
  const other = createProjectStoreManager(root);
  context.after(() => other.close());
  const [listed] = await other.listProjects();
  assert.equal(listed?.unavailable, undefined, 'who can’t choose it can’t bring it back');
  const older = await other.openProject('film');
  assert.equal(older.document.title, 'three');
  // This time an edit was lost, so `restored` is there and tells the time of the state that came
  // back. The revision has to be above 5, the number of the lost edit.
  assert.equal(older.restored?.from, older.updatedAt);
  // A window that knows the lost revision must not take the older state for it.
  assert.ok(older.revision > revision + 1);
});

test('a database that is damaged while its project is open is put right by the next edit', async (context) => {
  const { root, manager } = openManager(context);
  context.mock.method(console, 'error', () => {});
  await manager.createProject('film', canvas());
  const database = join(root, 'film/project.sqlite');
  // Three kinds of damage: the file cut to 5000 bytes, the bytes from 4096 up to 8192 overwritten,
  // and everything from about the middle overwritten. For 45056 bytes the last one starts at 5 *
  // 4096 = 20480.
  const damages = [
    (bytes: Buffer) => bytes.subarray(0, 5000),
    (bytes: Buffer) => bytes.fill(0xa5, 4096, 8192),
    (bytes: Buffer) => bytes.fill(0xa5, Math.floor(bytes.length / 8192) * 4096),
  ];
  for (const [index, damage] of damages.entries()) {
    // The project starts at revision 1 and each round adds one edit, so round 0 expects 1 and
    // leaves 2.
    const expectedRevision = index + 1;
    writeFileSync(database, damage(readFileSync(database)));
    const patch = [{ op: 'replace' as const, path: '/title', value: `${index}` }];
    // The same manager stays open throughout. The edit has to succeed on the damaged file without
    // a restart, and the project must open afterwards at the next revision.
    const answer = await manager.canonicalPatch('film', { expectedRevision, patch });
    assert.deepEqual([answer.ok, (await manager.openProject('film')).revision], [true, expectedRevision + 1]);
  }
});

test('listing projects loads no database engine', async (context) => {
  const { root, manager } = openManager(context);
  await manager.createProject('film', canvas());
  await manager.createProject('clip', canvas());
  const list = () => {
    // A separate process is needed, because this one has imported the database engine itself. The
    // list of loaded modules is read after listing and after reading the cover assets, so neither
    // may load it.
    const code = `
      import { createProjectStoreManager } from '${new URL('./manager.ts', import.meta.url)}';
      const manager = createProjectStoreManager(${JSON.stringify(root)});
      const projects = await manager.listProjects();
      await manager.readProjectCoverAssets('film');
      console.log(JSON.stringify([projects, process.moduleLoadList.some((name) => name.includes('sqlite'))]));`;
    return JSON.parse(
      spawnSync(process.execPath, ['--input-type=module', '-e', code], { encoding: 'utf8' }).stdout,
    );
  };
  const [projects, loaded] = list();
  assert.equal(loaded, false);
  assert.deepEqual(
    projects.map(({ projectId }: { projectId: string }) => projectId),
    ['clip', 'film'],
  );
  // Without `project.json` and with a stray file in one folder, the list must be equal in every
  // field, and still come without the engine.
  for (const name of ['film', 'clip']) rmSync(join(root, name, 'project.json'));
  writeFileSync(join(root, 'film', 'notes.txt'), '');
  assert.deepEqual(list(), [projects, false]);
});

test('a stored project is checked for the move it is about to make', async (context) => {
  const { root, manager } = openManager(context);
  await manager.createProject('film', canvas(textNode('a')));
  const directory = join(root, 'film');
  const { bytes, document } = validateStoredProject(directory, 'film');
  // The bytes handed back are exactly those of the file, so the caller can work with what was
  // checked.
  assert.deepEqual(bytes, readFileSync(join(directory, 'project.sqlite')));
  assert.equal(document.nodes.length, 1);
  // The id stored in the database has to match the one asked for, so a folder can't pass as
  // another project.
  assert.throws(
    () => validateStoredProject(directory, 'clip'),
    /^Error: project_database_identity_mismatch$/,
  );
  const old = new ProjectDatabase(bytes);
  old.run("UPDATE meta SET value = '9' WHERE key = 'schema_version'");
  // The stored node has nothing but an id. Validation has to accept it, since opening the project
  // can complete such a document.
  old.run('UPDATE snapshots SET document_json = ?', '{"nodes":[{"id":"a~2"}],"edges":[]}');
  writeFileSync(join(directory, 'project.sqlite'), old.serialize());
  old.close();
  assert.equal(validateStoredProject(directory, 'film').document.nodes.length, 1, 'opening repairs it');
  // `diagnostics` creates the default project without a document, and validation refuses a project
  // in that state.
  await manager.diagnostics('default');
  assert.throws(
    () => validateStoredProject(join(root, 'default'), 'default'),
    /^Error: project_not_bootstrapped$/,
  );
});

test('a name with a line break is refused', () => {
  // An accepted name comes back unchanged, so the check can be used inside an expression.
  assert.equal(assertProjectDisplayNameSafe('海边 的片场'), '海边 的片场');
  assert.throws(() => assertProjectDisplayNameSafe('a\nb'), /^Error: project_name_blocked$/);
});
