/*
 * Opens projects from real files in temporary folders and checks what is found afterwards, in the
 * store and on disk. `writeOldProject` takes the present schema, bends it back to the shape of an
 * older version and writes the image where `openProjectStore` looks for it; the first test then
 * reads each kind of content back. The other tests cover a version too new to open, canvases known
 * only from JSON files, a second opening of an unchanged project, and a writer process killed
 * again and again. That last one needs `test-writer.ts`, which reports each revision over the
 * process channel.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import { listLedger } from '../projects/diagnostics.ts';
import { ProjectDatabase } from './engine.ts';
import { closeProjectStore, openProjectStore } from './open-store.ts';
import { createCanvasSnapshotSchema, createStoreSchema } from './schema.ts';
import { canvas, openTestProject, textNode } from './test-project.ts';

/**
 * Fixed, so that the rows written don't depend on the clock.
 */
const TIME = 1_600_000_000_000;

function temporaryRoot(t: TestContext): string {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-open-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  return root;
}

/** A database as an older version left it: one inline canvas, a plug-in node without a name, a chat and a ledger. */
function writeOldProject(root: string, version: number): string {
  // Begins with today's tables; the branches below add or drop what differs, and the version
  // number in `meta` is what sets the migrations going.
  const db = new ProjectDatabase();
  createStoreSchema(db);
  const plugin = {
    model: 'plugin',
    pluginId: 'comfyui',
    title: '工作流',
    pluginVersion: '1',
    pluginEntry: 'index.html',
  };
  const document = {
    title: ' 旧片场 ',
    settings: { theme: 'x' },
    nodes: [
      textNode('a', { text: '你好' }),
      {
        ...textNode('p'),
        type: 'file',
        data: { ...plugin, status: 'ready', pluginDisplayMode: 'launcher', viewMode: 'preview' },
      },
      ...(version === 10
        ? [{ ...textNode('s'), type: 'script', data: { title: '剧本', rawScript: '第一幕' } }]
        : []),
    ],
    edges: [],
  };
  // Versions 1 and 3 are left without the name. The test expects it for every version, so there
  // the opening has to supply it.
  if (version > 3) Object.assign(document.nodes[1]?.data ?? {}, { name: '工作流' });
  db.run("UPDATE meta SET value = ? WHERE key = 'schema_version'", String(version));
  // Revision 7 is looked for again after the opening: migrations may rewrite the document but not
  // count as an edit.
  db.run('INSERT INTO snapshots VALUES (1, 7, ?, ?)', JSON.stringify(document), TIME);
  db.run(
    "INSERT INTO ledger (revision, action, summary, payload_json, created_at) VALUES (7, 'old', '', '{\"a\":1}', 1)",
  );
  db.run(
    "INSERT INTO agent_conversations VALUES ('chat', ?, 1)",
    JSON.stringify({ id: 'chat', messages: [{ text: '嗨' }] }),
  );
  db.run("INSERT INTO canvas_history VALUES (1, ?, '[]')", JSON.stringify([canvas(textNode('before'))]));
  // Version 1 has no such table at all, so the opening must create it before a display name can be
  // read.
  if (version >= 2) {
    db.exec(
      'CREATE TABLE project_info (id INTEGER PRIMARY KEY, project_id TEXT, created_at INTEGER, updated_at INTEGER)',
    );
    db.run("INSERT INTO project_info VALUES (1, 'film', ?, ?)", TIME, TIME);
  }
  // For versions 1, 3 and 7 the expected display name '旧片场' stands nowhere in this database but in
  // the document title ' 旧片场 ', so it has to come from there with its blanks cut off.
  if (version >= 9) {
    db.exec(
      'ALTER TABLE project_info ADD COLUMN display_name TEXT; ALTER TABLE project_info ADD COLUMN group_name TEXT',
    );
    db.run("UPDATE project_info SET display_name = '旧片场'");
  }
  // Version 3 kept plug-in drafts in a table of their own. The draft has revision 4, which must
  // turn up again in the storage tables that are dropped here.
  if (version === 3) {
    db.exec(`DROP TABLE plugin_node_storage_entries; DROP TABLE plugin_node_storage_scopes; DROP TABLE asset_blobs;
      CREATE TABLE plugin_drafts (node_id TEXT, plugin_id TEXT, draft_revision INTEGER, base_source_sha256 TEXT,
        draft_json TEXT, updated_at INTEGER);
      INSERT INTO plugin_drafts VALUES ('p', 'plugin:comfyui', 4, NULL, '{"graph":1}', 5);`);
  }
  const folder = join(root, 'film');
  mkdirSync(folder, { recursive: true });
  const file = join(folder, 'project.sqlite');
  writeFileSync(file, db.serialize());
  db.close();
  return file;
}

