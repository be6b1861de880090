import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { inspectMediaReadabilityBatch, inspectProjectAssetReadabilityBatch } from './readability.ts';

test('media are looked at without being followed elsewhere', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio 素材-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const [film, empty, link, gone] = ['a b.mp4', 'empty.mp4', 'link.mp4', 'gone.mp4'].map((name) =>
    join(folder, name),
  ) as [string, string, string, string];
  writeFileSync(film, 'film');
  writeFileSync(empty, '');
  symlinkSync(film, link);
  const address = pathToFileURL(film).href;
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
  assert.deepEqual(
    observed.map((each) => [each.input, each.readable ? each.bytes : each.reason]),
    cases.filter((each) => each.length === 2),
  );
  await assert.rejects(inspectMediaReadabilityBatch('a'), { code: 'media_readability_list_required' });

  const assets: Record<string, object> = {
    'asset:film': { artifactPath: film },
    'asset:removed': { artifactPath: film, tombstoned: true },
  };
  const asked = ['asset:film', 'asset:removed', 'asset:film', 'asset:other'];
  const inProject = (values: unknown) =>
    inspectProjectAssetReadabilityBatch(values, 'default', async (_, id) => assets[id] as never);
  assert.deepEqual(await inProject(asked), [
    { input: 'asset:film', readable: true, bytes: 4 },
    { input: 'asset:removed', readable: false, reason: 'asset_not_found' },
    { input: 'asset:other', readable: false, reason: 'asset_not_found' },
  ]);
  await assert.rejects(inProject(['asset:../film']), /payload invalid/);
});
