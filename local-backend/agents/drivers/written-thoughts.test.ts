/*
 * Plays answers through createWrittenThoughts in pieces of 1, 5 and 1000 characters and checks
 * what ends up as said and as thought. The result must not depend on where a mark is cut in two.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createWrittenThoughts } from './written-thoughts.ts';

/** As somebody hears it who gets it in pieces of this length. */
function heard(text: string, size: number): { said: string; thought: string } {
  const thoughts = createWrittenThoughts();
  const pieces = Array.from({ length: Math.ceil(text.length / size) }, (_, at) =>
    text.slice(at * size, (at + 1) * size),
  );
  let [said, thought] = ['', ''];
  // The pieces are all read before end() is called, which lets go of what was still held back,
  // such as a lone '<'.
  for (const event of [...pieces.flatMap(thoughts.read), ...thoughts.end()]) {
    // A replacement discards what was said so far: 'Let me see.' is first heard as answer and
    // withdrawn when the lone closing mark arrives.
    if (event.type === 'assistant.reasoning.delta') thought += event.text;
    else said = event.type === 'assistant.replaced' ? event.text : said + event.text;
  }
  return { said, thought: thought.trim() };
}

test('what a model writes of its thoughts is told as such, and the rest as its answer', () => {
  const cases: [text: string, said: string, thought?: string][] = [
    ['<think>\nHm, two.\n</think>\n\n{"kind":"final"}', '{"kind":"final"}', 'Hm, two.'],
    ['\n<Thinking>a</Thinking><think>b</think>c', 'c', 'ab'],
    // Its template has begun them.
    ['Let me see.\n</think>\n\nTwo boats.', 'Two boats.', 'Let me see.'],
    ['<think>never said', '', 'never said'],
    [' <table> is no thought', ' <table> is no thought'],
    [
      'Write it like this:\n<think>\nhm\n</think>\nand go on.',
      'Write it like this:\n<think>\nhm\n</think>\nand go on.',
    ],
    ['The mark `</think>` ends it.', 'The mark `</think>` ends it.'],
    ['1 <', '1 <'],
    ['<', '<'],
  ];
  for (const [text, said, thought = ''] of cases) {
    for (const size of [1, 5, 1000])
      assert.deepEqual(heard(text, size), { said, thought }, `${size}: ${text}`);
  }
});
