// How a model asks the user for a decision. A request that is taken to a verified answer waits for it; elsewhere it is asked in
// plain words.
import { flag, list, optional, textUpTo } from '../../../config/contracts/schema.ts';
import { QUESTION_METHOD } from '../controller/questions.ts';
import { reading } from './method-rows.ts';

export const questionMethod = reading({
  method: QUESTION_METHOD,
  description:
    'Ask the user for a decision that changes the result and that nobody else can make. Call it by itself, with one question and up to 8 short options; the answer comes back as the result.',
  parameters: {
    question: textUpTo(1000, 1),
    options: optional(list(textUpTo(160, 1), 0, 8)),
    multiple: optional(flag),
  },
  read: () => ({
    answered: false,
    instruction: 'Ask in your answer. The user replies with the next message.',
  }),
});
