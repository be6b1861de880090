// How a model asks the user for a decision. A request that is taken to a verified answer waits for it; elsewhere it is asked in
// plain words.
import { QUESTION_METHOD } from '../controller/questions.ts';
import type { AgentMethod } from './agent-method.ts';
import { ownMethod } from './method-rows.ts';

const TEXT = { type: 'string', minLength: 1 };

export const questionMethod: AgentMethod = ownMethod({
  method: QUESTION_METHOD,
  description:
    'Ask the user for a decision that changes the result and that nobody else can make. Call it by itself, with one question and up to 8 short options; the answer comes back as the result.',
  inputSchema: {
    type: 'object',
    properties: {
      question: { ...TEXT, maxLength: 1000 },
      options: { type: 'array', maxItems: 8, items: { ...TEXT, maxLength: 160 } },
      multiple: { type: 'boolean' },
    },
    required: ['question'],
    additionalProperties: false,
  },
  execute: async () => ({
    data: { answered: false, instruction: 'Ask in your answer. The user replies with the next message.' },
  }),
});
