/*
 * Drives a composer session against a small in-memory conversation and checks the words in the
 * field beside the draft that is stored. The two differ while messages are under way, since the
 * stored draft also keeps what has departed and isn't settled. The cases cover settling messages,
 * taking in long texts, and taking out references that are gone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import { nodeReference } from '../../../config/contracts/agents/composer-references.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { createComposerSession } from './composer-session.ts';
import type { AgentConversationStore } from './conversation-store.ts';
import { queued, restoreQueuedToComposer } from './message-queue.ts';
import { refusedReferences } from './references/reference-checks.ts';

function writing() {
  const state = createStore<{ conversation: JsonObject }>(() => ({ conversation: {} }));
  const edit = (members: JsonObject) =>
    state.setState(({ conversation }) => ({ conversation: { ...conversation, ...members } }));
  // The cast hides that only state and edit are there. A test that makes the session call anything
  // else on the conversation, such as flush, fails at run time.
  const conversation = { state, edit } as unknown as AgentConversationStore;
  const composer = createComposerSession(conversation, 'project', undefined);
  const write = (text: string) => composer.write([{ id: 'words', type: 'text', text }]);
  const shown = () =>
    composer
      .content()
      .tokens.map((token) => (token.type === 'text' ? token.text : ''))
      .join('');
  return { composer, write, shown, stored: () => state.getState().conversation.draft };
}

test('what is written while a message goes out belongs to the next one, and a window that ends now loses neither', () => {
  const { composer, write, shown, stored } = writing();
  write('first');
  const first = composer.depart();
  assert.equal(shown(), '');
  write('second');
  const second = composer.depart();
  write('third');
  // Both departed messages are still unsettled, so they are stored before the third, one line
  // each.
  assert.equal(stored(), 'first\nsecond\nthird');
  first.settle(true);
  assert.deepEqual([shown(), stored()], ['third', 'second\nthird']);

  second.settle(false);
  assert.equal(shown(), 'second\nthird', 'what was not taken stands before what came after it');
  // Settling again does nothing, because the message has already left the departed list. Otherwise
  // "second" would be put before the field's words twice.
  second.settle(false);
  assert.equal(shown(), 'second\nthird');
  composer.depart().settle(true);
  assert.deepEqual([composer.isBlank(), stored()], [true, undefined]);
});

test('a long text comes whole into the field, from wherever it comes', () => {
  const { composer, write, shown } = writing();
  const [story, more] = ['a'.repeat(30_000), 'b'.repeat(30_000)];
  composer.append(story);
  composer.append(more);
  assert.equal(shown(), `${story}\n\n${more}`);

  const [waiting] = queued([], { text: story });
  write(more);
  // The queued text goes before what the field holds, with a blank line between.
  const { queue: _, ...restored } = restoreQueuedToComposer([waiting!], waiting!.id, 1, composer.content());
  composer.restore(restored);
  assert.equal(shown(), `${story}\n\n${more}`);
});

test('what a message names and is gone is taken out, also of one that was meant for the request at work', () => {
  const { composer, write } = writing();
  const sea = nodeReference('project', 'sea', 'Sea');
  const gone = refusedReferences([{ reference: sea, code: 'REFERENCE_NOT_FOUND' }]);
  // The second failure carries the first only as its cause, so the gone reference must be found
  // through that.
  for (const problem of [gone, failure('AGENT_STEER_REFERENCE_INVALID', {}, { cause: gone })]) {
    write('look');
    composer.addReference(sea);
    composer.reportUnsent(problem);
    assert.deepEqual(composer.content().references, []);
    assert.equal(composer.state.getState().problem?.code, 'REFERENCES_REMOVED');
  }
});
