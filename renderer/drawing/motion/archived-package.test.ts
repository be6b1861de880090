import assert from 'node:assert/strict';
import { test } from 'node:test';
import { archivedMotionPackage } from './archived-package.ts';
import { packMotionProjectArchive, readStoredMotionProject } from './motion-project.ts';
import { defaultMotionProject } from './new-motion-project.ts';

test('the package of a drawing is taken from the archive of its project', async () => {
  const project = defaultMotionProject();
  const packed = Buffer.from(await (await packMotionProjectArchive(project)).arrayBuffer());
  const entry = (path: string, content: Buffer | string) => ({
    path,
    data: Buffer.from(content).toString('base64'),
    size: content.length,
    sha256: '0'.repeat(64),
  });
  const files = [
    entry('project.sqlite', '{"path":"assets/asset_motion_1.vmg","data":"none"}'),
    entry('assets/狐狸.png', 'picture'),
    entry('assets/asset_motion_10.vmg', 'another'),
    entry('assets/asset_motion_1.vmg', packed),
    entry('assets/asset_motion_2-5f.vmg', packed),
    entry('assets/asset_motion_3.vmg', ''),
  ];
  const archive = new Blob([JSON.stringify({ format: 'quillion-project', version: 1, files })]);
  // However the pieces fall in which it is read.
  for (const [assetId, pieceBytes] of [
    ['asset:motion_1', 7],
    ['asset:motion_1', 50],
    ['asset:motion_2', undefined],
  ] as const) {
    const found = await archivedMotionPackage(archive, { assetId, name: 'fox.vmg' }, pieceBytes);
    const read = await readStoredMotionProject(found, found.name);
    assert.deepEqual([read.name, [...read.files]], ['fox.vmg', [...project.files]]);
  }
  for (const assetId of ['asset:motion_3', 'asset:motion_4']) {
    const refused = { code: 'motion_not_in_archive' };
    await assert.rejects(archivedMotionPackage(archive, { assetId, name: 'fox.vmg' }), refused);
  }
});
