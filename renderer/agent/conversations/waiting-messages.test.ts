/*
 * Checks in which order waiting messages leave the queue, to which provider, and what holds or
 * stops them. Each test builds its own line: a conversation store and answering ports made by
 * hand, around the real queue functions and queue owners. A message goes in through saveQueue, the
 * owners pass it on to the answer port, and that call stays open until the test ends it. Sending
 * takes several promise steps, so a test lets these run out before it looks at the result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createStore } from 'zustand/vanilla';
import type { AgentChatMessage, AgentConversation } from '../../../config/contracts/agents/chat-message.ts';
import { textToken } from '../../../config/contracts/agents/composer-tokens.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { AgentServiceState } from '../one-at-a-time.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';
import type { ComposerSession } from './composer-session.ts';
import type { AgentConversationStore, ConversationState } from './conversation-store.ts';
import type { WrittenMessage } from './message-preparation.ts';
import { allQueue, holdPendingQueue, queued } from './message-queue.ts';
import { createQueueOwners } from './queue-owners.ts';
import { waitingMessage } from './queued-request.ts';
import { createWaitingMessages } from './waiting-messages.ts';

const FIRST = { agentProvider: 'first', cloudLlmModel: 'm1', mediaRoutes: { image: { modelId: 'x' } } };
const written = (text: string): WrittenMessage => ({
  tokens: [textToken(text)],
  references: [],
  annotations: [],
});
/**
 * A real timer of 5 ms fires only after the promise steps already under way have run. With
 * setTimeout mocked it would not resolve by itself, so the last test awaits setImmediate instead.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

interface Sent {
  message: WrittenMessage;
  chosen: ChosenProvider;
  end(error?: unknown): void;
}

/** A conversation whose answers end when the test says so. */
function line() {
  const conversationState = createStore<ConversationState>(() => ({
    status: 'ready',
    conversation: { id: 'chat', projectId: 'film', messages: [] } as unknown as AgentConversation,
    saveFailure: undefined,
  }));
  const edit = (members: object) =>
    conversationState.setState(({ conversation }) => ({ conversation: { ...conversation!, ...members } }));
  const conversation = {
    id: 'chat',
    state: conversationState,
    edit,
    refresh: async () => {},
  } as unknown as AgentConversationStore;
  const state = createStore(() => ({ isElsewhere: false, hasUnfinished: false }) as AgentServiceState);
  const sent: Sent[] = [];
  const problems: string[] = [];
  // For an id in foreign, isOwn answers false for as long as it is in there. One in unheard makes
  // isOwn throw a single time, as asking takes it out.
  const [foreign, unheard] = [new Set<string>(), new Set<string>()];
  let isRunning = false;
  let isQuitting = false;
  const owners = createQueueOwners(() => isQuitting);
  const waiting = createWaitingMessages({
    place: {
      projectId: 'film',
      canvasId: 'film',
      chosenProvider: async () => ({ provider: 'now' }),
      // Any text counts as a problem: providerOf then throws before answer is called, and nothing
      // lands in sent.
      catalogProblem: async ({ provider }) => (provider === 'gone' ? 'It is gone.' : undefined),
    },
    conversation,
    composer: {
      report: (error: unknown) => problems.push(failureOf(error).code),
    } as unknown as ComposerSession,
    owners,
    async isOwn({ id }) {
      if (unheard.delete(id)) throw new Error('nobody answers');
      return !foreign.has(id);
    },
    answering: {
      state,
      isRunning: () => isRunning,
      isFree: async () => !state.getState().isElsewhere,
      answer(message, chosen, { queueItemId }) {
        isRunning = true;
        const { promise, resolve, reject } = Promise.withResolvers<void>();
        sent.push({
          message,
          chosen,
          end(error) {
            // Cleared before the promise settles, so whoever goes on after it already finds the
            // line free. Success first leaves a user message with the queue item's id in the
            // conversation; a failure adds none.
            isRunning = false;
            if (error) return reject(error);
            const said = { id: queueItemId, role: 'user', text: '', createdAt: 1, data: { queueItemId } };
            const { messages } = conversationState.getState().conversation!;
            edit({ messages: [...messages, said as AgentChatMessage] });
            resolve();
          },
        });
        return promise;
      },
      isHeard: async () => false,
    },
  });
  return {
    owners,
    conversation,
    waiting,
    edit,
    sent,
    problems,
    foreign,
    unheard,
    quit(isNow: boolean) {
      isQuitting = isNow;
      owners.pump();
    },
    state,
    wait: (text: string, settings = FIRST) =>
      waiting.saveQueue((queue) => queued(queue, waitingMessage(written(text), settings))),
    texts: () =>
      sent.map(({ message }) => message.tokens.map((token) => 'text' in token && token.text).join()),
    queue: () => allQueue(conversation).map(({ text, status }) => `${text} ${status}`),
  };
}

