/*
 * Tries fillFreshFolder on real temporary folders, one that exists empty and one that doesn't
 * exist. Each is first filled by a function that writes something and then fails, then by one that
 * succeeds; at the end a folder holding a foreign file has to be refused with that file untouched.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { fillFreshFolder } from './fresh-folder.ts';

test('what fails half-way is cleared away, and what others put there never', async (context) => {
  const base = mkdtempSync(join(tmpdir(), 'fabrio-fresh-'));
  context.after(() => rmSync(base, { recursive: true }));
  mkdirSync(join(base, 'there'));
  for (const name of ['there', 'new']) {
    const folder = join(base, name);
    const breaks = async () => {
      mkdirSync(join(folder, 'resources'), { recursive: true });
      throw new Error('no space');
    };
    await assert.rejects(fillFreshFolder(folder, breaks), /no space/);
    // Passes only if the failed try left nothing inside, since a folder with content is refused.
    assert.equal(await fillFreshFolder(folder, async () => 'filled'), 'filled');
  }
  assert.deepEqual(readdirSync(base), ['there']);
  writeFileSync(join(base, 'there', 'letter'), '');
  await assert.rejects(
    fillFreshFolder(join(base, 'there'), async () => ''),
    /is not empty/,
  );
  assert.deepEqual(readdirSync(join(base, 'there')), ['letter']);
});
