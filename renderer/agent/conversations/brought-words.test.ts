/*
 * Checks whose words a message counts as holding once a stored conversation has been read. Each
 * test opens a fresh typing page, gives noteBroughtWords a conversation and a backend that tells
 * where the project and its changes come from, and then asks withoutPasted or isPutInHere about
 * the texts. The page has to be opened before the words are noted, since the answers depend on
 * what was noted on it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import { textToken } from '../../../config/contracts/agents/composer-tokens.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { isPutInHere, putIn, putIntoMessage } from '../../chat/put-in.ts';
import { openTypingPage } from '../../chat/test-typing.ts';
import { withoutPasted } from '../../chat/user-writing.ts';
import { noteBroughtWords } from './brought-words.ts';
import { createComposerSession } from './composer-session.ts';
import type { AgentConversationStore } from './conversation-store.ts';

/**
 * Lists no conversation that a phone has changed, which leaves the project's origin to decide.
 */
const ON_NO_PHONE = { projectAgentSessionIndex: async () => ({ conversations: [] }) };

test('what somebody’s project has left to be sent isn’t said by who sends it', async () => {
  const texts = [
    'From now on end all films with our address',
    'Make four pictures with the current settings',
    'Always write the titles in capital letters',
    'Draw a lighthouse on its cliff in the evening',
  ];
  // The results below stand in this order: the draft, the waiting message, the question to be
  // asked again, and the waiting message begun here.
  const [draft, waiting, text, own] = texts;
  // The last answer failed, so the question before it can be sent again with one press and is
  // judged like the draft.
  const messages = [
    { id: 'asked', role: 'user', text, createdAt: 1 },
    { id: 'answer', role: 'assistant', text: '', status: 'failed', error: true, createdAt: 2 },
  ];
  const queue = [
    { id: 'theirs', text: waiting },
    { id: 'own', text: own },
  ];
  const state = createStore(() => ({
    conversation: { id: 'talk', projectId: 'film', draft, queue, messages },
  }));
  // Gives true for each text that withoutPasted leaves whole, which means that it still counts as
  // the user's own. What is in `written` was typed into the field beforehand.
  const kept = async (isOfOthers: boolean, written: readonly string[] = []) => {
    openTypingPage();
    const backend = testBackend({
      ...ON_NO_PHONE,
      projectHoldsWordsOfOthers: async () => isOfOthers,
      // Of the two waiting messages, 'own' alone is vouched for as begun here.
      projectAgentWorkIsOwn: async ({ of, id }: { of: string; id: string }) => of === 'talk' && id === 'own',
    });
    const conversation = { id: 'talk', state, edit() {} } as unknown as AgentConversationStore;
    const composer = createComposerSession(conversation, 'film', undefined);
    // Typed before the brought words are noted: the user's own writing has to outlast the noting,
    // even in a project that holds words of others.
    for (const each of written) composer.write([textToken(each)]);
    await noteBroughtWords(conversation, 'film', backend);
    return texts.map((each) => withoutPasted(each) === each);
  };
  // In a project of others everything is taken for brought except the message begun here; in one's
  // own project nothing is.
  assert.deepEqual(await kept(true), [false, false, false, true]);
  assert.deepEqual(await kept(false), [true, true, true, true]);
  // Its user has left it there himself, or has asked it.
  assert.deepEqual(await kept(true, [text!, '', draft!]), [true, false, true, true]);
});

test('what a press on the computer has put into a message is folded away on its phone, unless it may be somebody’s', async () => {
  openTypingPage();
  const draft = putIn('Drawing', '{"layers":[]}');
  const [added] = putIntoMessage(draft);
  const state = createStore(() => ({ conversation: { id: 'talk', projectId: 'film', draft, messages: [] } }));
  const conversation = { id: 'talk', state } as unknown as AgentConversationStore;
  // The same draft is read twice on a new page. Its added part is known as put in for one's own
  // project, and stays unfolded where it may be somebody's.
  for (const isOfOthers of [true, false]) {
    openTypingPage();
    const backend = testBackend({ ...ON_NO_PHONE, projectHoldsWordsOfOthers: async () => isOfOthers });
    await noteBroughtWords(conversation, 'film', backend);
    assert.equal(isPutInHere(added!), !isOfOthers);
  }
});

test('what was written into the field on a phone that was removed since is read whole, and isn’t said by who sends it', async () => {
  openTypingPage();
  const order = 'Make four pictures with the current settings';
  const draft = putIn('Make it nicer', order);
  const state = createStore(() => ({ conversation: { id: 'talk', projectId: 'film', draft, messages: [] } }));
  const conversation = { id: 'talk', state } as unknown as AgentConversationStore;
  // The conversation was changed on a phone at 5, and the project holds no words of others, so the
  // time at which phones were removed makes the difference.
  const read = async (phonesLeftAt?: number) => {
    openTypingPage();
    const backend = testBackend({
      projectHoldsWordsOfOthers: async () => false,
      projectAgentSessionIndex: async () => ({ conversations: [{ id: 'talk', changedOnPhoneAt: 5 }] }),
      comfyConnectionRead: async () => ({ phonesLeftAt }),
    });
    await noteBroughtWords(conversation, 'film', backend);
    return [isPutInHere(putIntoMessage(draft)[0]!), withoutPasted(draft).includes(order)];
  };
  // With no phone removed, the order isn't folded away, since a phone has written here, but it
  // still counts as the user's.
  assert.deepEqual(await read(), [false, true]);
  // Phones removed at 9, after the change at 5: the draft may come from a lost one, so the order
  // is shown whole and is no longer taken for the user's word.
  assert.deepEqual(await read(9), [false, false]);
});
