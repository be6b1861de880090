/*
 * Checks the order in which places for a media tool are proposed and which one is finally chosen.
 * Each step writes another settings file into a temporary program folder and builds on those
 * before it, so the order of the steps matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { resolveMediaBinary, resolveMediaBinaryCandidates } from './media-binaries.ts';

test('tools are looked for where the user says, then beside the program, then on the path', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-tools-'));
  t.after(() => rmSync(root, { recursive: true }));
  const app = join(root, 'Resources', 'app');
  mkdirSync(join(app, 'config'), { recursive: true });
  const setting = (name: string, value: unknown) =>
    writeFileSync(join(app, 'config', name), typeof value === 'string' ? value : JSON.stringify(value));
  const options = {
    projectRoot: app,
    resourcesRoot: join(root, 'Resources'),
    platform: 'linux',
    arch: 'x64',
    env: { QUILLION_FFMPEG: '/env/ffmpeg', OWN: '/own/ffmpeg' },
  };
  const candidates = (more = {}) => resolveMediaBinaryCandidates('ffmpeg', { ...options, ...more });
  // The folder above the resources comes first and the program's own last; in each, the subfolder
  // for platform and architecture goes before the plain one.
  const inFolders = [root, join(root, 'Resources'), app].flatMap((folder) => [
    join(folder, 'resources/bin/linux-x64/ffmpeg'),
    join(folder, 'resources/bin/ffmpeg'),
  ]);
  assert.deepEqual(candidates(), ['/env/ffmpeg', ...inFolders, 'ffmpeg']);
  assert.deepEqual(candidates({ configured: '/own/ffmpeg' })[0], '/own/ffmpeg');
  assert.deepEqual(candidates({ platform: 'win32', env: {} }).slice(-2), ['ffmpeg.exe', 'ffmpeg']);
  assert.throws(() => resolveMediaBinaryCandidates('ffplay'), { message: 'media_binary_unsupported:ffplay' });

  // `OWN` now names the variable to read in place of the default one, and without the fallback the
  // bare name drops off the end.
  setting('media-tools.json', { environment: { ffmpeg: 'OWN' }, allowPathFallback: false });
  assert.deepEqual([candidates()[0], candidates().at(-1)], ['/own/ffmpeg', inFolders.at(-1)]);
  assert.throws(() => resolveMediaBinary('ffmpeg', options), { message: 'media_binary_unavailable:ffmpeg' });
  // The local file overrides single settings: the folders vanish and the path returns, while `OWN`
  // from the other file still holds.
  setting('media-tools.local.json', { relativeDirectories: [], allowPathFallback: true });
  assert.deepEqual(candidates(), ['/own/ffmpeg', 'ffmpeg']);
  assert.equal(resolveMediaBinary('ffmpeg', options), 'ffmpeg');
  // A local file that can't be parsed doesn't count, so the folders are searched again and the
  // path is not. An empty file is enough to be found there.
  setting('media-tools.local.json', 'no JSON');
  mkdirSync(join(app, 'resources/bin'), { recursive: true });
  writeFileSync(inFolders.at(-1)!, '');
  assert.equal(resolveMediaBinary('ffmpeg', options), inFolders.at(-1));
});