test('what waits is sent one by one, to whom it was written for, whoever looks on', async () => {
  const { wait, sent, texts, queue, edit, waiting, quit } = line();
  edit({ automaticPaused: true });
  wait('a $mv');
  wait('b', { ...FIRST, agentProvider: 'second' });
  await settled();
  assert.deepEqual(texts(), []);
  quit(true);
  edit({ automaticPaused: undefined });
  await settled();
  assert.deepEqual(texts(), []);
  quit(false);
  await settled();
  assert.deepEqual([texts(), queue()], [['a $mv'], ['a $mv sending', 'b queued']]);
  const { message, chosen } = sent[0]!;
  assert.deepEqual(
    [chosen, message.skillId, message.settings],
    [{ provider: 'first', model: 'm1' }, 'mv', FIRST],
  );
  sent[0]!.end();
  await settled();
  // An answered message leaves the queue, so 'a' is gone, and 'b' goes to the provider in its own
  // settings, not to that of the message before.
  assert.deepEqual([sent[1]!.chosen.provider, queue()], ['second', ['b sending']]);

  // What is held is passed over.
  wait('held');
  // Puts aside what is pending at this moment. 'b' is being sent and ends normally, and 'c' comes
  // later, so just 'held' stays behind; its status still reads queued.
  waiting.saveQueue(holdPendingQueue);
  wait('c');
  sent[1]!.end();
  await settled();
  assert.deepEqual([texts().at(-1), queue()], ['c', ['held queued', 'c sending']]);
});

test('what could not be sent stays, and nobody else gets it', async () => {
  const { wait, sent, problems, queue, texts, waiting, conversation, owners, state } = line();
  wait('a', { ...FIRST, agentProvider: 'gone' });
  await settled();
  assert.deepEqual([texts(), queue(), problems], [[], ['a failed'], ['AGENT_QUEUE_MODEL_GONE']]);

  wait('b');
  await settled();
  sent[0]!.end(failure('AGENT_REQUEST_CANCELLED'));
  await settled();
  assert.deepEqual([queue(), problems.length], [['a failed', 'b cancelled'], 1]);

  // Another window was faster: the message keeps its place until that one is done.
  const again = allQueue(conversation)[1]!;
  waiting.retry(again.id, again.revision);
  await settled();
  // Set before the answer fails: 'b' goes back to queued, and without this the owner could send it
  // again at once.
  state.setState({ isElsewhere: true });
  sent[1]!.end(failure('AGENT_CONVERSATION_ELSEWHERE'));
  await settled();
  assert.deepEqual([queue(), sent.length], [['a failed', 'b queued'], 2]);
  state.setState({ isElsewhere: false });
  await settled();
  assert.deepEqual([queue(), sent.length], [['a failed', 'b sending'], 3]);

  // Stopped before anybody had it.
  assert.equal(owners.cancelQueueClaim(conversation), true);
  // The claim is marked cancelled right away, while its answer is still open. The rejection that
  // follows changes nothing, and with no claim left the next cancelling returns false.
  assert.deepEqual(queue(), ['a failed', 'b cancelled']);
  sent[2]!.end(failure('AGENT_REQUEST_CANCELLED'));
  await settled();
  assert.deepEqual(queue(), ['a failed', 'b cancelled']);
  assert.equal(owners.cancelQueueClaim(conversation), false);
});

test('what its user sends by hand goes also while nothing goes by itself', async () => {
  const { wait, sent, texts, queue, edit, waiting, conversation, state, foreign } = line();
  edit({ automaticPaused: true });
  wait('a');
  wait('b');
  const sendNow = async (at: number) => {
    const { id, revision } = allQueue(conversation)[at]!;
    // Counted as not his own, the message would not go by itself; asked for by hand it is sent all
    // the same.
    foreign.add(id);
    await waiting.sendNow(id, revision);
    await settled();
  };
  // 'b' is moved before 'a' and sent despite the pause. 'a' stays queued even after 'b' is
  // answered, as the wish is for one message, not for the whole queue.
  await sendNow(1);
  assert.deepEqual([texts(), queue()], [['b'], ['b sending', 'a queued']]);
  sent[0]!.end();
  await settled();
  assert.deepEqual(queue(), ['a queued']);

  // A request that came along with the project waits for a word of its user, too.
  edit({ automaticPaused: undefined });
  // With the pause lifted, this is what keeps 'a' back: canDispatch refuses what nobody wanted by
  // hand while the stopped request has the way 'at-once'.
  state.setState({ stopped: { requestId: 'r', status: 'running', way: 'at-once' } });
  await settled();
  assert.equal(sent.length, 1);
  await sendNow(0);
  assert.deepEqual(texts(), ['b', 'a']);
});

