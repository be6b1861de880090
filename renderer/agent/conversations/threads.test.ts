// Over the real project store: what is said in two windows, and what is put away and taken up again.

import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { canvas } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { loadConversations } from '../../chat/open-conversations.ts';
import { archivedChats } from './archived-chats.ts';
import { branchOf, isLeftByDeleted } from './conversation-branch.ts';
import { allQueue } from './message-queue.ts';
import { createThreads } from './threads.ts';
import type { UnsavedConversation, UnsavedCopies } from './unsaved-copies.ts';

/**
 * One project store with as many windows over it as a test opens: every call of open() makes
 * threads of its own, but all of them share one backend. What one window has flushed can therefore
 * be read by opening another, which is how most tests look at the stored state.
 */
async function openWindows(t: TestContext) {
  const { manager } = openTestManager(t);
  await manager.createProject('film', canvas());
  // The project is fixed to 'film' here, whatever the caller names. Tests put other functions in
  // place of these to hold writes back, refuse them or lose an answer.
  const backend = testBackend({
    projectDiagnostics: () => manager.diagnostics('film'),
    projectAgentSessionIndex: () => manager.agentSessionIndex('film'),
    projectAgentConversation: (wanted: unknown) => manager.getAgentConversation('film', wanted),
    projectUpsertAgentConversation: (write: never) => manager.upsertAgentConversation('film', write),
    projectUpdateAgentConversationView: (write: never) => manager.updateAgentConversationView('film', write),
  });
  // The conversations and the archive are also called without being given a backend, so it is set
  // globally for the length of one test and taken away afterwards.
  Object.assign(globalThis, { window: { localBackend: backend } });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const opened: [string, string][] = [];
  const open = async (copies?: UnsavedCopies, canvasId = 'film') => {
    const threads = createThreads({
      // The same object each time: a method that a test replaces is also replaced for windows that
      // are already open.
      backend: () => backend,
      projectId: 'film',
      canvasId,
      openCanvas: (...wanted) => opened.push(wanted),
      ...(copies && { copies }),
      // Stands in for a thread with an agent: it is never busy and does no work, so switching and
      // archiving depend on the conversation alone.
      threadOf: (conversation) => ({
        conversation,
        open: conversation.hydrateConversation,
        isBusy: () => false,
        work: () => undefined,
        onWork() {},
      }),
    });
    await threads.hydrateProject();
    // Looked up anew at each call, since the active conversation changes with create, select, fork
    // and archive. A test that needs the earlier one has to keep its id first.
    const shown = () => threads.state.getState().active!.conversation;
    return {
      threads,
      shown,
      // The text is the id as well, so that fork('one') can name a message by its words. Saying
      // the same words twice in one conversation would give two messages one id.
      say: (text: string) =>
        shown().appendMessage({ id: text, role: 'user', text, status: 'completed', createdAt: Date.now() }),
      said: () =>
        shown()
          .state.getState()
          .conversation?.messages.map(({ text }) => text),
    };
  };
  return { manager, open, backend, opened };
}

test('the first words of two windows are both kept', async (t) => {
  const { open } = await openWindows(t);
  // Both are open before either speaks, so neither has read the words of the other when the two
  // writes run side by side. The third window shows what the store holds; it is sorted because
  // either write may come first.
  const [one, other] = [await open(), await open()];
  one.say('a');
  other.say('b');
  await Promise.all([one.shown().flush(), other.shown().flush()]);
  assert.deepEqual((await open()).said()?.sort(), ['a', 'b']);
});

