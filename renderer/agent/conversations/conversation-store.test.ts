// Over the real project store: what is said in two windows, and what is put away and taken up again.
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { canvas } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { archivedChats } from './archived-chats.ts';
import { createConversationStore } from './conversation-store.ts';
import { followConversation } from './open-conversations.ts';

/**
 * Each call of `open` builds a store of its own over the one manager, so two windows share nothing
 * but what the project holds. The backend is also set as `window.localBackend`, and taken away
 * after the test so that it doesn't reach into the next one.
 */
async function openWindows(t: TestContext) {
  const { manager } = openTestManager(t);
  await manager.createProject('film', canvas());
  const backend = {
    projectDiagnostics: () => manager.diagnostics('film'),
    projectAgentSessionIndex: () => manager.agentSessionIndex('film'),
    projectAgentConversation: (wanted: unknown) => manager.getAgentConversation('film', wanted),
    projectUpsertAgentConversation: (write: never) => manager.upsertAgentConversation('film', write),
  } as unknown as LocalBackend;
  Object.assign(globalThis, { window: { localBackend: backend } });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const open = async () => {
    const place = { backend: () => backend, projectId: 'film', canvasId: 'film' };
    const conversation = createConversationStore(place);
    await conversation.load();
    const { state } = conversation;
    return {
      conversation,
      // The text doubles as the id, so the words within a test have to differ.
      say: (text: string) =>
        conversation.add({ id: text, role: 'user', text, status: 'completed', createdAt: Date.now() }),
      said: () => state.getState().conversation?.messages.map(({ text }) => text),
    };
  };
  return { manager, open };
}

test('the first words of two windows are both kept', async (t) => {
  const { open } = await openWindows(t);
  const [one, other] = [await open(), await open()];
  one.say('a');
  other.say('b');
  await Promise.all([one.conversation.flush(), other.conversation.flush()]);
  // A third window knows only what was written. The words are sorted because both may carry the
  // same millisecond, which leaves their order open.
  assert.deepEqual((await open()).said()?.sort(), ['a', 'b']);
});

test('a conversation that is taken up again changes places with the open one, and none is out of reach', async (t) => {
  const { manager, open } = await openWindows(t);
  const page = await open();
  followConversation('film', page.conversation);
  page.say('earlier');
  await page.conversation.flush();
  const { conversation } = page.conversation.state.getState();
  const { revision: expectedRevision } = await manager.openProject('film');
  // Closed through the manager, past the page's own store, as another window would do it; the page
  // learns of it by `refresh`.
  const closed = { ...conversation, status: 'closed' };
  await manager.upsertAgentConversation('film', { conversation: closed, expectedRevision });
  await page.conversation.refresh();
  // An empty list, not `undefined`: the page has a conversation again, with nothing said in it.
  assert.deepEqual(page.said(), []);
  page.say('later');
  await page.conversation.flush();

  // The first round takes up 'earlier' while 'later' is open, so 'later' must be the one put away
  // for the second round to find. Were it lost, `chat` would be undefined there.
  for (const [shown, away] of [
    ['earlier', 'later'],
    ['later', 'earlier'],
  ]) {
    const [chat, ...others] = await archivedChats.archived('film', 'film');
    assert.deepEqual(others, []);
    await archivedChats.restore(chat!);
    assert.deepEqual([page.said(), (await open()).said()], [[shown], [shown]], `without ${away}`);
  }
});