// Each number stands for a different shape: 1 without `project_info`, 3 with old drafts, 7 with
// named plug-in nodes but no display name, 9 with both, 10 with a script node besides.
for (const version of [1, 3, 7, 9, 10]) {
  test(`a project of version ${version} opens with all that was in it`, (t) => {
    const root = temporaryRoot(t);
    const file = writeOldProject(root, version);
    // Read before the opening, which saves the migrated database over this file.
    const original = readFileSync(file);
    const store = openProjectStore(root, 'film');
    t.after(() => closeProjectStore(store));
    const { db } = store.image;

    assert.equal(db.get("SELECT value FROM meta WHERE key = 'schema_version'")?.value, '12');
    const snapshot = readSnapshot(store);
    assert.equal(snapshot?.revision, 7);
    assert.equal(snapshot?.document.nodes[0]?.data.text, '你好');
    assert.equal(snapshot?.document.nodes[1]?.data.name, '工作流');
    assert.deepEqual(snapshot?.document.settings, { theme: 'x' });
    // The script node is third in the list, and its `rawScript` must now be found as `text`.
    if (version === 10) assert.equal(snapshot?.document.nodes[2]?.data.text, '第一幕');
    assert.equal(db.get('SELECT display_name FROM project_info')?.display_name, '旧片场');
    // The old entry must still close the list, although the script migration of version 10 appends
    // one of its own under the same revision 7.
    assert.deepEqual(listLedger(store).at(-1)?.payload, { a: 1 });
    const chat = db.get<{ conversation_json: string }>('SELECT conversation_json FROM agent_conversations');
    // Read through `payloadFiles`, because after the migration the column may hold a reference
    // instead of the conversation.
    assert.deepEqual(store.payloadFiles.readConversation(chat?.conversation_json ?? ''), {
      id: 'chat',
      messages: [{ text: '嗨' }],
    });
    if (version === 3) {
      const draft = db.get(
        'SELECT storage_key AS key, revision FROM plugin_node_storage_entries JOIN plugin_node_storage_scopes USING (node_id)',
      );
      assert.deepEqual([draft?.key, draft?.revision], ['comfyui.workflow-draft.v1', 4]);
    }
    // The copy must equal the file byte for byte as it was before any migration touched it.
    assert.deepEqual(readFileSync(join(root, 'film/.migration/file-payloads-v1/project.sqlite')), original);
  });
}

test('a project of a later version is refused and stays as it is, whatever it keeps where', (t) => {
  const { projectsRoot, databasePath, image } = openTestProject(t);
  const later = new ProjectDatabase(image.db.serialize());
  // With `snapshots` gone, a step that queried that table before the version check would fail with
  // another message than the one expected below.
  later.exec("UPDATE meta SET value = '13' WHERE key = 'schema_version'; DROP TABLE snapshots");
  writeFileSync(databasePath, later.serialize());
  later.close();
  const before = readFileSync(databasePath);
  assert.throws(() => openProjectStore(projectsRoot, 'film'), {
    message: 'project_schema_version_unsupported',
  });
  assert.deepEqual(readFileSync(databasePath), before);
});

test('canvases that had only a file keep what plug-ins store with their nodes', (t) => {
  const root = temporaryRoot(t);
  writeOldProject(root, 10);
  const folder = join(root, 'film/canvases');
  mkdirSync(folder);
  // The index names the canvas and `second.json` holds its document; the database written above
  // knows nothing of either.
  writeFileSync(
    join(folder, 'index.json'),
    JSON.stringify({ canvases: [{ canvasId: 'second', displayName: '二' }] }),
  );
  writeFileSync(join(folder, 'second.json'), JSON.stringify(canvas(textNode('elsewhere'))));
  const store = openProjectStore(root, 'film');
  t.after(() => closeProjectStore(store));
  assert.equal(readSnapshot(scopedCanvasStore(store, 'second'))?.document.nodes[0]?.id, 'elsewhere');
  // The node ids have to be filled in as well, not just the document.
  const row = store.image.db.get("SELECT node_ids_json FROM canvas_snapshots WHERE canvas_id = 'second'");
  assert.equal(row?.node_ids_json, '["elsewhere"]');
});

test('opening again changes nothing but the time of the file', (t) => {
  const store = openTestProject(t);
  // Base64 makes one string of the whole file, so a single changed byte is enough to fail the
  // comparison.
  const tables = () => readFileSync(store.databasePath).toString('base64');
  const before = tables();
  const again = openProjectStore(store.projectsRoot, store.projectId);
  closeProjectStore(again);
  assert.equal(tables(), before);
  // Creating the tables a second time must pass without an error.
  createCanvasSnapshotSchema(store.image.db);
  // A project already at the present version needs no backup, so not even the folder may appear.
  assert.equal(existsSync(join(store.projectDirectory, '.migration')), false);
});

test('a process killed in mid-write leaves the last reported revision or the one after it', async (t) => {
  const root = temporaryRoot(t);
  // Lives across the rounds: every new process goes on with the project that the killed one left.
  let reported = 0;
  for (let round = 0; round < Number(process.env.FABRIO_KILLS ?? 8); round += 1) {
    const child = fork(join(import.meta.dirname, 'test-writer.ts'), [root], { stdio: 'ignore' });
    child.on('message', (revision) => {
      reported = Number(revision);
    });
    // The first message shows that a revision was saved, so there is something to compare with
    // even if the kill follows at once.
    await once(child, 'message');
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 120));
    // What the process reported before it died is read up to the end of the channel.
    const end = Promise.all([once(child, 'exit'), once(child, 'disconnect')]);
    // This signal can't be caught, so the writer gets no chance to finish or tidy up.
    child.kill('SIGKILL');
    await end;
    const store = openProjectStore(root, 'film');
    const revision = readSnapshot(store)?.revision ?? 0;
    // After a report of 41, both 41 and 42 are right: 42 may have reached the file before its
    // report got out. A lower number would be a lost save, a higher one a missed report.
    assert.ok(
      revision === reported || revision === reported + 1,
      `${reported} was reported, ${revision} found`,
    );
    const references = store.image.db.all<{ text: string }>(
      `SELECT payload_json AS text FROM ledger UNION ALL SELECT document_json FROM canvas_snapshots
       UNION ALL SELECT step.value FROM canvas_snapshots, json_each(past_json) AS step`,
    );
    // No assertion is needed: reading each text is itself the check that what the rows refer to is
    // there.
    for (const { text } of references) store.payloadFiles.readText(text);
    closeProjectStore(store);
  }
  // However many rounds there were, at most two entries may remain in the recovery folder.
  assert.ok(readdirSync(join(root, 'film/.recovery')).length <= 2);
});
