/*
 * Exercises ProjectPayloadFiles on real temporary folders, and checks both what it returns and
 * what lies on disk afterwards. The tests write a value, keep the reference text that comes back,
 * then read through that reference, often after damaging, moving or replacing the file behind it.
 * The later ones add a ProjectDatabase with three small tables: a payload is put, its reference is
 * saved in a row, and commitSessionIndex then writes the journal files. That order matters,
 * because putting marks an id as pending and the commit works from the saved database.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import {
  appendFileSync,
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
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { ProjectDatabase } from '../database/engine.ts';
import type { PayloadFileReference } from '../database/payload-files.ts';
import { ProjectPayloadFiles } from './project-payload-files.ts';

const OBJECTS = 'sessions/project/operations/objects';

/**
 * Each call makes a folder of its own and ties its removal to the given test, so no two tests see
 * each other's files.
 */
function openPayloads(test: TestContext): ProjectPayloadFiles {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-payloads-'));
  test.after(() => rmSync(folder, { recursive: true, force: true }));
  return new ProjectPayloadFiles(folder);
}

/**
 * Works only for a column that refers to a file; inline text has no filePayload and would throw
 * here.
 */
function fileOf(payloads: ProjectPayloadFiles, reference: string): string {
  return payloads.target((JSON.parse(reference) as PayloadFileReference).filePayload.path);
}

/**
 * The message has to equal the code exactly, so a longer message that merely contains it fails the
 * test.
 */
function fails(code: string, work: () => unknown) {
  assert.throws(work, { message: code });
}

test('a value is stored once, under a reference that ends with its digest', (test) => {
  const payloads = openPayloads(test);
  const reference = payloads.put({ 片: 1 }, OBJECTS, { kind: 'x', none: undefined });
  // The digest covers the UTF-8 bytes of the compact JSON, with the character written as itself
  // and not as an escape.
  const sha256 = createHash('sha256').update('{"片":1}').digest('hex');
  const path = `${OBJECTS}/${sha256}.json`;
  // Compared as text, so key order counts: the extra fields come first and filePayload last. The
  // field `none` is gone because JSON has no undefined.
  assert.equal(
    reference,
    JSON.stringify({ kind: 'x', filePayload: { format: 'fabrio-file-payload.v1', path, sha256 } }),
  );
  const file = payloads.target(path);
  assert.deepEqual(readdirSync(dirname(file)), [`${sha256}.json`]);
  assert.equal(payloads.readText(reference), '{"片":1}');
  // Text without a file reference comes back unchanged, even with its space after the colon, so it
  // is not parsed and written anew.
  assert.equal(payloads.readText('{"inline": true}'), '{"inline": true}');
  assert.throws(() => payloads.putText('{', OBJECTS), SyntaxError);
  fails('project_payload_too_large', () => payloads.put(undefined, OBJECTS));
  // Neither refused value has left a file behind, not even a partial one.
  assert.deepEqual(readdirSync(dirname(file)), [`${sha256}.json`]);
});

test('a payload that is not what was stored is never handed out', (test) => {
  const payloads = openPayloads(test);
  const reference = payloads.put('calm', OBJECTS);
  const file = fileOf(payloads, reference);
  // The changed text is as long as the stored one, so a check of the size would pass and only the
  // digest gives it away.
  writeFileSync(file, '"palm"');
  fails('project_payload_integrity_failed', () => payloads.readText(reference));
  rmSync(file);
  assert.throws(() => payloads.readText(reference), { code: 'ENOENT' });
  // A folder at the path of the file gets an error code of its own, different from the plain
  // ENOENT of a file that is gone.
  mkdirSync(file);
  fails('project_payload_file_invalid', () => payloads.readText(reference));
  fails('project_payload_reference_invalid', () => payloads.readText(reference.replace('.v1', '.v2')));
  // A filePayload key with null in it counts as a broken reference, not as inline text.
  fails('project_payload_reference_invalid', () => payloads.readText('{"filePayload":null}'));
});

test('an undo step holds what was on the canvas, also when the file of the canvas was damaged', (test) => {
  const payloads = openPayloads(test);
  const bytes = Buffer.from('{"nodes":[]}');
  const current = payloads.putDocument(bytes, 'canvases/current/checkpoints');
  // The damage comes before the second put. A step that only linked or copied the file already
  // stored for the same bytes would fail to read back, so it has to be written from the bytes
  // passed in.
  writeFileSync(fileOf(payloads, current), '{"nodes":[');
  const step = payloads.putDocument(bytes, 'canvases/history/objects');
  assert.equal(payloads.readText(step), '{"nodes":[]}');
});

