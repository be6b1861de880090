import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectChangeEvent } from '../../config/contracts/project-answers.ts';
import { fanOutProjectChanges } from './change-fan-out.ts';

test('phones hear of changes, and a server without them is asked once', async () => {
  const posted: unknown[] = [];
  let refusal = 'project_not_found';
  const tell = fanOutProjectChanges({
    broadcast() {},
    isServerReady: () => true,
    async post(path, body) {
      posted.push([path, body]);
      throw new Error(refusal);
    },
  });
  const change = async (event: object) => {
    tell({ projectId: 'film', revision: 4, ...event } as ProjectChangeEvent);
    await new Promise(setImmediate);
  };
  await change({});
  await change({ conversationBodyChanged: true });
  refusal = 'REMOTE_MOBILE_UNAVAILABLE';
  await change({ canvasId: 'a', document: { nodes: [], edges: [] } });
  await change({ conversationBodyChanged: true });
  assert.deepEqual(posted, [
    ['/api/remote-mobile/conversation-changed', { projectId: 'film', revision: 4 }],
    ['/api/remote-mobile/canvas-changed', { projectId: 'film', canvasId: 'a', revision: 4 }],
  ]);
});
