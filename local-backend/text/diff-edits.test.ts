/*
 * Holds the diff planner to its promise that a plan, once applied, gives exactly the new text. One
 * test does so on random pairs of texts, running each plan through the real applier; the other
 * pins the exact anchors for small pairs written by hand. Both print the pair of texts when a
 * comparison of content fails.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyAnchoredDocumentTextEdits } from './anchored-text-edits.ts';
import { planAgentTextDiffEdits } from './diff-edits.ts';

test('the planned edits lead from any text to any other', () => {
  // The fixed seed gives the same texts on each run, so a failing round can be repeated.
  const random = seeded(20_261_223);
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
  // Passages that repeat and overlap, carriage returns, and halves of a character.
  const words = ['a', 'aa', 'ab', 'b\r', 'a b', '\ud83d', '😀'];
  const text = (length: number) => Array.from({ length }, () => pick(words));
  for (let round = 0; round < 3000; round += 1) {
    // At least one word, and no word is empty: the refusal of an empty old text never comes up
    // here.
    const oldLines = text(1 + Math.floor(random() * 12));
    // Three of the six outcomes keep a line; the others drop it, swap it or add one after it. A
    // round may thus leave the text as it was.
    const newLines = oldLines.flatMap((line) =>
      pick([[line], [line], [line], [], [pick(words)], [line, pick(words)]]),
    );
    const [oldText, newText] = [oldLines.join('\n'), newLines.join('\n')];
    const plan = planAgentTextDiffEdits(oldText, newText);
    if (oldText === newText) {
      assert.equal(plan, undefined);
      continue;
    }
    const answer = applyAnchoredDocumentTextEdits(oldText, plan?.edits ?? []);
    assert.equal(answer.content, newText, JSON.stringify([oldText, newText]));
    assert.deepEqual(answer.ok && answer.applied, plan?.applied);
  }
});

test('one edit for each change, held by text that is there', () => {
  // `occurrence` counts from 0: dropping the last of three `same` lines takes the second `\nsame`,
  // which is number 1.
  const cases: [string, string, [exact: string, replacement: string, occurrence: number][] | undefined][] = [
    ['a\nb\nc', 'a\nb\nc\nd', [['c', 'c\nd', 0]]],
    ['a\nb\nc', 'a\nb', [['\nc', '', 0]]],
    ['a\nb\nc', 'a\nc', [['b\n', '', 0]]],
    ['a\nb', 'x\na\nb', [['a', 'x\na', 0]]],
    ['same\nsame\nsame', 'same\nsame', [['\nsame', '', 1]]],
    [
      'a\nm\nb',
      'x\nm\ny',
      [
        ['a', 'x', 0],
        ['b', 'y', 0],
      ],
    ],
    // Nothing to hold on to.
    ['a\n\nc', 'a\n\nX\nc', undefined],
    ['', 'a', undefined],
    ['a', 'a', undefined],
    // One of two changes has nothing to hold on to: a single edit takes both.
    ['a\n\nc', 'x\nm\nc', [['a\n', 'x\nm', 0]]],
    ['a\nm\n\nc', 'x\nm\ny\nc', [['a\nm\n', 'x\nm\ny', 0]]],
  ];
  for (const [oldText, newText, expected] of cases) {
    const edits = planAgentTextDiffEdits(oldText, newText)?.edits;
    assert.deepEqual(
      edits?.map(({ exact, replacement, occurrence }) => [exact, replacement, occurrence]),
      expected,
      JSON.stringify([oldText, newText]),
    );
    assert.deepEqual(
      edits?.map((edit) => edit.annotationId),
      expected?.map((_, index) => `agent-diff-${index}`),
    );
  }
});

function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    // The remainder stays below 2 ** 31, so the quotient stays below 1 and the index in `pick`
    // within its list.
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
}
