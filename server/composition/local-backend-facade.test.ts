import assert from 'node:assert/strict';
import { test } from 'node:test';
import { closeServices } from './local-backend-facade.ts';

test('what services write to closes after them, the project store last, also when one fails', async () => {
  const steps: string[] = [];
  const step = (name: string) => async () => steps.push(name);
  const fails = (message: string) => async () => {
    throw new Error(message);
  };
  const closing = closeServices({
    projectRepository: { close: step('projects') },
    projectsRoot: '/projects',
    modelCatalogRepository: { close: step('models') },
    cosyVoiceService: { dispose: step('voices') },
    connectionStore: { close: fails('second') },
    comfyRunService: { dispose: fails('first') },
    vexloVideoAnalysis: undefined,
  });
  await assert.rejects(closing, { message: 'first' });
  assert.deepEqual(steps, ['voices', 'models', 'projects']);
});
