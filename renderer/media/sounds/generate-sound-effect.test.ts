import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { generateSoundEffect } from './generate-sound-effect.ts';

const request = { mode: 'model', description: 'rain', seconds: 2, loop: false, influence: 0.3 } as const;

test('a sound effect whose ComfyUI was restarted meanwhile fails after minutes, not after an hour', async (context) => {
  const waits: number[] = [];
  const localBackend = testBackend({
    comfyRunQueue: async () => ({ ok: true, runId: 'r' }),
    async comfyRunWait({ timeoutMs = 3_600_000 }: { timeoutMs?: number }) {
      waits.push(timeoutMs);
      const status = waits.length === 1 ? 'running' : 'unknown';
      return { runId: 'r', promptId: 'p', status, timedOut: true };
    },
    comfyOutputPromote: async () => ({}),
  });
  Object.assign(globalThis, { window: { localBackend } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  await assert.rejects(generateSoundEffect(request, { projectId: 'p' }), /本地模型生成未完成/);
  assert.deepEqual(waits, [120_000, 120_000]);
});

test('which nodes ComfyUI lacks for a sound effect is told by name', async (context) => {
  const code = 'comfy_frozen_node_type_missing';
  const refused = {
    ok: false,
    error: 'x',
    submitted: false,
    code,
    message: code,
    values: { types: 'SoundSampler' },
  };
  const nothing = async () => ({});
  const localBackend = {
    comfyRunQueue: async () => refused,
    comfyRunWait: nothing,
    comfyOutputPromote: nothing,
  };
  Object.assign(globalThis, { window: { localBackend } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  await assert.rejects(generateSoundEffect(request, { projectId: 'p' }), (error) =>
    /: SoundSampler$/.test(messageFor(error, 'en')),
  );
});
