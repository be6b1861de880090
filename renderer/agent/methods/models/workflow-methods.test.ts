import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { createWorkflowMethods } from './workflow-methods.ts';

test('an agent stops the run that it has begun itself, and that of its user once he agrees', async () => {
  let promptId = 'by-hand';
  const methods = createWorkflowMethods({
    list: () => [{ nodeId: 'flow' }] as never,
    onChanged: () => () => {},
    async executeAsync(_, method) {
      if (method === 'workflow.queue') promptId = 'by-agent';
      return { ok: true, data: { promptId } };
    },
  });
  const named = (name: string) => methods.find(({ declaration }) => declaration.method === name)!;
  const node = { id: 'flow', type: 'file', position: { x: 0, y: 0 }, data: { title: 'A long film' } };
  const call = {
    place: { projectId: 'film', canvasId: 'film', threadKey: 'chat_1', requestId: 'r1', provider: 'local' },
    actionId: 'action_1',
    signal: new AbortController().signal,
    backend: testBackend({ projectOpen: async () => ({ revision: 1, document: canvas(node as never) }) }),
  } as MethodCall;
  const stop = named('workflow.interrupt');
  assert.equal(await stop.isAskedHere!({}, call), true);
  const { targets } = await stop.preview!({}, call);
  assert.deepEqual(targets, [{ id: 'flow', title: 'A long film' }]);
  await named('workflow.queue').execute({ parametersConfirmed: true }, call);
  assert.equal(await stop.isAskedHere!({}, call), false);
});
