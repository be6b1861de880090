import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { test } from 'node:test';
import { createProjectFileStorage } from '../../files/project-file-storage.ts';
import { mountDisk } from '../../files/test-disk.ts';
import { attachProjectCanvasStore } from '../../repositories/canvases/canvas-collection.ts';
import { createProjectStoreManager } from '../../repositories/manager/manager.ts';
import { createFileService } from './file-service.ts';

test('a text that was saved, and a file that was linked, are there after a power cut', async (t) => {
  const disk = mountDisk(t);
  if (!disk) return t.skip('no disk can be mounted here');
  const manager = createProjectStoreManager(disk.root);
  t.after(() => manager.close());
  const repository = attachProjectCanvasStore(disk.root, manager);
  const files = createFileService(
    repository,
    createProjectFileStorage(undefined, { projectsRoot: disk.root }),
  );
  const projectId = 'film';
  await repository.createProject(projectId, { nodes: [], edges: [] });
  const expectedRevision = async () => (await repository.openProject(projectId)).revision;
  const sourcePath = join(disk.root, 'scene.txt');
  writeFileSync(sourcePath, 'first');
  const assetId = 'asset:scene';
  const item = { kind: 'file', nodeId: 'scene', sourcePath, assetId } as const;
  await repository.importAsset(projectId, { ...item, expectedRevision: await expectedRevision() });
  const storedAfterCut = async () => {
    const { artifactPath } = (await repository.getAsset(projectId, assetId))!;
    return readFileSync(join(disk.cut(), relative(disk.root, String(artifactPath))), 'utf8');
  };
  assert.equal(await storedAfterCut(), 'first');

  const change = async () => ({ projectId, assetId, expectedRevision: await expectedRevision() });
  assert.ok((await files.writeContent({ ...(await change()), content: 'second' })).ok);
  assert.equal(await storedAfterCut(), 'second');
  const dataBase64 = Buffer.from('third').toString('base64');
  assert.ok((await files.relink({ ...(await change()), name: 'scene.txt', dataBase64 })).ok);
  assert.equal(await storedAfterCut(), 'third');
});
