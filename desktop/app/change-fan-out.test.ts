/*
 * Sends four changes through a fan-out whose server fails at each post, and compares what was
 * posted. The first comes while the server is down and the second has neither flag nor document,
 * so two posts remain.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectChangeEvent } from '../../config/contracts/project-answers.ts';
import { fanOutProjectChanges } from './change-fan-out.ts';

test('the server hears of changes while it is up, and one that it misses stops none', async () => {
  const posted: unknown[] = [];
  let isUp = false;
  const tell = fanOutProjectChanges({
    broadcast() {},
    isServerUp: () => isUp,
    async post(path, body) {
      posted.push([path, body]);
      throw new Error('AGENT_BRIDGE_REQUEST_TIMEOUT');
    },
  });
  const change = async (event: object) => {
    tell({ projectId: 'film', revision: 4, kind: 'document', ...event } as ProjectChangeEvent);
    // Gives the rejected post time to reach its catch, so that an unhandled rejection would show
    // up within the test.
    await new Promise(setImmediate);
  };
  await change({ conversationBodyChanged: true });
  isUp = true;
  await change({});
  await change({ conversationBodyChanged: true });
  await change({ canvasId: 'a', document: { nodes: [], edges: [] } });
  assert.deepEqual(posted, [
    ['/api/remote-mobile/conversation-changed', { projectId: 'film', revision: 4 }],
    [
      '/api/remote-mobile/canvas-changed',
      { projectId: 'film', canvasId: 'a', revision: 4, kind: 'document' },
    ],
  ]);
});
