import assert from 'node:assert/strict';
import { test } from 'node:test';
import { closeServices } from './local-backend-facade.ts';

test('the store closes last, also when a service before it fails', async () => {
  const steps: string[] = [];
  const disposes = (name: string) => ({ dispose: async () => steps.push(name) });
  const fails = (message: string) => ({
    async dispose() {
      throw new Error(message);
    },
  });
  const closing = closeServices({
    comfyRunService: fails('first'),
    cosyVoiceService: disposes('voices'),
    connectionStore: fails('second'),
    modelCatalogRepository: disposes('models'),
    projectRepository: { close: async () => steps.push('projects') },
  });
  await assert.rejects(closing, { message: 'first' });
  assert.deepEqual(steps, ['voices', 'models', 'projects']);
});