test('payload paths stay in the namespaces of their owner and pass no link', (test) => {
  const payloads = openPayloads(test);
  // In turn: a step to the parent, an empty segment, a folder outside the namespaces, a wrong
  // extension and an absolute path.
  for (const path of [
    'sessions/../x.json',
    'sessions//x.json',
    'assets/x.json',
    'sessions/x.txt',
    '/x.json',
  ]) {
    fails('project_payload_path_invalid', () => payloads.target(path));
  }
  // The link replaces the first folder of OBJECTS, so it must be noticed among the parents and not
  // just at the file itself.
  symlinkSync(tmpdir(), join(payloads.directory, 'sessions'));
  fails('project_payload_symlink_forbidden', () => payloads.put(1, OBJECTS));
  fails(
    'project_payload_namespace_invalid',
    () => new ProjectPayloadFiles(payloads.directory, { namespaces: ['A'] }),
  );
});

/**
 * The view fields draft, updatedAt and scrollTop stand between content fields. Joining view and
 * content one after the other would therefore change the key order.
 */
const CONVERSATION = {
  draft: 'half a thought',
  id: 'chat_1',
  messages: [{ id: 'm1', text: '你好' }, { id: 'm2' }],
  projectId: 'film',
  updatedAt: 5,
  title: 'Opening',
  scrollTop: 7,
  createdAt: 3,
};

test('a conversation comes back with its keys and messages in their order', (test) => {
  const payloads = openPayloads(test);
  const column = payloads.putConversation({ ...CONVERSATION, status: undefined });
  // Compared as JSON text, because deepEqual would accept the keys in another order.
  assert.equal(JSON.stringify(payloads.readConversation(column)), JSON.stringify(CONVERSATION));
  // The column carries a summary in an order of its own; messages, draft and scroll position are
  // found only through the file.
  assert.deepEqual(Object.keys(JSON.parse(column)), [
    'id',
    'projectId',
    'title',
    'createdAt',
    'updatedAt',
    'bodyHash',
    'filePayload',
  ]);
  assert.deepEqual(payloads.readConversation('{"id":"inline"}'), { id: 'inline' });
});

test('a change of the view replaces it whole and leaves the content as it was', (test) => {
  const payloads = openPayloads(test);
  const column = payloads.putConversation(CONVERSATION);
  const patched = payloads.patchConversationView(column, { scrollTop: 90, updatedAt: 6, scrollIndex: 2 });
  // The new view has no draft, so the old one disappears. updatedAt and scrollTop keep their
  // places, and scrollIndex, new here, goes to the end.
  assert.deepEqual(Object.entries(payloads.readConversation(patched) as object), [
    ['id', 'chat_1'],
    ['messages', CONVERSATION.messages],
    ['projectId', 'film'],
    ['updatedAt', 6],
    ['title', 'Opening'],
    ['scrollTop', 90],
    ['createdAt', 3],
    ['scrollIndex', 2],
  ]);
  assert.equal(payloads.conversationBodyHash(patched), payloads.conversationBodyHash(column));
  assert.equal(JSON.parse(patched).updatedAt, 6);
  assert.deepEqual(payloads.readConversationView(patched), { scrollTop: 90, updatedAt: 6, scrollIndex: 2 });
  // Refused are a list, null, a content field such as title, and a draft of 1048576 characters,
  // which is longer still once written as JSON.
  for (const view of [[], null, { title: 'x' }, { draft: 'x'.repeat(1048576) }]) {
    fails('project_conversation_view_invalid', () => payloads.patchConversationView(column, view));
  }
  // An inline conversation has no separate view to read, although readConversation accepts such a
  // column.
  fails('project_conversation_view_format_unsupported', () => payloads.readConversationView('{"id":"x"}'));
});

test('a conversation of the first format is read, with its messages inline or in files', (test) => {
  const payloads = openPayloads(test);
  const message = JSON.parse(payloads.put({ id: 'm1' }, OBJECTS));
  const fields = [
    ['id', 'c'],
    ['messages', [message, { id: 'm2' }]],
    ['draft', 'x'],
  ];
  const column = payloads.put({ format: 'fabrio-conversation-checkpoint.v1', fields }, OBJECTS);
  assert.deepEqual(payloads.readConversation(column), {
    id: 'c',
    messages: [{ id: 'm1' }, { id: 'm2' }],
    draft: 'x',
  });
  // The expected digest leaves out the draft pair and takes the first message as its file
  // reference, not as the message that the reference leads to.
  const content = JSON.stringify({ fields: fields.slice(0, 2) });
  assert.equal(payloads.conversationBodyHash(column), createHash('sha256').update(content).digest('hex'));
});

function openDatabase(): ProjectDatabase {
  const db = new ProjectDatabase();
  db.exec(`CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT);
    CREATE TABLE agent_conversations (conversation_id TEXT PRIMARY KEY, conversation_json TEXT);
    CREATE TABLE agent_runs (request_id TEXT PRIMARY KEY, run_json TEXT);`);
  return db;
}