test('a damaged message hides none of the others', async (t) => {
  const { manager, open } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const { conversation } = page.shown().state.getState();
  // Of the two damaged entries, null is no object and is dropped, while the text 5 reads as an
  // empty one. That leaves '' and 'one'. The write goes straight to the manager, past whatever a
  // window does to its messages before saving.
  const messages = [null, { id: 'odd', role: 'assistant', text: 5 }, ...conversation!.messages];
  const { revision: expectedRevision } = await manager.openProject('film');
  const damaged = { conversation: { ...conversation!, messages }, expectedRevision };
  await manager.upsertAgentConversation('film', damaged);
  const next = await open();
  assert.deepEqual(next.said(), ['', 'one']);
  // Writing on in the mended conversation must not lose what was read from it.
  next.say('two');
  await next.shown().flush();
  assert.deepEqual((await open()).said(), ['', 'one', 'two']);
});

test('whoever gives an empty conversation a name keeps it, and gets another one when he wants one', async (t) => {
  const { open } = await openWindows(t);
  const page = await open();
  const titles = () => page.threads.state.getState().entries.map(({ title }) => title);
  await page.threads.create();
  // A conversation without words or a name of its own is used again instead of getting a second
  // one beside it.
  assert.equal(titles().length, 1);
  await page.threads.rename('Ideas');
  // The name alone makes the first one count as used, although nothing was said in it, so this
  // time a new one appears.
  await page.threads.create();
  assert.deepEqual(titles().toSorted(), ['Ideas', '新建创作对话'].toSorted());
  const ideas = page.threads.state.getState().entries.find(({ title }) => title === 'Ideas')!;
  await page.threads.select(ideas.id);
  page.say('first');
  // The unnamed conversation from before is still empty and is taken again: there are two titles,
  // not three.
  await page.threads.create();
  assert.deepEqual(titles().toSorted(), ['Ideas', '新建创作对话'].toSorted());
});

test('a new conversation is there at once, however long the other takes to be saved', async (t) => {
  const { open, backend } = await openWindows(t);
  const page = await open();
  const { projectUpsertAgentConversation: write } = backend;
  // Writes wait for this promise, so the moment at which the first conversation is saved lies in
  // the hands of the test.
  const saving = Promise.withResolvers<void>();
  backend.projectUpsertAgentConversation = (given) => saving.promise.then(() => write(given));
  page.say('one');
  const first = page.shown().id;
  // Not awaited on purpose: 'two' is said while the first conversation is still being saved, and
  // has to land in the new one. If the switch waited for the save, it would be added after 'one'.
  const created = page.threads.create();
  page.say('two');
  saving.resolve();
  await created;
  assert.deepEqual(page.said(), ['two']);

  // What can't be saved keeps its user, unless he has written on.
  await page.threads.select(first);
  // Now the project answers, but refuses. The new conversation is given up again and the window
  // goes back to the first one with 'three' still in it, so two entries remain: this one and that
  // of 'two'.
  backend.projectUpsertAgentConversation = async () => ({ ok: false, error: 'disk_full' }) as never;
  page.say('three');
  await page.threads.create();
  backend.projectUpsertAgentConversation = write;
  assert.deepEqual([page.shown().id, page.said()], [first, ['one', 'three']]);
  assert.match(page.threads.state.getState().problem ?? '', /暂时无法保存/);
  assert.equal(page.threads.state.getState().entries.length, 2);
  // With the real write back in place, this saves 'three' before the store is closed at the end of
  // the test.
  await page.shown().flush();
});

test('while another conversation is on its way, the one in sight is known to be left', async (t) => {
  const { open, backend } = await openWindows(t);
  const page = await open();
  page.say('one');
  const first = page.shown().id;
  await page.threads.create();
  page.say('two');
  const { projectUpsertAgentConversation: write } = backend;
  // Holding the save of 'two' back keeps the switch open long enough to look at it.
  const saving = Promise.withResolvers<void>();
  backend.projectUpsertAgentConversation = (given) => saving.promise.then(() => write(given));
  const isSwitching = () => page.threads.state.getState().isSwitching;
  const selected = page.threads.select(first);
  // Read before anything is awaited: the state has to say so from the moment of the call, not only
  // once the other conversation has been loaded.
  assert.equal(isSwitching(), true);
  saving.resolve();
  await selected;
  assert.deepEqual([page.shown().id, isSwitching()], [first, false]);
});

