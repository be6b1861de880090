/*
 * Checks which memories fit into a byte budget and how they are written for the model. Entries of
 * a given body length go through `persistentMemoryContext`, and the names read back from its text
 * show what was taken, in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MemoryEntry } from '../../settings/memory-entry.ts';
import { persistentMemoryContext } from './memory-context.ts';

const entry = (name: string, length: number, members: Partial<MemoryEntry> = {}): MemoryEntry => ({
  id: name,
  scope: 'project',
  name,
  description: 'about ink',
  body: 'x'.repeat(length),
  updatedAt: 0,
  ...members,
});
const told = (entries: readonly MemoryEntry[], settings: object = { contextLengthOverride: 8000 }) =>
  persistentMemoryContext(entries, { projectId: 'film', query: 'ink', settings });
const named = (text: string) => [...text.matchAll(/\] (\w+):/g)].map(([, name]) => name);

test('what is remembered is told as far as there is room for it', () => {
  assert.equal(told([]), '');
  assert.equal(told([entry('a', 9000)]), '');
  const [large, small, next, last] = [
    entry('large', 9000, { updatedAt: 4 }),
    entry('small', 500, { updatedAt: 3 }),
    entry('next', 1800, { updatedAt: 2 }),
    entry('last', 10, { updatedAt: 1 }),
  ];
  const all = [large!, small!, next!, last!];
  // 8000 gives the least budget, 2000 bytes: `large` is skipped, `small` fits, `next` would exceed
  // it and ends the list, so `last` is left out too.
  assert.deepEqual(named(told(all)), ['small']);
  assert.deepEqual(named(told(all, { memoryCompactionEnabled: false })), ['large', 'small', 'next', 'last']);
  // `a` has no kind and counts as a preference, so it ranks before the fact.
  const text = told([entry('a', 1), entry('b', 1, { scope: 'user', kind: 'fact' })]);
  assert.match(text, /- \[project:film\/preference\] a: about ink\nx\n- \[user\/fact\] b: /);
});
