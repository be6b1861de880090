import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { plannedCard } from './planned-card.ts';

const POSTER = { source: 'user', executable: true, nodeTypes: ['KSampler', 'SaveImage'] };
const backendWith = (workflows: object[]) =>
  testBackend({
    projectOpen: async () => ({ document: canvas(), revision: 1 }),
    modelCatalog: async () => ({ models: [] }),
    workflowCatalog: async () => ({ workflows }),
    workflowDetail: async () => ({ graph: {} }),
    mediaProviderSettings: async () => ({ configuredProviderIds: [] }),
    codexImageCatalog: async () => ({ models: [] }),
    comfyConnectionRead: async () => ({}),
  });

test('a picture is made by the workflow that its card offers; among several it has to be named', async () => {
  const workflows = [{ ...POSTER, id: 'poster', title: 'My poster' }];
  const plan = (params: object, backend = backendWith(workflows)) => {
    const place = { projectId: 'film', canvasId: 'film' };
    return plannedCard('image', { prompt: 'A boat', ...params }, {
      place,
      backend,
    } as unknown as MethodCall);
  };
  const offer = /model can be workflow:poster \(My poster\)/;
  const two = backendWith([...workflows, { ...POSTER, id: 'other', title: 'Other' }]);
  await assert.rejects(plan({}, two), offer);
  await assert.rejects(plan({ model: 'another' }), offer);
  const where = /^MEDIA_ROUTE_REQUIRED:image: .*Settings → Models/;
  await assert.rejects(plan({}, backendWith([])), { code: 'MEDIA_ROUTE_REQUIRED', message: where });
  for (const named of [{ model: 'workflow:poster' }, { model: 'my poster' }, {}]) {
    const { node } = await plan(named);
    assert.partialDeepStrictEqual(node.data, {
      prompt: 'A boat',
      mediaRoute: { source: 'local', providerId: 'comfyui', workflowId: 'poster' },
    });
  }
});