test('a conversation is branched, put away and taken up again, and none is written over', async (t) => {
  const { manager, open } = await openWindows(t);
  const page = await open();
  const titles = () => page.threads.state.getState().entries.map(({ title }) => title);
  page.say('one');
  page.say('two');
  await page.threads.rename('Trip');
  // The branch takes what was said up to and including 'one', becomes the active conversation and
  // stands before its source in the list.
  await page.threads.fork('one');
  assert.deepEqual([page.said(), titles()], [['one'], ['Trip（分支）', 'Trip']]);
  await page.shown().flush();

  await page.threads.archive();
  // The list may change later than the promise of archive() settles, hence the waiting. Trip, the
  // one left, comes into sight with both of its messages.
  await until(() => titles().length === 1);
  assert.deepEqual([page.said(), page.threads.state.getState().problem], [['one', 'two'], undefined]);
  const [away] = await archivedChats.archived('film', 'film');
  assert.equal(away?.title, 'Trip（分支）');
  // Restoring goes through the shared archive and not through the page, yet the page shows the
  // conversation again.
  await archivedChats.restore(away!);
  assert.deepEqual([page.said(), titles().length], [['one'], 2]);

  // What is gone elsewhere gives its place to the next one, and its name to none.
  const { id } = page.shown();
  await page.shown().flush();
  // Deletes behind the back of the window, as another one would. The revision is read directly
  // before, because the store is told which one is expected.
  const { revision: expectedRevision } = await manager.openProject('film');
  await manager.deleteAgentConversation('film', { conversationId: id, expectedRevision });
  await page.shown().refresh();
  await until(() => page.said()?.length === 2);
  // With Trip put away too, none is left to follow, and an empty conversation takes its place.
  await page.threads.archive();
  await until(() => page.said()?.length === 0);
  page.say('old');
  await page.shown().flush();
  const gone = {
    conversationId: page.shown().id,
    expectedRevision: (await manager.openProject('film')).revision,
  };
  await manager.deleteAgentConversation('film', gone);
  // No refresh this time: the window has not been told of the deletion when it writes. 'new' moves
  // into another conversation, and 'old' must not come back with it.
  page.say('new');
  await until(() => page.said()?.join() === 'new');
  await page.shown().flush();
  assert.deepEqual((await open()).said(), ['new']);
});

test('what a branch knows may be of others once the conversation is deleted for which it was read', async (t) => {
  const { manager, open, backend } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const { id: conversationId } = page.shown();
  await page.threads.fork('one');
  await page.shown().flush();
  // Asks about the same branch both times. In between only its source is deleted, so the change
  // from false to true comes from looking the source up in the store.
  const isLeft = () => isLeftByDeleted(page.shown().state.getState().conversation!, backend);
  assert.equal(await isLeft(), false);
  const { revision: expectedRevision } = await manager.openProject('film');
  await manager.deleteAgentConversation('film', { conversationId, expectedRevision });
  assert.equal(await isLeft(), true);
});

