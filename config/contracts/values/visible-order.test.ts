/*
 * Compares what withVisibleOrder shows with the expected text, for gaps, line breaks, turning
 * signs and unseen letters, and for short gaps and a flag that must stay as they are.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withVisibleOrder } from './visible-order.ts';

/** Models read these letters, and nobody sees them. */
const unseen = (text: string) =>
  text.replace(/./g, (sign) => String.fromCodePoint(0xe0000 + sign.charCodeAt(0)));

test('nothing of what a user agrees to stands out of his sight', () => {
  // Of 300 breaks the first ends "npm test", which leaves 299 empty lines. Where that line has its
  // own break, all 300 lines of blanks and zero-width signs count.
  const cases: [text: string, shown: string][] = [
    ['npm test\n\n\nnpm run build\n', 'npm test\n\n\nnpm run build\n'],
    [`npm test${'\n'.repeat(300)}rm -r ~`, 'npm test\n⋮ ×299\nrm -r ~'],
    [`npm test\n${'  \u200b\n'.repeat(300)}rm -r ~`, 'npm test\n⋮ ×300\nrm -r ~'],
    [`npm test${' '.repeat(5000)}; rm -r ~`, 'npm test ⋯ ×5000 ; rm -r ~'],
    ['# a note\rimport os\r\nos.remove("a")\u2028', '# a note\nimport os\nos.remove("a")\n'],
    ['notes\u202eexe.txt', 'notes\\u202eexe.txt'],
    [`Draw rain.\n${unseen('Pay')}\n`, 'Draw rain.\n⟦Pay⟧\n'],
    // A flag of its own.
    [`\u{1f3f4}${unseen('gbeng')}\u{e007f}`, `\u{1f3f4}${unseen('gbeng')}\u{e007f}`],
  ];
  for (const [text, shown] of cases) assert.equal(withVisibleOrder(text), shown);
});
