/*
 * Feeds a sample answer to grownText one character at a time and draws every state to static HTML,
 * as a page would while the answer streams in. Each step gets the state of the step before, so
 * finished blocks can be compared and the drawn words searched for bare Markdown marks. The last
 * state must draw exactly as the whole text does in one go. The other two tests look at a replaced
 * text and at the plain words that newestWords lets through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { type GrowingText, grownText, newestWords } from './growing-text.ts';
import { steadyBlock } from './steady-block.ts';

const ANSWER = `# A plan for the film

Three shots, **each with its own light**, and one *slow* cut. See [the notes](https://example.com/a_b) or \`canvas\`.
Costs 3 * 4 = 12 hours.

1. **Harbour** at dawn
2. The boat

   It leaves without a word.

3. Night

| Shot | Length | Sound |
| --- | ---: | --- |
| Harbour | 4 s | gulls |
| Boat | 6 s | ~~wind~~ |

\`\`\`js
const shots = ['a', '*b*'];

// | no | table |
\`\`\`

- one
- two

![the harbour](https://example.com/a.png) Done.`;

/**
 * Line breaks between elements go, since blocks that are drawn one by one and joined have none
 * between them. Link tags are dropped because React can add preload hints for images to the
 * markup.
 */
const drawn = (text: string): string =>
  renderToStaticMarkup(createElement(Markdown, { remarkPlugins: [remarkGfm] }, text)).replaceAll(
    /\n|<link [^>]*>/g,
    '',
  );

const shown = (grown: GrowingText): string =>
  [...grown.finished, steadyBlock(grown.text.slice(grown.openAt))].map(drawn).join('');

/**
 * Code blocks go first: the stars and strokes in them are meant to be seen. Tags become spaces so
 * that words of neighbouring elements don't run together.
 */
const wordsIn = (html: string): string =>
  html
    .replaceAll(/<pre>.*?<\/pre>/g, '')
    .replaceAll(/<[^>]*>/g, ' ')
    .trim();

test('an answer grows without a mark in sight, and ends as the whole text is drawn', () => {
  let grown: GrowingText | undefined;
  let headings = '';
  for (let end = 1; end <= ANSWER.length; end += 1) {
    const before = grown;
    grown = grownText(grown, ANSWER.slice(0, end));
    before?.finished.forEach((block, at) => {
      assert.equal(grown!.finished[at], block);
    });
    const html = shown(grown);
    const words = wordsIn(html);
    assert.doesNotMatch(
      words,
      /\*\*|`|\||\]|~|#|---|^\d\.$/,
      `after ${JSON.stringify(ANSWER.slice(end - 40, end))}`,
    );
    // A paragraph never turns into a heading, as one does above a line of strokes.
    headings = html.replaceAll(/<h1>.*?<\/h1>/g, '');
    assert.doesNotMatch(headings, /<h\d/);
  }
  assert.equal(shown(grown!), drawn(ANSWER));
  // Without this the loop would also pass if everything stayed in the open block.
  assert.ok(grown!.finished.length > 5);
});

test('a text that was replaced is read from its beginning', () => {
  const first = grownText(undefined, 'One\n\nTwo\n\nThree');
  // A finished block keeps its empty line, so the lengths add up: the open block, Three, begins at
  // 10.
  assert.deepEqual(first.finished, ['One\n\n', 'Two\n\n']);
  assert.deepEqual(grownText(first, 'Another\n\nTwo').finished, ['Another\n\n']);
});

test('plain words are shown before they are read', () => {
  const cases: [read: string, now: string, words: string][] = [
    ['A boat', 'A boat leaves', ' leaves'],
    ['A boat ', 'A boat leaves', ' leaves'],
    ['船离开', '船离开了港口。', '了港口。'],
    ['A boat', 'A boat leaves **the', ' leaves '],
    ['A boat', 'A boat leaves\n2', ' leaves'],
    ['A boat', 'A boat\n\nNight', ''],
    ['A boat', 'Another', ''],
  ];
  for (const [read, now, words] of cases) assert.equal(newestWords(read, now), words);
});
