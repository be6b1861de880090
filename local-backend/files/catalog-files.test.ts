/*
 * Checks the reading of front matter from a table of headers, the confinement of entries to a
 * catalogue and the parsing of JSON after a byte-order mark. Each row of the table becomes a test
 * of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inside, parseCatalogJson, parseFrontmatter } from './catalog-files.ts';

const HEADERS: [name: string, text: string, fields: Record<string, string>][] = [
  ['no header', 'title: x\n---\n', {}],
  ['a header without an end', '---\ntitle: x\n', {}],
  ['a header after a blank line', '\n---\ntitle: x\n---', {}],
  ['plain and quoted values', '---\r\ntitle: "A: b"\r\nempty:\r\n---\r\n', { title: 'A: b', empty: '' }],
  ['a repeated name keeps its first place', '---\na: 1\nb: 2\na: 3\n----\n', { a: '3', b: '2' }],
  ['lists, comments and indented lines', '---\n- a: 1\n b: 2\n# c: 3\nd: 4\n---\n', { d: '4' }],
  ['a folded block', '---\na: >\n  one\n\n   two\nb: x\n---', { a: 'one two', b: 'x' }],
  ['a literal block', '---\na: |\n  one\n    two\n---', { a: 'one\n  two' }],
  ['another indicator', '---\na: |-\n  one\n---', { a: '|-' }],
];

for (const [name, text, fields] of HEADERS) {
  test(`front matter: ${name}`, () => {
    // Entries are compared as lists because deepEqual on objects ignores the order of keys: a, b,
    // a must give a=3 before b=2.
    assert.deepEqual(Object.entries(parseFrontmatter(text)), Object.entries(fields));
  });
}

test('an entry stays inside its catalogue', () => {
  assert.equal(inside('/catalog', 'a\\b.json'), inside('/catalog', 'a/b.json'));
  // 'a/../x' would still end inside the catalogue, yet it is refused by its form.
  for (const path of ['', '/etc/x', '../x', 'a/../x', 'a//b', '.hidden', 'a\0b']) {
    assert.throws(() => inside('/catalog', path), { message: 'invalid_relative_path' }, path);
  }
});

test('a catalogue file may begin with a byte-order mark', () => {
  assert.deepEqual(parseCatalogJson(Buffer.from('\uFEFF[1]')), [1]);
});