test('the journal of a conversation follows its state, and old references with it', (test) => {
  const payloads = openPayloads(test);
  const db = openDatabase();
  // The put marks the conversation as pending, the row is replaced under its key, and only then
  // are the journals brought up to date from the database.
  const commit = (conversation: Record<string, unknown>) => {
    const column = payloads.putConversation(conversation);
    db.run('REPLACE INTO agent_conversations VALUES (?, ?)', 'chat_1', column);
    payloads.commitSessionIndex(db);
    return column;
  };
  const active = join(payloads.directory, payloads.sessionDirectory('chat_1'));
  const archived = active.replace('active', 'archived');
  const metaIn = (folder: string) => JSON.parse(readFileSync(join(folder, 'meta.json'), 'utf8'));

  const first = commit(CONVERSATION);
  const { sequence, segment, status, canvasId } = metaIn(active);
  // A conversation without a status is logged as open, and its projectId appears as canvasId.
  assert.deepEqual([sequence, segment, status, canvasId], [1, 1, 'open', 'film']);
  commit(CONVERSATION);
  assert.equal(metaIn(active).sequence, 1, 'nothing changed, so nothing is logged');

  // The padding takes the first segment past 1048576 bytes, so the next event opens segment 2. The
  // sequence goes from 1 to 2 all the same, as the blank line counts for no event.
  appendFileSync(join(active, 'events', '000001.jsonl'), `${' '.repeat(1048576)}\n`);
  commit({ ...CONVERSATION, status: 'closed', archivedAt: 9 });
  assert.equal(existsSync(active), false);
  assert.deepEqual(
    [metaIn(archived).sequence, metaIn(archived).segment, metaIn(archived).archivedAt],
    [2, 2, 9],
  );
  // This reference was made while the folder was still among the active ones, and it must resolve
  // after the move.
  assert.deepEqual(payloads.readConversation(first), CONVERSATION);

  // A copy of the folder stands in the other family, as after an import.
  mkdirSync(active, { recursive: true });
  // Both folders now hold a meta.json with different content. Merging them must leave a file named
  // recovered- and a digest, so that a conflict isn't settled by silent loss.
  writeFileSync(join(active, 'meta.json'), '{"other":1}');
  commit(CONVERSATION);
  assert.equal(existsSync(archived), false);
  assert.ok(readdirSync(active).some((name) => /^recovered-[a-f0-9]{64}\.json$/.test(name)));
  assert.deepEqual(payloads.readConversation(first), CONVERSATION);

  payloads.removeSession('chat_1');
  assert.equal(existsSync(active), false);
});

test('a run is logged in the folder of its conversation, or in one of its own', (test) => {
  const payloads = openPayloads(test);
  const db = openDatabase();
  // The first run names a thread and is logged under it; the second has none and falls back to its
  // own request id.
  for (const run of [
    {
      requestId: 'r1',
      identity: { threadKey: 'chat_1', callId: 'c', secret: 1 },
      status: 'running',
      steps: [1],
    },
    { requestId: 'r2', kind: 'agent' },
  ]) {
    const column = payloads.putRun(run);
    db.run('INSERT INTO agent_runs VALUES (?, ?)', run.requestId, column);
    assert.deepEqual(payloads.read(column), run);
  }
  // The id follows the colon in the key, and the text '12' must come out as a number in
  // deleted.json.
  db.run('INSERT INTO meta VALUES (?, ?)', 'deleted_session:chat_0', '12');
  payloads.commitSessionIndex(db);
  const metaOf = (thread: string, request: string) =>
    JSON.parse(
      readFileSync(
        payloads.target(
          `${payloads.sessionDirectory(thread)}/runs/r-${createHash('sha256').update(request).digest('hex')}/meta.json`,
        ),
        'utf8',
      ),
    );
  // The secret stays in the stored run, as the read above shows, but putRun copies only threadKey
  // and callId into the reference.
  assert.deepEqual(metaOf('chat_1', 'r1').checkpoint.identity, { threadKey: 'chat_1', callId: 'c' });
  assert.equal(metaOf('r2', 'r2').threadId, 'r2');
  assert.equal(
    readFileSync(payloads.target('sessions/project/deleted.json'), 'utf8'),
    '[{"id":"chat_0","at":12}]',
  );
});

test('a journal that cannot be written stays pending', (test) => {
  const payloads = openPayloads(test);
  const db = openDatabase();
  db.run('INSERT INTO agent_conversations VALUES (?, ?)', 'chat_1', payloads.putConversation(CONVERSATION));
  const folder = join(payloads.directory, payloads.sessionDirectory('chat_1'));
  // A plain file where the journal needs a folder makes the commit fail.
  writeFileSync(join(folder, 'events'), '');
  assert.throws(() => payloads.commitSessionIndex(db));
  renameSync(join(folder, 'events'), join(folder, 'aside'));
  // Nothing was put again since the failure, so this writes the journal only if the id was still
  // pending.
  payloads.commitSessionIndex(db);
  assert.equal(existsSync(join(folder, 'meta.json')), true);
});
