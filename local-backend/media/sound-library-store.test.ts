/*
 * Runs the store against a real HTTP server on this machine and real temporary folders. The server
 * notes each path it is asked for, so the test can tell a download from a stored copy. The steps
 * build on each other: failed downloads come first, then one shared download, then changes of
 * folder, and at last damaged settings.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { gitBlobId } from '../files/git-blob-id.ts';
import { createSoundLibraryStore } from './sound-library-store.ts';

const MIB = 1024 ** 2;

test('a sound is fetched once, is what the library says, and is found after the folder has changed', async (t) => {
  // selectDirectory answers resolved paths, so the folder is resolved here too; otherwise the
  // comparisons would fail where the temporary folder is reached through a link.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'fabrio-sounds-')));
  const rain = Buffer.from('OggS rain');
  // One byte over the store's limit of 32 MiB.
  const contents: Record<string, Uint8Array> = { '/rain': rain, '/long': new Uint8Array(32 * MIB + 1) };
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    asked.push(path);
    if (path === '/moved') response.writeHead(302, { location: '/rain' });
    // Without its length, as a stream.
    response.flushHeaders();
    response.end(contents[path] ?? 'another sound');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    server.close();
    // Connections that fetch keeps open would otherwise delay the end of the server.
    server.closeAllConnections();
    rmSync(folder, { recursive: true });
  });
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const blob = gitBlobId(rain);
  // All four entries claim the content of rain, so only the answer under /rain can match its blob.
  const sounds = ['rain', 'long', 'other', 'moved'].map((id) => ({ id, blob, url: `${origin}/${id}` }));
  const library = join(folder, 'library.json');
  writeFileSync(library, JSON.stringify({ sounds }));
  const store = createSoundLibraryStore(folder, fetch, library);

  assert.equal(await store.read('rain'), null);
  await assert.rejects(store.acquire('snow'), { code: 'sound_unknown' });
  await assert.rejects(store.acquire('long'), { code: 'sound_too_large' });
  await assert.rejects(store.acquire('other'), { code: 'sound_content_changed' });
  await assert.rejects(store.acquire('moved'));
  // This holds only before rain itself is acquired, which asks for the same path.
  assert.ok(!asked.includes('/rain'), 'no redirect is followed');
  const both = await Promise.all([store.acquire('rain'), store.acquire('rain')]);
  assert.deepEqual(both.map(String), ['OggS rain', 'OggS rain']);
  assert.equal(asked.filter((path) => path === '/rain').length, 1);

  const first = await store.directory();
  // The failed downloads have left no file behind.
  assert.deepEqual(readdirSync(first), [`${blob}.ogg`]);
  const second = join(folder, 'second');
  mkdirSync(second);
  assert.equal(await store.selectDirectory(second), second);
  writeFileSync(join(folder, 'false.ogg'), rain);
  // The link in the chosen folder leads to the right bytes but is passed over, so the next read is
  // answered from the first folder. Once that copy is spoiled too, nothing is left.
  symlinkSync(join(folder, 'false.ogg'), join(second, `${blob}.ogg`));
  assert.equal(String(await store.read('rain')), 'OggS rain');
  writeFileSync(join(first, `${blob}.ogg`), 'changed');
  assert.equal(await store.read('rain'), null, 'neither a link nor another content counts');
  await store.acquire('rain');
  assert.equal(asked.filter((path) => path === '/rain').length, 2);
  assert.equal(await store.selectDirectory(first), first);
  // The first folder is chosen again but still holds the spoiled copy, so the answer comes from
  // the second one.
  assert.equal(String(await store.read('rain')), 'OggS rain');
  await assert.rejects(store.selectDirectory(join(folder, 'false.ogg')), {
    code: 'sound_folder_required',
  });
  // JSON that breaks off: reading the folder fails, but choosing one writes the settings anew.
  writeFileSync(join(folder, 'sound-library.json'), '{"directory":');
  await assert.rejects(store.directory(), { code: 'sound_settings_invalid' });
  assert.equal(await store.selectDirectory(first), first);
  assert.equal(await store.directory(), first);
});
