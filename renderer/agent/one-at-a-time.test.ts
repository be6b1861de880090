/*
 * Runs createOneAtATime on a real store and the real conversation lock, with its other
 * collaborators reduced to stubs. The tests look at the moments where taking a turn and asking
 * whether the conversation is free meet: right after a request ends, and while a look is still
 * under way.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import { lockOfConversation } from './conversations/conversation-lock.ts';
import { type AgentServiceState, createOneAtATime } from './one-at-a-time.ts';

function conversation(name: string) {
  const state = createStore<AgentServiceState>(() => ({
    isAnswering: false,
    isPreparing: false,
    isElsewhere: false,
    hasUnfinished: false,
    activities: [],
  }));
  const turns = createOneAtATime({
    state,
    conversation: { flush: async () => {} },
    lock: lockOfConversation('project', name),
    forsaken: { settle: async () => true, hasUnfinished: () => false, held: () => undefined },
    stoppedRequests: { offer: async () => undefined },
  });
  return { state, turns };
}

test('whoever hears that a request is over can take the conversation at once', async () => {
  const { state, turns } = conversation('over');
  const next = Promise.withResolvers<boolean>();
  // The listener runs inside the setState that ends atWork, so isFree is asked at that very
  // moment. It can answer true because the lock was released and the running request cleared
  // before that state was set.
  state.subscribe(({ isAnswering }, before) => {
    if (before.isAnswering && !isAnswering) next.resolve(turns.isFree());
  });
  await turns.atWork(async () => {});
  assert.equal(await next.promise, true);
  assert.equal(state.getState().isElsewhere, false);
});

test('a look whether the conversation is free keeps no message of the same window out', async () => {
  const { state, turns } = conversation('looked at');
  // Left without await, so the look is still busy with the lock when atWork begins. atWork waits
  // for it first; otherwise it could find the lock taken by its own window and fail as if another
  // one answered.
  const isFree = turns.isFree();
  let isDone = false;
  await turns.atWork(async () => {
    isDone = true;
  });
  await isFree;
  assert.deepEqual([isDone, state.getState().isElsewhere], [true, false]);
});
