import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { textGenerationPrompt } from '../../chat/text-generation.ts';
import { callByFirstWords } from './automatic-title.ts';
import type { AgentConversationStore } from './conversation-store.ts';

test('a conversation that a text card begins is called by what its user wants', () => {
  const state = createStore<{ conversation: JsonObject }>(() => ({
    conversation: { title: '新建创作对话' },
  }));
  const edit = (conversation: JsonObject) => state.setState({ conversation });
  const conversation = { state, edit } as unknown as AgentConversationStore;
  const title = callByFirstWords(textGenerationPrompt('script', 'A fairy tale'), conversation);
  assert.deepEqual([state.getState().conversation.title, title?.source], ['A fairy tale', 'A fairy tale']);
});
