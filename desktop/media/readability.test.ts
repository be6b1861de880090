/*
 * Checks which local paths and project assets count as readable media, and how the reason is told
 * when they don't. Real files in a temporary folder stand for the usable and the unusable ones,
 * while the assets come from a small table. The second test pretends to run on Windows to see that
 * a path with two leading slashes is opened only below a folder that was named as the user's own.
 * Each folder is removed afterwards, and the platform is put back.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { createMediaTools } from './media-tools.ts';
import { inspectMediaReadabilityBatch, inspectProjectAssetReadabilityBatch } from './readability.ts';

test('media are looked at without being followed elsewhere', async (t) => {
  // The space and the characters beyond ASCII are encoded in a file address, so the cases only
  // pass if that address is decoded again.
  const folder = mkdtempSync(join(tmpdir(), 'fabrio 素材-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const [film, empty, link, gone] = ['a b.mp4', 'empty.mp4', 'link.mp4', 'gone.mp4'].map((name) =>
    join(folder, name),
  ) as [string, string, string, string];
  writeFileSync(film, 'film');
  writeFileSync(empty, '');
  symlinkSync(film, link);
  const address = pathToFileURL(film).href;
  // An outcome is the size in bytes, 4 for the word film, or the reason for a refusal. The entry
  // with 7 has no outcome, because a value that isn't text gets no row in the answer.
  const cases: [input: unknown, outcome?: string | number][] = [
    [film, 4],
    [address.replace('file:', 'FILE:'), 4],
    [address.replace('file://', 'file://server'), 'invalid_local_path'],
    ['a.mp4', 'invalid_local_path'],
    [empty, 'no_readable_bytes'],
    [folder, 'no_readable_bytes'],
    [link, 'symlink_rejected'],
    [gone, 'ENOENT'],
    [7],
  ];
  const observed = await inspectMediaReadabilityBatch(cases.map(([input]) => input));
  // Comparing whole lists also fixes the order of the answers and that each echoes its input as it
  // was given.
  assert.deepEqual(
    observed.map((each) => [each.input, each.readable ? each.bytes : each.reason]),
    cases.filter((each) => each.length === 2),
  );
  await assert.rejects(inspectMediaReadabilityBatch('a'), { code: 'media_readability_list_required' });

  // The removed asset still points to a file that exists, so only the tombstone can make it
  // unreadable.
  const assets: Record<string, object> = {
    'asset:film': { artifactPath: film },
    'asset:removed': { artifactPath: film, tombstoned: true },
  };
  // The film is asked for twice and answered once, at its first place. A removed asset and an
  // unknown one give the same reason.
  const asked = ['asset:film', 'asset:removed', 'asset:film', 'asset:other'];
  const getAsset = async (_: string, id: string) => assets[id] as never;
  const inProject = (values: unknown) => inspectProjectAssetReadabilityBatch(values, 'default', { getAsset });
  assert.deepEqual(await inProject(asked), [
    { input: 'asset:film', readable: true, bytes: 4 },
    { input: 'asset:removed', readable: false, reason: 'asset_not_found' },
    { input: 'asset:other', readable: false, reason: 'asset_not_found' },
  ]);
  // A malformed id rejects the whole batch, while one that is merely unknown gets a row of its
  // own.
  await assert.rejects(inProject(['asset:../film']), /payload invalid/);
});

test('on Windows no file is looked for on the server of somebody else', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-media-'));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'a.mp4'), 'film');
  const { platform } = process;
  // Put back in a hook, so that a failed check doesn't leave later tests on the wrong platform.
  t.after(() => Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'win32' });
  // The folder already starts with a slash, so one more gives two, the form in which Windows names
  // a server and its share.
  const open = (ownFolders: string[]) =>
    createMediaTools({ isPackaged: false, resourceRoot: folder, ownFolders }).localMediaPath(
      `/${folder}/a.mp4`,
    );
  // The file exists, so the refusal is about where it lies and not about its being absent.
  await assert.rejects(open(['/home']), { code: 'local_media_file_invalid' });
  assert.equal(await open([`/${folder}`]), join(folder, 'a.mp4'));
});
