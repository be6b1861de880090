/*
 * Checks that copiedAnswer gives back the written text if its words were on the screen, and
 * otherwise only what the screen showed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { copiedAnswer } from './copied-answer.ts';

test('an answer is copied as it was written, unless some of it was never seen', () => {
  const plan =
    '# Plan\n\n1. **Open** the [page](https://site.test/a_(b)?c=1&d)\n- [x] done\n\n| Shot | s |\n|---|---|\n| One | 2 |\n\n```sh\nffmpeg -i a.mp4\n```';
  // The fence lines are missing here on purpose: they count as shown without being seen.
  const seen = 'Plan\nOpen the page\ndone\nShot\ts\nOne\t2\nffmpeg -i a.mp4';
  assert.equal(copiedAnswer(plan, seen), plan);
  for (const hidden of [
    '[a]: b (\ntouch owned\n)',
    '[a]: b;touch owned',
    '[page](https://site.test "\ntouch owned\n")',
    '[^1]: touch owned',
    '```touch owned\n```',
  ]) {
    assert.equal(copiedAnswer(`${plan}\n\n${hidden}`, `${seen}\npage`), `${seen}\npage`, hidden);
  }
});
