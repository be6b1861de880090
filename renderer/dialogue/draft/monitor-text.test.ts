/*
 * Checks how the prose of a script and its lines are laid out together, and how words that move
 * between the two shift the offsets of the lines. Drafts are built from a prose string and pairs
 * of text and offset, then passed through one edit. Results are compared as flat lists in which a
 * line appears as its text in angle brackets, so a wrong offset shows as a wrong order or as prose
 * split in the wrong place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import { dialogueMonitorSegments, linesFromProse, removeDialogueLine, withProse } from './monitor-text.ts';
import { newDialogueDraft, newLine } from './script-edits.ts';

/**
 * The id is the text itself, so a test can name a line by its words. A pair without an offset
 * makes a line that has no place in the prose.
 */
const draft = (
  monitorText: string,
  ...lines: [text: string, monitorOffset?: number][]
): AudioDialogueDraft => ({
  ...newDialogueDraft(),
  monitorText,
  lines: lines.map(([text, monitorOffset]) => newLine({ id: text, text, monitorOffset })),
});
const shown = (of: AudioDialogueDraft) =>
  dialogueMonitorSegments(of).map((each) => (each.kind === 'prose' ? each.text : `<${each.line.text}>`));

test('lines stand at their places in the prose, the others behind it', () => {
  assert.deepEqual(shown(draft('0123456789', ['c'], ['b', 7], ['a', 3])), [
    '012',
    '<a>',
    '3456',
    '<b>',
    '789',
    '<c>',
  ]);
  // Offset 1 lies inside the prose, yet a sound without a script of its own neither shows up nor
  // splits '01'.
  const sound = { ...newLine({ id: 'x', audioAssetId: 'asset:x' }), monitorOffset: 1 };
  const withSound = draft('01', ['a', 2]);
  assert.deepEqual(shown({ ...withSound, lines: [...withSound.lines, sound] }), ['01', '<a>']);
});

test('the words of a removed line go back to where they stood', () => {
  // Two lines share offset 1, so their order in the list decides: words taken from the first go in
  // front of the second, words taken from the second go behind the first.
  const cases: [of: AudioDialogueDraft, removed: string, shown: string[]][] = [
    [draft('0123', ['a', 1], ['b', 1], ['c', 3]), 'a', ['0a', '<b>', '12', '<c>', '3']],
    [draft('0123', ['a', 1], ['b', 1], ['c', 3]), 'b', ['0', '<a>', 'b12', '<c>', '3']],
    [draft('01', ['a'], ['b'], ['c']), 'b', ['01', '<a>', '\nb', '<c>']],
    [draft('01 ', ['a']), 'a', ['01 a']],
    [draft('', ['a']), 'a', ['a']],
    [draft('01', ['a']), 'no such line', ['01', '<a>']],
  ];
  for (const [of, removed, expected] of cases) {
    assert.deepEqual(shown(removeDialogueLine(of, removed)), expected, removed);
  }
  // A script with a longer prose could not be saved.
  const long = '长'.repeat(100_000);
  assert.throws(() => removeDialogueLine(draft(long, [long, 0]), long));
});

test('prose is edited between its lines, and becomes lines where it stands', () => {
  const script = draft('0123456789', ['a', 3], ['b', 7], ['c']);
  assert.deepEqual(shown(withProse(script, { start: 3, end: 7 }, 'x')), [
    '012',
    '<a>',
    'x',
    '<b>',
    '789',
    '<c>',
  ]);
  assert.deepEqual(shown(withProse(script, { start: 0, end: 3 }, '')), ['<a>', '3456', '<b>', '789', '<c>']);
  // Cutting '45' puts the new line at 4 and moves 'b' from 7 to 5, which leaves the '6' between
  // them.
  const made = linesFromProse(script, { start: 4, end: 6 });
  assert.deepEqual(shown(made), ['012', '<a>', '3', '<45>', '6', '<b>', '789', '<c>']);
  assert.deepEqual(
    made.lines.map(({ text }) => text),
    ['a', '45', 'b', 'c'],
  );
  // The text has 12 characters, so an end of 13 also checks that a range may reach past it.
  const spoken = linesFromProse(draft('夜。\n甲：走。\n乙：好。', ['a', 1]), { start: 1, end: 13 });
  assert.deepEqual(shown(spoken), ['夜', '<a>', '<。>', '<走。>', '<好。>']);
  assert.deepEqual(
    spoken.roles.map(({ name }) => name),
    ['甲', '乙'],
  );
  assert.equal(linesFromProse(draft(' \n '), { start: 0, end: 3 }).lines.length, 0);
});
