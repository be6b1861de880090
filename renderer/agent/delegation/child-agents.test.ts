/*
 * Checks the helpers of createChildAgents with executors that the test controls, and the wording
 * showChild gives a failure. A promise holds an executor back, so the test can send messages or
 * reach the limit while helpers are at work, then lets it go and waits for the end. Helpers start
 * in a microtask, so what follows delegate without an await happens before they run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import { type ChildHandle, createChildAgents } from './child-agents.ts';
import { showChild } from './shown-children.ts';

const owner = { projectId: 'film', threadKey: 'chat' };
const work = { role: 'Reader', goal: 'Look' };

test('a helper takes messages until it has ended, and each ending is told apart', async () => {
  let guards = 0;
  const children = createChildAgents(() => {
    guards += 1;
    return () => {
      guards -= 1;
    };
  });
  const handles: ChildHandle[] = [];
  const { promise: go, resolve } = Promise.withResolvers<void>();
  const { id, status } = children.delegate(owner, work, async (child) => {
    handles.push(child);
    await go;
    // The first call empties the messages; the second, with isLast and none left, ends the
    // listening. ' more ' comes out as 'more'.
    return [...child.takeMessages(), ...child.takeMessages(true)].join();
  });
  assert.deepEqual([status, guards], ['running', 1]);
  assert.deepEqual(children.send(owner, id, ' more '), { id, queued: 1 });
  assert.throws(() => children.send({ ...owner, threadKey: 'other' }, id, 'more'), {
    message: 'CHILD_AGENT_NOT_FOUND',
  });
  // A wait of 0 ms runs out before the helper ends and gives its present state instead of failing.
  assert.equal((await children.wait(owner, id, 0)).status, 'running');
  resolve();
  assert.equal((await children.wait(owner, id, undefined)).result, 'more');
  assert.throws(() => children.send(owner, id, 'late'), { message: 'CHILD_AGENT_NOT_RUNNING' });

  let began = false;
  const unbegun = children.delegate(owner, work, async () => {
    began = true;
    return '';
  });
  // No await lies between delegate and cancel, so the executor is not called and began stays
  // false.
  children.cancel(owner, unbegun.id);
  assert.equal((await children.wait(owner, unbegun.id, undefined)).status, 'cancelled');
  const broken = children.delegate(owner, work, () => Promise.reject(new Error('no line')));
  const { status: end, error } = await children.wait(owner, broken.id, undefined);
  // The guards are back at 0: the completed, the cancelled and the failed helper have each given
  // up theirs.
  assert.deepEqual([began, end, error, guards], [false, 'failed', 'no line', 0]);
});

test('a conversation has four helpers at work at most, and the next once one is done', async () => {
  const children = createChildAgents(() => () => {});
  const { promise: go, resolve } = Promise.withResolvers<string>();
  const started = Array.from({ length: 4 }, () => children.delegate(owner, work, () => go));
  assert.throws(() => children.delegate(owner, work, () => go), { code: 'CHILD_AGENT_LIMIT' });
  // The limit is counted by conversation, so a full 'chat' does not keep 'other' from starting
  // one.
  children.delegate({ ...owner, threadKey: 'other' }, work, () => go);
  resolve('Done');
  await children.wait(owner, started[0]!.id, undefined);
  assert.equal(children.delegate(owner, work, () => go).status, 'running');
});

test('why a helper has stopped is told in a sentence', () => {
  const told: string[] = [];
  const conversation = {
    state: { getState: () => ({ conversation: { messages: [] } }) },
    appendMessage: ({ text }: { text: string }) => void told.push(text),
  } as unknown as AgentConversationStore;
  const child = { id: 'one', owner: { projectId: 'film', threadKey: 'chat' }, role: 'Reader', goal: 'Read' };
  // The code is replaced by a sentence, while text that already is one passes unchanged.
  for (const text of ['AGENT_ROLE_STEP_LIMIT', 'The model is busy.']) {
    const events = [{ type: 'failed', text, sequence: 1, at: 1 }];
    showChild(conversation, { ...child, status: 'failed', events });
  }
  assert.deepEqual(told, [
    '这个请求的步骤已用完。已完成的操作会保留，可以发送消息继续。',
    'The model is busy.',
  ]);
});
