/*
 * Checks that a table document comes back unchanged from its own JSON, and that parsing mends row
 * heights and filters where it can. Input without the basic shape must throw, with the message or
 * error type listed beside it. The small parse helper fills in a valid empty document, so a test
 * names just the fields that it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createEmptyDocument,
  newTablePath,
  parseTableDocument,
  serializeTableDocument,
} from './table-document.ts';

function parse(more: object) {
  return parseTableDocument(JSON.stringify({ version: 1, columns: [], rows: [], ...more }));
}

test('a new table survives its file', () => {
  const document = createEmptyDocument();
  assert.match(document.columns[0]!.id, /^col_[0-9a-z]{8}$/);
  assert.deepEqual(parseTableDocument(serializeTableDocument(document)), document);
  assert.match(newTablePath(), /^\.vesk\/tables\/[0-9a-z]{12}\.vesktable$/);
});

test('row heights are brought into bounds, or dropped', () => {
  // In order: 12 is raised to 28, 900 is lowered to 600, 33.6 is rounded to 34, the text '40'
  // loses its key, 28 stays, and null stays null.
  const rows = [12, 900, 33.6, '40', 28, null].map((height) => ({ id: 'r', cells: {}, height }));
  const heights = parse({ rows, rowHeight: 'huge' }).rows.map((row) =>
    'height' in row ? row.height : 'none',
  );
  assert.deepEqual(heights, [28, 600, 34, 'none', 28, null]);
});

test('filters of both ages are read', () => {
  const old = parse({ filter: { columnId: 'c', op: 'is', value: 1 } }).filter!;
  // The id is random, so its prefix is checked here and the id itself is copied into the expected
  // value.
  assert.match(old.conditions[0]!.id, /^cond_/);
  assert.deepEqual(old, {
    match: 'any',
    conditions: [{ id: old.conditions[0]!.id, columnId: 'c', op: 'is', value: 1 }],
  });
  assert.equal(parse({ filter: { columnId: 'c' } }).filter, undefined);
  assert.equal(parse({ filter: { match: 'all', conditions: [] } }).filter, undefined);
  const conditions = [{ id: 'k', columnId: 'c', op: 'is', value: 'x' }];
  // A match other than 'all' is read as 'any'.
  assert.deepEqual(parse({ filter: { match: 'none', conditions } }).filter, { match: 'any', conditions });
});

test('what is no table document is refused', () => {
  // An array gets past the object check and is refused for its missing version.
  const cases: [string, RegExp | typeof TypeError][] = [
    ['null', /^Error: Invalid table document: not an object$/],
    ['[]', /^Error: Unsupported table document version: undefined$/],
    ['{"version":2}', /^Error: Unsupported table document version: 2$/],
    ['{"version":1,"columns":[]}', /^Error: Invalid table document: columns\/rows must be arrays$/],
    ['{"version":1,"columns":[],"rows":[5]}', TypeError],
    ['{', SyntaxError],
  ];
  for (const [text, error] of cases) assert.throws(() => parseTableDocument(text), error);
});