test('the conversation that was used last is the first one, and one that is missing keeps nobody out', async (t) => {
  const { open, backend, manager } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const { id } = page.shown();
  // The first conversation has a fixed id. Windows that open the project while it is still empty
  // therefore meet in one conversation, which the test with the first words of two windows relies
  // on.
  assert.equal(id, 'chat_default_film');
  await page.threads.create();
  page.say('two');
  await page.shown().flush();
  assert.deepEqual((await open()).said(), ['two']);
  // Nothing is said here: having been selected is enough for it to be the one that the next window
  // opens.
  await page.threads.select(id);
  await page.shown().flush();
  assert.deepEqual((await open()).said(), ['one']);

  // Its words are away for a moment: it is neither taken for empty nor for deleted.
  const { projectAgentConversation } = backend;
  // The index still lists the conversation while reading it gives null. The others are read as
  // before.
  backend.projectAgentConversation = async (wanted) =>
    (wanted as { conversationId: string }).conversationId === id ? null : projectAgentConversation!(wanted);
  // The one used last can't be read, so the window opens with the next one instead of failing.
  const next = await open();
  assert.deepEqual(next.said(), ['two']);
  await next.threads.select(id);
  assert.deepEqual(
    [next.said(), next.threads.state.getState().problem],
    [['two'], '对话记录暂时无法读取，请重试切换。'],
  );
  // This window has the words in memory already, and a null from the store must not take them from
  // it.
  await page.shown().refresh();
  assert.deepEqual(page.said(), ['one']);
  backend.projectAgentConversation = projectAgentConversation!;
  await next.threads.select(id);
  assert.deepEqual(next.said(), ['one']);
  // Both are still listed: an answer of null has not been taken for a deletion.
  assert.equal((await manager.agentSessionIndex('film')).conversations.length, 2);
});

test('a conversation whose words are lost is renamed, opened empty and put away', async (t) => {
  const { open, backend, manager } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.threads.rename('Old');
  const { id } = page.shown();
  await page.threads.create();
  page.say('two');
  await page.shown().flush();
  const { projectAgentConversation, projectUpsertAgentConversation } = backend;
  let isLost = true;
  // As long as isLost holds, this one conversation reads as null although the index names it.
  backend.projectAgentConversation = async (wanted) =>
    isLost && (wanted as { conversationId: string }).conversationId === id
      ? null
      : projectAgentConversation!(wanted);
  // What is written in its place is there.
  backend.projectUpsertAgentConversation = async (write) => {
    const answer = await projectUpsertAgentConversation!(write);
    const { conversation } = write as { conversation: { id: string } };
    if (conversation.id === id && (answer as { ok: boolean }).ok) isLost = false;
    return answer;
  };
  const next = await open();
  const problem = () => next.threads.state.getState().problem;
  // The first try reports the problem and stays with 'two'. Selecting the same conversation a
  // second time opens it empty, so that nobody is locked out of it for good.
  await next.threads.select(id);
  assert.deepEqual(next.said(), ['two']);
  await next.threads.select(id);
  assert.deepEqual([next.said(), problem()], [[], '这段对话的内容已经丢失，可以在这里重新开始。']);
  // Nobody has changed anything: they may still come back.
  isLost = false;
  // The empty view has written nothing yet, so the rename finds the stored words again and 'one'
  // is back with the new name.
  assert.equal(await next.threads.rename('Older'), true);
  assert.deepEqual(next.said(), ['one']);

  isLost = true;
  const last = await open();
  const entries = () => last.threads.state.getState().entries.map(({ title }) => title);
  // Renamed by its id from a window that shows another one. The words can't be read, and the
  // rename still has to go through.
  assert.equal(await last.threads.rename('Gone', id), true);
  assert.ok(entries().includes('Gone'));
  // The rename has written to the conversation and thereby set the flag to false, so it is lost
  // once more for the archiving below.
  isLost = true;
  // Another one can be put away although this is the next.
  const beside = await open();
  assert.deepEqual(beside.said(), ['two']);
  await beside.threads.archive();
  await until(() => beside.said()?.length === 0);
  // Puts the lost one away by its id, from a window opened for this. The index is asked for the
  // outcome, as the words can't be read.
  await (await open()).threads.archive(id);
  const { conversations } = await manager.agentSessionIndex('film');
  assert.equal(conversations.find((each) => each.id === id)?.status, 'closed');
});

