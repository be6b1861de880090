/*
 * Builds archive listings as text and checks which ones inventoryFromListing accepts and with what
 * code it refuses the rest. Extra blocks are put behind a complete set of required files, so a
 * refusal comes from the block under test and not from a missing file. The last check leaves out
 * one required file to provoke just that refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { requiredWindowsRuntimeFiles } from '../runtime-layout.ts';
import { inventoryFromListing } from './payload-listing.ts';

const block = (fields: Record<string, string | number>) =>
  Object.entries(fields)
    .map(([name, value]) => `${name} = ${value}`)
    .join('\r\n');
const file = (path: string, more: Record<string, string | number> = {}) =>
  block({ Path: path, Size: 1, Attributes: 'A_ -rw-r--r--', ...more });
const sound = requiredWindowsRuntimeFiles.map((path) => file(path.replaceAll('/', '\\')));
const listed = (...blocks: string[]) => inventoryFromListing([...sound, ...blocks, ''].join('\r\n\r\n'));

test('the files of an archive are known before they come out; a person’s own are left', () => {
  const inventory = listed(
    block({ Path: 'resources', Size: 0, Folder: '+' }),
    file('models/huge.bin', { Size: 30 * 2 ** 30 }),
    file('resources/本地.txt', { Size: 7 }),
  );
  // Only the text file adds to the required ones. The folder is skipped, and so is the 30 GiB
  // model, which would otherwise break the 12 GiB limit.
  assert.equal(inventory.size, requiredWindowsRuntimeFiles.length + 1);
  assert.equal(inventory.get('resources/本地.txt'), 7);
});

test('what Windows would read as something else never comes out', () => {
  const path = 'UPDATE_RUNTIME_PATH_INVALID';
  const link = 'UPDATE_RUNTIME_LINK_DENIED';
  // Each case is the expected code followed by the blocks that cause it. The collision needs two,
  // as the names differ only in case.
  const cases: [string, ...string[]][] = [
    ...[
      '../x',
      'a//b',
      '/x',
      'c:/x',
      'a/aux.json',
      'a/COM¹',
      'NUL',
      'a/b.',
      'a/b ',
      'a/./b',
      'a/b:stream',
    ].map((name): [string, string] => [path, file(name)]),
    [link, file('a', { 'Symbolic Link': 'b' })],
    [link, file('a', { 'Hard Link': 'b' })],
    [link, file('a', { Attributes: 'A_ lrwxrwxrwx' })],
    ['UPDATE_RUNTIME_PATH_COLLISION', file('Resources/a.txt'), file('resources/A.TXT')],
    ['UPDATE_RUNTIME_TOO_LARGE', file('resources/a', { Size: 13 * 2 ** 30 })],
    ['UPDATE_RUNTIME_LISTING_INVALID', file('a', { Size: '' })],
    ['UPDATE_RUNTIME_LISTING_INVALID', 'Path: a'],
  ];
  for (const [code, ...blocks] of cases) {
    assert.throws(() => listed(...blocks), { code }, blocks.join('; '));
  }
  assert.throws(() => inventoryFromListing(sound.slice(1).join('\n\n')), {
    code: 'UPDATE_RUNTIME_CONTENT_INCOMPLETE',
  });
});
