/*
 * Reads the real files of the bundled skill from disk, so a card whose recipe is empty or whose
 * editable drawing is refused fails here, before anyone opens it.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readMotionParameterFile } from './motion-parameter-file.ts';

test('the motion styles that come along can be shown and changed', () => {
  const folder = join(import.meta.dirname, '../../../skills/fabrio-code-animation');
  const read = (path: string) => JSON.parse(readFileSync(join(folder, path), 'utf8'));
  const { cards } = read('resources.json');
  assert.ok(cards.length > 0);
  for (const { recipePath, editablePath } of cards) {
    assert.ok(readFileSync(join(folder, recipePath), 'utf8').length > 0);
    const given = read(editablePath);
    // Reading throws on any fault; the count adds that no layer was lost.
    assert.deepEqual(readMotionParameterFile(given).scene.layers.length, given.scene.layers.length);
  }
});