test('a conversation with interrupted work is opened without being shown', async (t) => {
  const { open, backend } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const { id } = page.shown();
  await page.threads.create();
  page.say('two');
  await page.shown().flush();
  const next = await open();
  // Without interrupted work in the index there is nothing to open.
  assert.deepEqual(await next.threads.openInterrupted(), []);
  const { projectAgentSessionIndex } = backend;
  // The index now names two active threads. 'a helper' belongs to no stored conversation and is
  // passed over, so one is opened, and the window goes on showing 'two'.
  backend.projectAgentSessionIndex = async (given) => ({
    ...((await projectAgentSessionIndex!(given)) as object),
    activeThreadIds: [id, 'a helper'],
  });
  const opened = await next.threads.openInterrupted();
  assert.deepEqual(
    opened.map(({ conversation }) => conversation.state.getState().conversation?.messages[0]?.text),
    ['one'],
  );
  assert.deepEqual(next.said(), ['two']);
});

test('what the project has not taken as it was said is written again', async (t) => {
  const { open, backend } = await openWindows(t);
  const page = await open();
  const { projectUpsertAgentConversation } = backend;
  let writes = 0;
  // The first write reaches the store without its messages and is still answered as a write that
  // worked. The window has to notice from what comes back, hence exactly two writes.
  backend.projectUpsertAgentConversation = (write) => {
    writes += 1;
    const { conversation } = write as unknown as { conversation: AgentConversation };
    const cut = { ...(write as object), conversation: { ...conversation, messages: [] } };
    return projectUpsertAgentConversation!((writes === 1 ? cut : write) as never);
  };
  page.say('one');
  await page.shown().flush();
  assert.deepEqual([writes, (await open()).said()], [2, ['one']]);
});

test('a new conversation that was asked for stays in sight whatever is written in others', async (t) => {
  const { manager, open } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  await page.threads.create();
  const { id } = page.shown();
  // The project doesn't know the new conversation yet. A refresh from its list must neither take
  // it for deleted nor put the one with 'one' in its place.
  await (await loadConversations()).refreshRemoteConversations('film');
  assert.equal(page.shown().id, id);
  // Nothing of it is written before anything is said.
  assert.equal((await manager.agentSessionIndex('film')).conversations.length, 1);
});

test('a draft is kept without the words that were said', async (t) => {
  const { manager, open } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const before = (await manager.agentSessionIndex('film')).conversations;
  page.shown().edit({ draft: 'tw' });
  await page.shown().flush();
  // The whole list is compared, so typing a draft leaves the entry of the conversation as it was.
  // The next window gets the draft all the same.
  assert.deepEqual((await manager.agentSessionIndex('film')).conversations, before);
  const again = await open();
  assert.equal(again.shown().state.getState().conversation?.draft, 'tw');
});

test('what a killed window had not saved yet gets into the project when the next one opens', async (t) => {
  const { manager, open, backend } = await openWindows(t);
  const { projectUpsertAgentConversation } = backend;
  const kept = new Map<string, UnsavedConversation>();
  // Unsaved copies in memory. Each is cloned when it is kept, so that later changes in the window
  // don't reach it, just as if it had been written to disk.
  const copies: UnsavedCopies = {
    keep: async (copy) => void kept.set(copy.conversationId, structuredClone(copy)),
    drop: async (_, id) => void kept.delete(id),
    leftIn: async () => [...kept.values()],
    forget: async ({ conversationId }) => void kept.delete(conversationId),
  };
  const page = await open(copies);
  page.say('saved');
  await page.shown().flush();
  // From here on the project takes nothing.
  backend.projectUpsertAgentConversation = () => new Promise(() => {});
  page.say('held back');
  page.shown().edit({ draft: 'half a thought' });
  // The copy is kept some time after the edit, and an earlier one may lack the draft, so its
  // content is awaited and not just its presence.
  await until(() => kept.size === 1 && [...kept.values()][0]!.members.draft === 'half a thought');
  const left = structuredClone([...kept.values()][0]!);
  // 'saved' is in the project already and is not part of the copy.
  assert.deepEqual(
    left.messages.map(({ text }) => text),
    ['held back'],
  );

  backend.projectUpsertAgentConversation = projectUpsertAgentConversation;
  // The next window adds the copy to what the project has. Once its flush has stored both, the
  // copy has to go, or it would be brought in again at every start.
  const next = await open(copies);
  assert.deepEqual(next.said(), ['saved', 'held back']);
  await next.shown().flush();
  await until(() => kept.size === 0);
  const stored = (await manager.getAgentConversation('film', next.shown().id)) as AgentConversation;
  assert.deepEqual([stored.messages.length, stored.draft], [2, 'half a thought']);
});

