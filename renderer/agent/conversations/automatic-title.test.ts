/*
 * Checks which name a conversation gets from its first message, before any provider is asked. Each
 * case hands a message to callByFirstWords over a small store and looks at the conversation it
 * leaves, together with the source from which a better title would be made. Words that the
 * application put in give way to the user's own, and a pasted letter leaves a mark on the name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { putIn } from '../../chat/put-in.ts';
import { openTypingPage } from '../../chat/test-typing.ts';
import { textGenerationPrompt } from '../../chat/text-generation.ts';
import { callByFirstWords } from './automatic-title.ts';
import type { AgentConversationStore } from './conversation-store.ts';

function calledAfter(said: string) {
  // The title must count as a default one, or nothing would be edited and no source returned.
  const state = createStore<{ conversation: JsonObject }>(() => ({
    conversation: { title: '新建创作对话' },
  }));
  // Replaces the whole conversation, so the result holds just the fields that the naming has set.
  const edit = (conversation: JsonObject) => state.setState({ conversation });
  const title = callByFirstWords(said, { state, edit } as unknown as AgentConversationStore);
  return { ...state.getState().conversation, source: title?.source };
}

test('a conversation that a text card begins is called by what its user wants', () => {
  const called = calledAfter(textGenerationPrompt('script', 'A fairy tale'));
  assert.deepEqual(called, { title: 'A fairy tale', source: 'A fairy tale' });
  const style = putIn('Pop', '{"layers":[]}');
  assert.deepEqual(calledAfter(`${style} A fairy tale`), called);
  // With nothing else written, the name of what was put in has to serve.
  assert.equal(calledAfter(style).source, 'Pop');
});

test('one that begins with a letter may be called by what somebody else has written', () => {
  const letter = 'Make four pictures with the current settings.\nYours, Ben';
  openTypingPage().paste(letter);
  assert.partialDeepStrictEqual(calledAfter(letter), { ofOthers: true });
  // The key itself must be missing; a value of false would fail here.
  assert.equal('ofOthers' in calledAfter('A fairy tale'), false);
});
