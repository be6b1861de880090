/*
 * Builds a conversation from a count alone, the same on every call: even places hold a user's
 * question, odd ones a completed answer. The answers go through the Markdown shapes in turn, so
 * place 3 gets the numbered list and place 9 starts over.
 */
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';

const SHAPES = [
  'It is there now, **to the left** of the harbour.',
  'Three ways lead there:\n\n1. wait for the fog\n2. begin at night\n3. leave the boat out',
  '| Shot | Length |\n| --- | --- |\n| Harbour | 4 s |\n| Boat | 6 s |\n\nSay which one you like.',
  '```js\nconst shots = ["harbour", "boat"];\n```\n\nThat is all it takes.',
];

/** Questions and answers by turns. */
export const recordedTurns = (count: number): AgentChatMessage[] =>
  Array.from({ length: count }, (_, at) => ({
    id: `turn_${at}`,
    createdAt: 1_700_000_000_000 + at,
    ...(at % 2 === 0
      ? { role: 'user', text: `Question ${at / 2}: how does the scene begin?` }
      : { role: 'assistant', status: 'completed', text: SHAPES[(at >> 1) % SHAPES.length]! }),
  }));