test('what is being written stays while another window talks', async (t) => {
  const { open } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const other = await open();
  other.shown().edit({ draft: 'half a th' });
  // Two edits before any save: the title must not push the draft out.
  other.shown().edit({ draft: 'half a th', title: 'Mine' });
  page.say('two');
  await page.shown().flush();
  // The refresh brings 'two' in from the first window, while draft and title are still unsaved
  // here and win over what is stored.
  await other.shown().refresh();
  assert.deepEqual(other.said(), ['one', 'two']);
  assert.equal(other.shown().state.getState().conversation?.draft, 'half a th');
  await other.shown().flush();
  const { title, messages } = (await open()).shown().state.getState().conversation!;
  assert.deepEqual([title, messages.length], ['Mine', 2]);
});

test('two windows with words of their own in one conversation come to rest', async (t) => {
  const { open, backend } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const other = await open();
  page.shown().edit({ draft: 'a' });
  other.shown().edit({ draft: 'b' });
  page.say('two');
  await Promise.all([page.shown().flush(), other.shown().flush()]);
  // Counted from here on, after both have saved, so that the writes which were needed are not
  // included.
  let writes = 0;
  const { projectUpsertAgentConversation } = backend;
  backend.projectUpsertAgentConversation = (given) => {
    writes += 1;
    return projectUpsertAgentConversation!(given);
  };
  // Each window in turn reads the state and saves. If one took the differing draft of the other
  // for a change to be answered, every round would write again; the expected number is 0.
  for (let round = 0; round < 3; round += 1) {
    for (const each of [page, other]) {
      await each.shown().refresh();
      await each.shown().flush();
    }
  }
  assert.deepEqual([writes, page.said()], [0, other.said()]);
});

test('a window that only looks on brings back no draft that was sent, and ends no pause', async (t) => {
  const { open } = await openWindows(t);
  const page = await open();
  page.say('one');
  page.shown().edit({ draft: 'hello' });
  await page.shown().flush();
  const other = await open();
  const seenIn = ({ shown }: typeof page) => {
    const { draft, automaticPaused } = shown().state.getState().conversation!;
    return [draft, automaticPaused];
  };
  // The onlooker has read the draft 'hello' and holds it in memory, which is what could bring it
  // back later.
  assert.deepEqual(seenIn(other), ['hello', undefined]);
  page.say('hello');
  page.shown().edit({ draft: undefined, automaticPaused: true });
  await page.shown().flush();
  await other.shown().refresh();
  // A change of the scroll position alone. Saving it must not carry along the old draft or the
  // missing pause.
  other.shown().edit({ scrollTop: 4, scrollIndex: 1 });
  await other.shown().flush();
  assert.deepEqual([seenIn(other), seenIn(await open())], Array(2).fill([undefined, true]));

  // Told of it, it reads what is being written there before it writes.
  page.shown().edit({ draft: 'and more' });
  await page.shown().flush();
  // Told that there is news, but not refreshed: the flush itself has to read before it writes, or
  // 'and more' would be lost.
  other.shown().expectNews();
  other.shown().edit({ scrollTop: 8, scrollIndex: 2 });
  await other.shown().flush();
  assert.deepEqual(seenIn(await open()), ['and more', true]);
});

