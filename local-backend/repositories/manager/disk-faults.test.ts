import assert from 'node:assert/strict';
import { appendFileSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { mountDisk } from '../../files/test-disk.ts';
import { attachProjectCanvasStore } from '../canvases/canvas-collection.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { createProjectStoreManager } from './manager.ts';

function open(t: TestContext, root: string) {
  const manager = createProjectStoreManager(root);
  t.after(() => manager.close());
  return attachProjectCanvasStore(root, manager);
}

test('what was answered is there after a power cut', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const manager = open(t, disk.root);
  await manager.createProject('film', canvas(textNode('a')));
  await manager.createProject('gone', canvas());
  const created = open(t, disk.cut());
  assert.deepEqual((await created.openProject('film')).document.nodes[0]?.id, 'a');

  await manager.createCanvas('film', { canvasId: 'scene' });
  await manager.renameCanvas('film', { canvasId: 'scene', displayName: '终稿' });
  const { canvases } = await open(t, disk.cut()).listCanvases('film');
  assert.deepEqual(
    canvases.map(({ displayName }) => displayName),
    ['画布1', '终稿'],
  );

  await manager.deleteProject('gone');
  const root = disk.cut();
  await assert.rejects(open(t, root).openProject('gone'), /^Error: project_not_found$/);
  assert.equal(readdirSync(root).includes('gone'), false);
});

test('a project on a full disk, or on one that takes no writes, can be looked at', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const first = open(t, disk.root);
  await first.createProject('film', canvas(textNode('a')));
  await first.createCanvas('film', { canvasId: 'scene' });

  const look = async (code: string) => {
    const manager = open(t, disk.root);
    const { document, revision } = await manager.openProject('film');
    assert.equal(document.nodes[0]?.id, 'a');
    assert.equal((await manager.listCanvases('film')).canvases.length, 2);
    assert.equal((await manager.openCanvas('film', { canvasId: 'scene', activate: true })).canvasId, 'scene');
    const edit = () =>
      manager.canonicalPatch('film', {
        expectedRevision: revision,
        patch: [{ op: 'replace', path: '/title', value: code }],
      });
    await assert.rejects(edit, { code });
    return edit;
  };
  const filling = join(disk.root, 'filling');
  for (const size of [1 << 20, 4096, 512]) {
    try {
      for (;;) appendFileSync(filling, Buffer.alloc(size));
    } catch (error) {
      assert.equal((error as NodeJS.ErrnoException).code, 'ENOSPC');
    }
  }
  const edit = await look('ENOSPC');
  rmSync(filling);
  assert.ok((await edit()).ok);
  disk.setReadOnly(true);
  await look('EROFS');
  disk.setReadOnly(false);
});
