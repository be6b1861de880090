/*
 * Saves a project holding a run, an event and a conversation of one chat, then writes a deletion
 * list naming that chat, so the stored database is older than the list. Reopening must clear the
 * rows and pick another default chat. Afterwards the list is spoiled twice, and each reopening
 * must write it back from what the database has recorded.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { persist } from '../database/database-image.ts';
import { openAgain, openTestProject } from '../database/test-project.ts';

test('a chat that was deleted stays deleted when an older copy of the database comes back', (t) => {
  const store = openTestProject(t);
  const { image, payloadFiles } = store;
  const chat = 'chat_default_film';
  const run = { requestId: 'run', identity: { threadKey: chat }, status: 'completed' };
  image.db.run('INSERT INTO agent_runs VALUES (?, ?, 1)', 'run', payloadFiles.putRun(run));
  image.db.run("INSERT INTO agent_controller_events VALUES ('run', 1, 'x')");
  image.db.run(
    'INSERT INTO agent_conversations VALUES (?, ?, 1)',
    chat,
    payloadFiles.putConversation({ id: chat, messages: [] }),
  );
  persist(store);
  const list = join(store.projectDirectory, 'sessions/project/deleted.json');
  writeFileSync(list, JSON.stringify([{ id: chat, at: 5 }]));
  const { db } = openAgain(t, store).image;
  // Reconciling deletes runs and conversations by name but no events, so the event has to go along
  // with its run.
  for (const table of ['agent_runs', 'agent_controller_events', 'agent_conversations']) {
    assert.deepEqual(db.all(`SELECT * FROM ${table}`), [], table);
  }
  const next = db.get("SELECT value FROM meta WHERE key = 'default_session_id'")?.value;
  assert.match(String(next), /^chat_default_[0-9a-f-]{36}$/);

  // A damaged list shuts nothing: the database knows the deletions too.
  t.mock.method(console, 'error', () => {});
  // The first text breaks off inside a string; the second parses, but its id is one character over
  // the limit of 240.
  for (const text of ['[{"id":"', JSON.stringify([{ id: 'x'.repeat(241), at: 5 }])]) {
    writeFileSync(list, text);
    openAgain(t, store);
    assert.deepEqual(JSON.parse(readFileSync(list, 'utf8')), [{ id: chat, at: 5 }]);
  }
});
