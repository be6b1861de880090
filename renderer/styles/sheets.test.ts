/*
 * Searches the renderer's style sheets for :has() without a simple selector directly before it.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

const renderer = join(import.meta.dirname, '..');

test('no style asks every element what it holds: each card that comes would take many times as long', () => {
  const sheets = globSync('**/*.css', { cwd: renderer });
  // Comments are cut first; .card:has(img) passes, while .list :has(img) is caught.
  const bare = sheets.filter((sheet) =>
    /(?:^|[\s*>+~,}]):has\(/.test(
      readFileSync(join(renderer, sheet), 'utf8').replaceAll(/\/\*.*?\*\//gs, ''),
    ),
  );
  // Guards against a glob that finds too little.
  assert.ok(sheets.length > 50);
  assert.deepEqual(bare, []);
});