test('what was sent while another window was at work goes once that is done, though that has put it aside', async () => {
  const { wait, sent, texts, waiting, conversation, owners, state } = line();
  state.setState({ isElsewhere: true });
  for (const text of ['a', 'b', 'c']) wait(text);
  const [a, , c] = allQueue(conversation);
  // The wish for 'a' and 'c' is made while nothing can be sent, and outlasts the holding that
  // follows. 'b' has none.
  for (const { id } of [a!, c!]) owners.sendWanted(conversation, id);
  waiting.saveQueue(holdPendingQueue);
  await settled();
  assert.deepEqual(texts(), []);
  state.setState({ isElsewhere: false });
  await settled();
  assert.deepEqual(texts(), ['a']);

  // Who stops an answer means the others, too.
  owners.cancelQueueClaim(conversation);
  sent[0]!.end(failure('AGENT_REQUEST_CANCELLED'));
  await settled();
  // 'c' was wanted as well and the line is free, yet cancelling the claim has dropped that wish
  // too.
  assert.deepEqual(texts(), ['a']);
});

test('what another window has sent meanwhile is not sent once more', async () => {
  const { wait, texts, queue, edit, conversation } = line();
  // Plays the other window: a refresh takes the front message out of the queue. The owner
  // refreshes before it sends, so it finds 'b' in front instead of 'a'.
  Object.assign(conversation, { refresh: async () => edit({ queue: allQueue(conversation).slice(1) }) });
  edit({ automaticPaused: true });
  wait('a');
  wait('b');
  edit({ automaticPaused: undefined });
  await settled();
  assert.deepEqual([texts(), queue()], [['b'], ['b sending']]);
});

test('a conversation has one owner, on its own canvas', async () => {
  const { owners, conversation, wait, sent, queue } = line();
  const claimed: string[] = [];
  const ports = (name: string) => ({
    sendQueuedOwned: async () => void claimed.push(name),
    isBusy: () => false,
    isFree: async () => true,
    isOwn: async () => true,
  });
  const elsewhere = { projectId: 'film', canvasId: 'second', conversation };
  assert.throws(() => owners.registerQueueOwner(elsewhere, ports('x')), {
    message: 'AGENT_QUEUE_OWNER_MISMATCH',
  });
  const own = { ...elsewhere, canvasId: 'film' };
  const leave = owners.registerQueueOwner(own, ports('older'));
  const refusing = { ...ports('newer'), canDispatch: () => false };
  const leaveNewer = owners.registerQueueOwner(own, refusing);
  // The older one leaves while the newer is registered, which must not remove the newer. That one
  // refuses to dispatch, and nobody steps in for it, not even the owner that line has registered.
  leave();
  wait('a');
  await settled();
  assert.deepEqual([claimed, sent.length], [[], 0]);
  // Nobody looks on any more.
  leaveNewer();
  await settled();
  // The last to leave still sends what waits, and its canDispatch, which would refuse, no longer
  // counts.
  assert.deepEqual([claimed, queue()], [['newer'], []]);
});

test('what came along with a project waits until its user sends it', async () => {
  const { edit, foreign, sent, texts, wait, waiting, conversation } = line();
  // Made by hand rather than through wait, since its id has to be in foreign before the queue
  // holds it.
  const [item] = queued([], waitingMessage(written('a stranger’s'), FIRST));
  foreign.add(item!.id);
  edit({ queue: [item] });
  await settled();
  wait('his own');
  await settled();
  assert.deepEqual(texts(), ['his own']);
  sent[0]!.end();
  await settled();
  const [held] = allQueue(conversation);
  assert.deepEqual([sent.length, held?.manualOnly], [1, true]);
  foreign.clear();
  await waiting.sendNow(held!.id, held!.revision);
  await settled();
  assert.deepEqual(texts(), ['his own', 'a stranger’s']);
});

test('a message is sent, too, when it couldn’t be asked at once whose it is', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { edit, unheard, texts } = line();
  const [item] = queued([], waitingMessage(written('his own'), FIRST));
  unheard.add(item!.id);
  edit({ queue: [item] });
  await setImmediate();
  assert.deepEqual(texts(), []);
  // The first question failed, so the message waited. A second of mocked time sets off the next
  // one, which is answered, and the message goes out.
  t.mock.timers.tick(1000);
  await setImmediate();
  assert.deepEqual(texts(), ['his own']);
});
