import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas, textNode } from '../database/test-project.ts';
import { openTestManager } from '../manager/test-film.ts';

test('a project knows whether others may have written what ComfyUI runs for it', async (t) => {
  const { manager } = openTestManager(t);
  const node = { ...textNode('tool'), type: 'file' as const };
  const native = (code: string) => ({
    ...{ title: 'RunPython', status: 'ready', comfyNativeNode: true, comfyNodeClass: 'RunPython' },
    comfyNativePorts: { inputs: [], outputs: [] },
    comfyNodeInputs: { code },
  });
  await manager.createProject('film', canvas({ ...node, data: native('own') }));
  const onPhone = async (patch: object) => {
    const { revision: expectedRevision } = await manager.openProject('film');
    const request = { nodeId: 'tool', patch, expectedRevision, fromPhone: true };
    assert.equal((await manager.editCanvas('film', { edit: 'updateNode', request })).ok, true);
    return manager.hasOtherWriters('film');
  };
  assert.equal(await onPhone({ position: { x: 5, y: 5 } }), false);
  assert.equal(await onPhone({ data: { ...native('own'), title: 'Mine' } }), false);
  assert.equal(await onPhone({ data: native('other') }), true);

  await manager.createProject('book', canvas());
  assert.equal(await manager.hasOtherWriters('book'), false);
  const { content } = await manager.exportProjectFile('book', {});
  const { projectId } = await manager.importProjectFile({ content });
  assert.equal(await manager.hasOtherWriters(projectId), true);
});
