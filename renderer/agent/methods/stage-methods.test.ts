/*
 * Checks the stage methods against a fake editor host and a test backend whose project holds a
 * single stage card. The first test previews an edit and compares the targets named for its
 * removals. The second executes a step back and expects the editor's refusal to come out as an
 * error. The host's answers are fixed, so the titles of the first test can only stem from the
 * stored scene.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas } from '../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { createStageMethods } from './stage-methods.ts';

test('whatever goes from the stage is named before', async () => {
  // Has no label of its own, so its title is made from the path it follows and its time: start 0
  // and duration 4000 ms give "0–4 s".
  const clip = { id: 'clip_1', pathId: 'round', start: 0, duration: 4000, enabled: true };
  const data = {
    pluginId: 'plugin:3d-director-stage',
    actors: [{ id: 'hero', name: 'Hero' }],
    props: [],
    cameras: [{ id: 'side', label: 'Side' }],
    characterGroups: [{ id: 'pair', memberIds: ['hero', 'friend'] }],
    camPaths: [{ id: 'round', label: 'Around' }],
    camTimeline: { tracks: [{ id: 'track', kind: 'camera', clips: [clip] }] },
  };
  const node = { id: 'stage', type: 'director_stage', position: { x: 0, y: 0 }, data };
  const methods = createStageMethods({
    list: () => [{ nodeId: 'stage' }] as never,
    onChanged: () => () => {},
    // Accepts any edit, so that validation passes and the preview goes on to its targets.
    executeAsync: async () => ({ ok: true, data: { ok: true } }),
  });
  const edit = methods.find(({ declaration }) => declaration.method === 'scene.edit')!;
  const operations = [
    { type: 'remove_clip', id: 'clip_1' },
    { type: 'remove', id: 'hero' },
    { type: 'remove', id: 'side' },
    { type: 'remove', id: 'pair' },
  ];
  const { targets } = await edit.preview!(
    { description: 'Less', operations },
    {
      place: { projectId: 'film', canvasId: 'film', threadKey: 'chat_1', requestId: 'r1', provider: 'local' },
      actionId: 'action_1',
      signal: new AbortController().signal,
      backend: testBackend({
        // The preview reads the stage from here, as the project stores it.
        projectOpen: async () => ({ revision: 1, document: canvas(node as never) }),
      }),
    },
  );
  // In the order of the operations. The group has no label and is therefore named by its id.
  assert.deepEqual(targets, [
    { id: 'clip_1', title: 'Around, 0–4 s' },
    { id: 'hero', title: 'Hero' },
    { id: 'side', title: 'Side' },
    { id: 'pair', title: 'pair' },
  ]);
});

test('a step back that was refused is told as refused', async () => {
  const methods = createStageMethods({
    list: () => [{ nodeId: 'stage' }] as never,
    onChanged: () => () => {},
    // The outer ok says that the call got through, and the inner one is true as well. Only the
    // error tells of the refusal, so a check of ok alone would miss it.
    executeAsync: async () => ({
      ok: true,
      data: { ok: true, committed: false, error: 'project_read_only' },
    }),
  });
  const history = methods.find(({ declaration }) => declaration.method === 'scene.history')!;
  const node = { id: 'stage', type: 'director_stage', position: { x: 0, y: 0 }, data: {} };
  const call = {
    place: { projectId: 'film', canvasId: 'film' },
    signal: new AbortController().signal,
    backend: testBackend({
      projectOpen: async () => ({ revision: 1, document: canvas(node as never) }),
    }),
  };
  await assert.rejects(history.execute({ action: 'undo' }, call as never), /project_read_only/);
});
