/*
 * Follows a growing list of told texts, latest last, to see when the whole text, its message part
 * or nothing is added.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newSystemText, systemText } from './system-text.ts';

test('rules are said once, and again only where others were said meanwhile', () => {
  const first = systemText('Rules', 'Canvas 1');
  assert.equal(newSystemText([], first), first);
  assert.equal(newSystemText([first], first), undefined);
  const second = newSystemText([first], systemText('Rules', 'Canvas 2'))!;
  assert.match(second, /^\[.*\]\nCanvas 2$/);
  assert.equal(newSystemText([first, second], systemText('Rules', 'Canvas 2')), undefined);
  // Only the latest message part is compared, so Canvas 1 is said again.
  assert.match(newSystemText([first, second], first)!, /^\[.*\]\nCanvas 1$/);
  const other = systemText('Other rules', 'Canvas 2');
  assert.equal(newSystemText([first, second], other), other);
  // The other rules told in between force the whole text, though first was told before.
  assert.equal(newSystemText([first, other], first), first);
  assert.equal(newSystemText(['Rules of a task'], first), first);
  assert.equal(newSystemText([first], ''), undefined);
});
