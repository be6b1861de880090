import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { createLearning } from './learning.ts';

const chosen = { provider: 'stand-in', model: 'one' } as never;

test('a phone learns nothing: it can keep nothing of the user, and doesn’t know whether he wants it', async () => {
  const asked = async (backend: Partial<LocalBackend>) => {
    let count = 0;
    const learning = createLearning({
      projectId: 'film',
      canvasId: 'film',
      backend: () => testBackend(backend),
      canvasSettings: () => ({}),
      settings: () => ({}) as never,
      quiet: async () => {},
      tell() {},
      transport: {
        async background() {
          count += 1;
          return { text: '{"memories":[]}' } as never;
        },
      },
    });
    learning.learnFrom({ chosen, userText: '以后都用竖屏', assistantText: '好的。', evidence: [] });
    for (let each = 0; each < 5; each += 1) await turn();
    return count;
  };
  const memory = { agentUserMemoryGet: async () => ({}), agentUserMemorySave: async () => ({}) };
  assert.equal(await asked(memory as never), 1);
  assert.equal(await asked({}), 0);
});
