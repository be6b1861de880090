/*
 * Picks and reads real files in a temporary folder, since the checks rest on what the file system
 * says of links, sizes and inodes. A page is played by openPage, whose own events let the test
 * make it leave and which notes what it is lent. The steps build on one another: film is picked
 * once, read, then replaced twice at the same path, so their order matters.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createEvents } from '../runtime/events.ts';
import type { PageEvents } from '../runtime/page.ts';
import { createPickedFiles } from './picked-files.ts';

/** A page that is lent files, and can be loaded anew. */
function openPage() {
  const { on, emit } = createEvents<PageEvents>();
  const lent: string[] = [];
  return {
    on,
    lent,
    lendFile: async (path: string) => lent.push(path),
    reload: () => emit('left', undefined),
  };
}

test('only the page whose user picked a file reads it, and only that file', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-picked-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = (name: string, content = 'film') => {
    writeFileSync(join(folder, name), content);
    return join(folder, name);
  };
  const picked = createPickedFiles();
  const [page, other] = [openPage(), openPage()];
  const pick = (...paths: string[]) => picked.rememberSelectedMedia(page)(paths);
  const film = file('a.MP4');
  const [picture, secret] = [file('a.png'), file('secret.mp4', 'secret')];
  // The picture is dropped for its extension and gone.mp4 because nothing is there; neither makes
  // the picking fail.
  await pick(film, picture, join(folder, 'gone.mp4'));

  const { size, lentFile } = await picked.read(page, film);
  assert.deepEqual([size, lentFile, page.lent], [4, 1, [film]]);
  const refusals: [of: typeof page, path: unknown, reason: RegExp][] = [
    [other, film, /^WAVEFORM_MEDIA_NOT_SELECTED$/],
    [page, secret, /^WAVEFORM_MEDIA_NOT_SELECTED$/],
    [page, picture, /unsupported waveform media type/],
    [page, 'a.mp4', /must be absolute/],
  ];
  for (const [from, path, message] of refusals) await assert.rejects(picked.read(from, path), { message });

  const large = file('large.mp4');
  await pick(large);
  // The file grows in place and keeps its inode, so only the size check can refuse it.
  truncateSync(large, 512 * 1024 ** 2 + 1);
  await assert.rejects(picked.read(page, large), /no larger than 512 MiB/);

  // Same path, other inode: the real path still matches, and the identity check refuses.
  renameSync(file('b.mp4'), film);
  await assert.rejects(picked.read(page, film), /^Error: WAVEFORM_MEDIA_CHANGED$/);
  rmSync(film);
  // Now the path leads to secret.mp4, so it fails earlier, at the comparison of real paths.
  symlinkSync(secret, film);
  await assert.rejects(picked.read(page, film), /^Error: WAVEFORM_MEDIA_NOT_SELECTED$/);

  await pick(secret);
  page.reload();
  await assert.rejects(picked.read(page, secret), /NOT_SELECTED/);
  assert.deepEqual([page.lent.length, other.lent.length], [1, 0]);
});
