/*
 * Checks the order and the flags that `mergeKeyedList` gives for small lists written as strings,
 * one letter per item. Each result is folded back into a string, so a case reads as before, after
 * and expected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergeKeyedList } from './keyed-list.ts';

/**
 * 'AC' becomes two items with the keys A and C.
 */
const list = (keys: string) => [...keys].map((key) => ({ key }));

test('leaving items keep their place before the next one that stays', () => {
  // Lower case leaves, + enters.
  const cases: [rendered: string, items: string, expected: string][] = [
    ['ABC', 'ABC', 'ABC'],
    ['ABC', 'AC', 'AbC'],
    ['ABCD', 'D', 'abcD'],
    ['ABC', 'A', 'Abc'],
    ['ABC', 'CA', 'bCA'],
    ['AB', 'XB', 'X+aB'],
    ['', 'A', 'A+'],
  ];
  for (const [rendered, items, expected] of cases) {
    const merged = mergeKeyedList(list(rendered), list(items), new Map());
    const shown = merged.map(({ value, open, entering }) =>
      open ? value.key + (entering ? '+' : '') : value.key.toLowerCase(),
    );
    assert.equal(shown.join(''), expected, `${rendered} to ${items}`);
  }
});