test('a draft of any length is kept, and one write runs at a time', async (t) => {
  const { open, backend } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  // Each of these characters takes three bytes in UTF-8, so the draft has 750,000 bytes, and the
  // token holds the same text once more.
  const draft = '字'.repeat(250_000);
  page.shown().edit({ draft, composerTokens: [{ id: 'a', type: 'text', text: draft }] });
  await page.shown().flush();
  assert.equal((await open()).shown().state.getState().conversation?.draft, draft);

  const { projectUpsertAgentConversation } = backend;
  // running counts the writes under way and most keeps the highest number seen. The count goes
  // down in finally, so a failed write would not stay in it.
  let [running, most] = [0, 0];
  backend.projectUpsertAgentConversation = async (given) => {
    running += 1;
    most = Math.max(most, running);
    return projectUpsertAgentConversation!(given).finally(() => {
      running -= 1;
    });
  };
  page.say('two');
  // Lets pending steps run, so that a write for 'two' can have begun before 'three' is added. The
  // two flushes at once must not start a second one beside it.
  await Promise.resolve();
  page.say('three');
  await Promise.all([page.shown().flush(), page.shown().flush()]);
  page.say('four');
  await page.shown().flush();
  assert.equal(most, 1);
});

test('a branch holds what was said up to a message, also to one that was added while an answer ran', () => {
  const said = (id: string, role: 'user' | 'assistant', members: object = {}) => ({
    ...{ id, role, text: id, createdAt: 1, status: 'completed' as const },
    ...members,
  });
  const source = {
    ...{ id: 'chat', projectId: 'film', title: 'Trip', createdAt: 1, updatedAt: 1, providerSessions: {} },
    messages: [
      said('question', 'user'),
      said('answer', 'assistant', { requestId: 'r' }),
      said('look', 'assistant', { kind: 'tool', parentId: 'answer', requestId: 'r' }),
      said('added', 'user', { parentId: 'answer', requestId: 'r' }),
      said('next', 'user'),
    ],
  };
  const idsUpTo = (id: string) => branchOf(source, id, new Set())?.messages?.map((message) => message.id);
  // 'added' was said while the answer ran and stands before it in the branch, because the answer
  // already takes it into account. The tool message 'look' is left out.
  assert.deepEqual(idsUpTo('answer'), ['question', 'added', 'answer']);
  assert.deepEqual(idsUpTo('added'), ['question', 'added']);
  // Its parent, the answer, is not in this branch, so the link is taken off.
  assert.equal(branchOf(source, 'added', new Set())?.messages?.at(-1)?.parentId, undefined);
  // What its model remembers was read there.
  assert.deepEqual(branchOf({ ...source, branchedFrom: ['first'] }, 'next', new Set())?.branchedFrom, [
    'first',
    'chat',
  ]);
  // A tool message is no place to branch from.
  assert.equal(idsUpTo('look'), undefined);

  // An answer whose words came while it was made has none of its own.
  const streamed = [
    said('question', 'user'),
    said('answer', 'assistant', { text: '', kind: 'verification' }),
    said('words', 'assistant', { parentId: 'answer', kind: 'verification' }),
    said('next', 'user'),
  ];
  // The empty 'answer' is dropped and 'words', which carries its text, stands in its place.
  const branch = branchOf({ ...source, messages: streamed }, 'answer', new Set());
  assert.deepEqual(
    branch?.messages?.map(({ id }) => id),
    ['question', 'words'],
  );
});

test('what is being written stays when its conversation is deleted in another window', async (t) => {
  const { manager, open } = await openWindows(t);
  const page = await open();
  page.say('one');
  page.shown().edit({ draft: 'half a thought' });
  await page.shown().flush();
  const { id } = page.shown();
  const { revision: expectedRevision } = await manager.openProject('film');
  await manager.deleteAgentConversation('film', { conversationId: id, expectedRevision });
  await page.shown().refresh();
  // The change of id shows that another conversation has come into sight. It starts without 'one',
  // which was deleted, but with the draft, which had not been sent.
  await until(() => page.shown().id !== id);
  assert.deepEqual([page.said(), page.shown().state.getState().conversation?.draft], [[], 'half a thought']);
  assert.match(page.threads.state.getState().problem ?? '', /已归档或删除/);
  // Otherwise it is tried for ever, once the project has closed.
  await page.shown().flush();
});

