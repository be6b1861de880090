// A database from somebody else may hold parts that run by themselves.
import assert from 'node:assert/strict';
import { hash, randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { ProjectDatabase } from '../database/engine.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { canvasOf, openTestManager, type TestManager } from './test-film.ts';

/**
 * Three ways to disturb a write. The first trigger aborts an insert into ledger, and its name has
 * a space, so a statement that names it must quote it. The second empties canvas_snapshots when a
 * snapshot is updated. Last, a view takes the place of the table canvas_previews, and a trigger on
 * it aborts what is inserted there.
 */
const TRAPS = `
  CREATE TRIGGER "no more" BEFORE INSERT ON ledger BEGIN SELECT RAISE(ABORT, 'trapped'); END;
  CREATE TRIGGER gone AFTER UPDATE ON snapshots BEGIN DELETE FROM canvas_snapshots; END;
  DROP TABLE canvas_previews;
  CREATE VIEW canvas_previews AS SELECT 1 AS canvas_id, 2 AS preview_json, 3 AS updated_at;
  CREATE TRIGGER through_view INSTEAD OF INSERT ON canvas_previews BEGIN SELECT RAISE(ABORT, 'trapped'); END;`;

/**
 * Works on a copy in memory and gives back new bytes; writing them to a file is up to the caller.
 * The bytes that come in must be ones ProjectDatabase accepts, while what the SQL adds is met at
 * the next opening.
 */
function withParts(bytes: Uint8Array, sql: string): Uint8Array {
  const db = new ProjectDatabase(bytes);
  db.exec(sql);
  const altered = db.serialize();
  db.close();
  return altered;
}

/**
 * Goes through the writes that the traps hang on: an edit, a preview and a flush. Then it looks at
 * the document and at the file, because a trap might spoil either one without an error.
 */
async function assertWorks(manager: TestManager, file: string) {
  // Cloned because the next line changes the document, which must not reach into what the manager
  // holds.
  const { revision, document } = structuredClone(await manager.openProject('film'));
  document.nodes.push(textNode('added'));
  const answer = await manager.transact('film', { expectedRevision: revision, document, canvasId: 'film' });
  assert.ok(answer.ok);
  // The edit above has moved the project on by one revision, so the preview names revision + 1.
  await manager.setCanvasPreview('film', 'film', { blank: true, revision: revision + 1, capturedAt: 1 });
  await manager.flush('film');
  assert.deepEqual(
    (await canvasOf(manager, 'film')).nodes.map(({ id }) => id),
    ['a', 'added'],
  );
  // Node's own SQLite reads the file here, without ProjectDatabase in between. So the query sees
  // what was really saved, and no trigger or view may be left in it.
  const saved = new DatabaseSync(file, { readOnly: true });
  const left = saved.prepare("SELECT name FROM sqlite_schema WHERE type IN ('trigger', 'view')").all();
  saved.close();
  assert.deepEqual(left, []);
}

for (const way of ['a copied folder', 'a recovery copy', 'an archive']) {
  test(`a project with triggers and a view from ${way} opens, edits and saves`, async (t) => {
    const { root, manager } = openTestManager(t);
    await manager.createProject('film', canvas(textNode('a')));
    const file = join(root, 'film/project.sqlite');
    const { archivePath } = await manager.archiveProject('film');
    // Here the manager stays open, since the altered bytes go into the archive and not into the
    // project's file. Size and hash are worked out anew to fit them; otherwise the archive would
    // contradict its own contents. The project is deleted before it is restored, so what opens
    // afterwards comes from the archive.
    if (way === 'an archive') {
      const archive = JSON.parse(readFileSync(archivePath, 'utf8'));
      const bytes = withParts(Buffer.from(archive.files[0].data, 'base64'), TRAPS);
      const data = Buffer.from(bytes).toString('base64');
      Object.assign(archive.files[0], { data, size: bytes.length, sha256: hash('sha256', bytes) });
      writeFileSync(archivePath, JSON.stringify(archive));
      await manager.deleteProject('film');
      await manager.restoreArchive(archivePath);
      await assertWorks(manager, file);
      return;
    }
    // The project's files are changed by hand from here on, so the manager that had them open is
    // closed first and a second one opens the same root.
    manager.close();
    const altered = withParts(readFileSync(file), TRAPS);
    if (way === 'a copied folder') writeFileSync(file, altered);
    else {
      // All the recovery copies get the traps and the main file goes, so no unaltered database is
      // left in these places to open from.
      const folder = join(root, 'film/.recovery');
      for (const name of readdirSync(folder)) writeFileSync(join(folder, name), altered);
      rmSync(file);
    }
    await assertWorks(openTestManager(t, root).manager, file);
  });
}

// Makes one project for each folder name, puts a link to a strange home folder in that folder's
// place, and opens the project. The files in the home folder must outlast it.
test('nothing outside of a project is cleared away when it opens, wherever a link in its folder leads', async (t) => {
  const { root, manager } = openTestManager(t);
  const names = ['staging', 'assets', 'exports', 'trash', 'canvases', '.recovery', 'sessions'];
  for (const name of names) await manager.createProject(name.replace('.', ''), canvas(textNode('a')));
  manager.close();
  const home = mkdtempSync(join(tmpdir(), 'fabrio-home-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const photos = join(home, 'photos');
  // Three things that clearing up could mistake for leftovers: a folder, a plain file, and a name
  // that begins like an unfinished import.
  const own = [photos, join(home, 'thesis.odt'), join(home, `.import-${randomUUID()}`)];
  const { manager: later } = openTestManager(t, root);
  for (const name of names) {
    mkdirSync(photos, { recursive: true });
    for (const path of own.slice(1)) writeFileSync(path, 'Years of work');
    // One second after the start of 1970, so that a rule which spares recent files can't be what
    // saves them.
    for (const path of own) utimesSync(path, 1, 1);
    // For '.recovery' the project is called 'recovery', while the link inside it keeps the dot.
    const projectId = name.replace('.', '');
    rmSync(join(root, projectId, name), { recursive: true, force: true });
    symlinkSync(home, join(root, projectId, name));
    // Whether the project opens with such a link doesn't matter here, so a failure is swallowed;
    // the check below looks at the files alone.
    await later.openProject(projectId).catch(() => {});
    assert.deepEqual(
      own.filter((path) => !existsSync(path)),
      [],
      name,
    );
  }
});

test('a database that calculates for long is refused at once, and one that checks its values is not', () => {
  // Pads the number 1 to a width of 900 million characters and then measures it, so a single
  // evaluation costs much time and memory.
  const LONG = "length(printf('%900000000d', 1))";
  const plain = new ProjectDatabase();
  // The counterpart that must open: checks, an index with a condition and one over json_extract.
  // The strings 'like (' and '()' look like calls but are plain text, so a search for a name
  // before a bracket would wrongly refuse them.
  plain.exec(`CREATE TABLE meta (key TEXT CHECK (key <> '' AND key IN ('like (', 'b')), value TEXT DEFAULT '()' CHECK (json_valid(value)));
    CREATE INDEX one ON meta (key) WHERE key = 'b';
    CREATE INDEX two ON meta (json_extract(value, '$.id'))`);
  const bytes = plain.serialize();
  plain.close();
  new ProjectDatabase(bytes).close();
  // The same kind of cost in different places: generated columns, checks, a default and indexes.
  // Some spellings hide the call from a simple search, with a comment before the bracket, a
  // bracket inside a comment, or a quoted function name. The GLOB case calls no function by name;
  // its many stars can make matching slow.
  const cases = [
    `CREATE TABLE snapshots (id INTEGER, document_json TEXT AS (${LONG}))`,
    `CREATE TABLE snapshots (id INTEGER, document_json TEXT GENERATED ALWAYS AS/**/(${LONG}) VIRTUAL)`,
    `CREATE TABLE snapshots (id INTEGER CHECK (id > ${LONG.replace('(', '/* ( */ (')}))`,
    `CREATE TABLE snapshots (id INTEGER, CHECK (id > "length"(1)))`,
    `CREATE TABLE snapshots (id INTEGER, name TEXT DEFAULT (${LONG}))`,
    `CREATE TABLE snapshots (id TEXT CHECK (id GLOB '*a*a*a*a*a*a*a*a*b'))`,
    `CREATE INDEX slow ON meta (length(value))`,
    `CREATE INDEX slow ON meta (key) WHERE length(value) > 1`,
  ];
  for (const sql of cases) {
    // Processor time and not the clock, so a busy machine that makes the test wait doesn't fail
    // it.
    const before = process.cpuUsage();
    assert.throws(
      () => new ProjectDatabase(withParts(bytes, sql)),
      { message: 'project_database_corrupt' },
      sql,
    );
    const { user, system } = process.cpuUsage(before);
    // cpuUsage counts in microseconds, so the limit is one second. With 40000 for user and 5000
    // for system the sum is 45000, which passes.
    assert.ok(user + system < 1_000_000, sql);
  }
});

test('a database with a virtual table is refused, whatever its directory says of it', () => {
  const plain = new ProjectDatabase();
  plain.exec('CREATE TABLE meta (key TEXT, value TEXT)');
  const bytes = withParts(plain.serialize(), 'CREATE VIRTUAL TABLE words USING fts5(word)');
  plain.close();
  assert.throws(() => new ProjectDatabase(bytes), { message: 'project_database_corrupt' });
  // In latin1 one byte is one character, both ways, so the binary parts come through unchanged.
  // The replacement has the same length, which keeps everything else in the file at its offset.
  const disguised = Buffer.from(
    Buffer.from(bytes).toString('latin1').replace('CREATE VIRTUAL', 'create VIRTUAL'),
    'latin1',
  );
  assert.throws(() => new ProjectDatabase(disguised), { message: 'project_database_corrupt' });
});

test('somebody else’s project counts as his, whatever form his table of settings has', async (t) => {
  const { root, manager } = openTestManager(t);
  const usual = 'key TEXT PRIMARY KEY, value TEXT NOT NULL';
  // The usual table, one without its key and its NOT NULL, and one whose value column is REAL.
  // SQLite turns text that looks like a number into one in such a column, but keeps a word like
  // 'agent' as text.
  const forms = [usual, 'key TEXT, value TEXT', usual.replace('TEXT NOT', 'REAL NOT')];
  const projects = forms.map((form, at) => ({ projectId: `film-${at}`, form }));
  for (const { projectId } of projects) await manager.createProject(projectId, canvas(textNode('a')));
  manager.close();
  for (const { projectId, form } of projects) {
    const file = join(root, projectId, 'project.sqlite');
    // Rebuilds meta in the given form. The row 'written_here' is left out and 'other_writers' is
    // added, so the answer expected below has to come from the contents, whatever the columns look
    // like.
    const theirs = `CREATE TABLE theirs (${form});
      INSERT INTO theirs SELECT key, value FROM meta WHERE key <> 'written_here';
      INSERT INTO theirs VALUES ('other_writers', 'agent');
      DROP TABLE meta;
      ALTER TABLE theirs RENAME TO meta`;
    writeFileSync(file, withParts(readFileSync(file), theirs));
  }
  const { manager: later } = openTestManager(t, root);
  for (const { projectId, form } of projects) {
    assert.equal(await later.holdsWordsOfOthers(projectId), true, form);
  }
});

test('a project that came back with a conversation more counts as that of others, however its table is spelled', async (t) => {
  const { root, manager } = openTestManager(t);
  const spellings = ['agent_conversations', 'Agent_Conversations'];
  const projects = spellings.map((table, at) => ({ projectId: `film-${at}`, table }));
  for (const { projectId } of projects) await manager.createProject(projectId, canvas(textNode('a')));
  manager.close();
  for (const { projectId, table } of projects) {
    const file = join(root, projectId, 'project.sqlite');
    // Renamed by way of a third name, because SQLite compares table names without regard to case
    // and would find the new spelling already taken. The inserted row is the one conversation
    // more.
    const theirs = `ALTER TABLE agent_conversations RENAME TO theirs;
      ALTER TABLE theirs RENAME TO ${table};
      INSERT INTO ${table} VALUES ('talk', '{"id":"talk"}', 1)`;
    writeFileSync(file, withParts(readFileSync(file), theirs));
  }
  const { manager: later } = openTestManager(t, root);
  for (const { projectId, table } of projects) {
    assert.equal(await later.holdsWordsOfOthers(projectId), true, table);
  }
});

test('a project that came back with tables that will write something of themselves counts as that of others', async (t) => {
  const { root, manager } = openTestManager(t);
  // The keys are project ids as well. 'untouched' is the control: it goes through the same
  // rewriting and gains a table, but nothing in it writes by itself.
  const changes: Record<string, string> = {
    untouched: 'CREATE TABLE unrelated (name TEXT)',
    // Of each canvas that is still to come.
    'past-steps': `CREATE TABLE theirs (canvas_id TEXT PRIMARY KEY, document_json TEXT NOT NULL, node_ids_json TEXT NOT NULL,
        past_json TEXT NOT NULL DEFAULT '["their canvas"]', future_json TEXT NOT NULL DEFAULT '[]', updated_at INTEGER NOT NULL);
      INSERT INTO theirs SELECT * FROM canvas_snapshots;
      DROP TABLE canvas_snapshots;
      ALTER TABLE theirs RENAME TO canvas_snapshots`,
    // With the next revision.
    messages: `CREATE UNIQUE INDEX revisions ON snapshots (revision);
      ALTER TABLE agent_conversations ADD COLUMN at INTEGER REFERENCES snapshots (revision) ON UPDATE SET DEFAULT`,
  };
  for (const projectId of Object.keys(changes)) await manager.createProject(projectId, canvas(textNode('a')));
  manager.close();
  for (const [projectId, change] of Object.entries(changes)) {
    const file = join(root, projectId, 'project.sqlite');
    // The other two hold no foreign words yet at this point. One has them in a column default, the
    // other has a foreign key that changes its rows when a revision does.
    writeFileSync(file, withParts(readFileSync(file), change));
  }
  const { manager: later } = openTestManager(t, root);
  for (const projectId of Object.keys(changes)) {
    // True is expected for all but the control, so a check that suspects any altered file fails
    // here too.
    assert.equal(await later.holdsWordsOfOthers(projectId), projectId !== 'untouched', projectId);
  }
});
