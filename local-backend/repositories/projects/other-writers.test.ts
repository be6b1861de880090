import assert from 'node:assert/strict';
import { cpSync, renameSync } from 'node:fs';
import { join } from 'node:path';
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

test('a folder that somebody has put among the projects was written by others, whatever it says itself', async (t) => {
  const [theirs, here] = [openTestManager(t), openTestManager(t)];
  await theirs.manager.createProject('film', canvas(textNode('a')));
  await theirs.manager.flush('film');
  cpSync(join(theirs.root, 'film'), join(here.root, 'film'), { recursive: true });
  assert.equal(await here.manager.hasOtherWriters('film'), true);

  await here.manager.createProject('book', canvas());
  await here.manager.moveProject('book', 'novel');
  assert.equal(await here.manager.hasOtherWriters('novel'), false);
  await here.manager.createProject('poem', canvas());
  await here.manager.noteCardsOf('novel', 'poem');
  assert.equal(await here.manager.hasOtherWriters('novel'), false);
  await here.manager.noteCardsOf('novel', 'film');
  assert.equal(await here.manager.hasOtherWriters('novel'), true);
  // It began in a program that kept no marks yet.
  const moved = `${theirs.root}-moved`;
  renameSync(theirs.root, moved);
  const { manager } = openTestManager(t, moved);
  assert.equal(await manager.hasOtherWriters('film'), false);
});

test('what its own agent has written are no words of others, also where cards are taken along', async (t) => {
  const { manager } = openTestManager(t);
  for (const name of ['film', 'book', 'poem']) await manager.createProject(name, canvas());
  const now = Date.now();
  const action = {
    ...{ actionId: 'a', requestId: 'r', threadKey: 'chat', callId: 'c', projectId: 'film' },
    ...{ source: 'local', method: 'canvas.edit', pluginId: 'core-canvas', nodeId: '$canvas', params: {} },
    ...{ mutates: true, status: 'running', canonicalState: 'created', runtimeGeneration: 1 },
    ...{ createdAt: now, updatedAt: now },
  };
  const { actionId, requestId, threadKey, callId, projectId, pluginId, nodeId } = action;
  const identity = { actionId, requestId, threadKey, callId, projectId, pluginId, nodeId };
  const record = { kind: 'agent-action', requestId: 'a', projectId, status: 'running', identity, action };
  await manager.upsertAgentRun('film', { run: { ...record, canonicalState: 'created' } } as never);
  await manager.noteCardsOf('book', 'film');
  const told = async (name: string) => [
    await manager.hasOtherWriters(name),
    await manager.holdsWordsOfOthers(name),
  ];
  assert.deepEqual(
    [await told('film'), await told('book')],
    [
      [true, false],
      [true, false],
    ],
  );
  await manager.noteCardsOf('book', 'gone');
  await manager.noteCardsOf('poem', 'book');
  await manager.noteCardsOf('book', 'film');
  assert.deepEqual(
    [await told('book'), await told('poem')],
    [
      [true, true],
      [true, true],
    ],
  );
});