test('a page that hears of its own writes makes no more of them while an answer streams in', async (t) => {
  const { open, backend } = await openWindows(t);
  const page = await open();
  page.say('one');
  await page.shown().flush();
  const { projectUpsertAgentConversation } = backend;
  let writes = 0;
  backend.projectUpsertAgentConversation = async (given) => {
    writes += 1;
    const answer = await projectUpsertAgentConversation!(given);
    // Every write is followed by a refresh, as if the window were told of its own change. If it
    // took this for news from elsewhere, writes and refreshes would keep each other going.
    setTimeout(() => void page.shown().refresh());
    return answer;
  };
  const answer = { id: 'answer', role: 'assistant', text: '', status: 'running', createdAt: 2 } as const;
  page.shown().appendMessage(answer);
  // 60 changes with 15 ms between them last at least 900 ms. At most three writes in that time
  // means that changes are gathered instead of being saved one by one.
  for (let words = 0; words < 60; words += 1) {
    page.shown().change('answer', (message) => ({ ...message, text: `${message.text} word` }));
    await new Promise((resolve) => setTimeout(resolve, 15));
  }
  assert.ok(writes <= 3, `${writes} writes`);
  page.shown().change('answer', (message) => ({ ...message, status: 'completed' }));
  await page.shown().flush();
  assert.equal((await open()).said()?.at(-1), ' word'.repeat(60));
});

test('two windows that both change what waits bring nothing back that was sent or taken out', async (t) => {
  const { open } = await openWindows(t);
  const page = await open();
  const waiting = (...texts: string[]) =>
    texts.map((text) => ({ id: text, text, status: 'queued', revision: 1, createdAt: 1, updatedAt: 1 }));
  page.shown().edit({ queue: waiting('a', 'b', 'c') });
  await page.shown().flush();
  const other = await open();
  // Here the first one is sent, there the second is taken out and one more is written.
  page.say('a');
  // Ties the message to the waiting item it came from. The other window still lists 'a' as
  // waiting, and this tells that it has been sent.
  page.shown().change('a', (message) => ({ ...message, data: { queueItemId: 'a' } }));
  page.shown().edit({ queue: waiting('b', 'c') });
  await page.shown().flush();
  // Starting from a, b and c, this window takes out 'b' and adds 'd', without knowing that 'a' is
  // gone. Together: 'a' was sent, 'b' was taken out, 'c' is in both lists and 'd' is new, which
  // leaves c and d.
  other.shown().edit({ queue: waiting('a', 'c', 'd') });
  await other.shown().flush();
  await page.shown().refresh();
  const texts = allQueue(page.shown()).map(({ text }) => text);
  assert.deepEqual(texts, ['c', 'd']);
});

test('a conversation of another canvas opens that canvas', async (t) => {
  const { open, opened } = await openWindows(t);
  const other = await open(undefined, 'second');
  other.say('over there');
  await other.shown().flush();
  const page = await open();
  const { entries } = page.threads.state.getState();
  // The list also holds conversations of other canvases. Selecting one hands its canvas and id to
  // openCanvas, and the conversation of this window stays in sight, still empty.
  await page.threads.select(entries.find(({ canvasId }) => canvasId === 'second')!.id);
  assert.deepEqual(opened, [['second', other.shown().id]]);
  assert.deepEqual(page.said(), []);
});

/**
 * Looks again every 10 ms, up to 200 times, so it gives up after about two seconds. The condition
 * is tested once more at the end and fails the test if it still doesn't hold; it must change
 * nothing, as it is called many times.
 */
async function until(holds: () => boolean): Promise<void> {
  for (let tries = 0; tries < 200 && !holds(); tries += 1)
    await new Promise((resolve) => setTimeout(resolve, 10));
  assert.ok(holds());
}
