/*
 * Checks closing from two sides: first a whole backend built on an empty temporary folder, then
 * `closeServices` alone with small members that record their name or throw.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createSqliteLocalBackendComposition } from './local-backend-composition.ts';
import { closeServices } from './local-backend-facade.ts';

test('the services of a server close without a complaint', async (context) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-services-'));
  context.after(() => rmSync(root, { recursive: true, force: true }));
  const resourceRoot = join(import.meta.dirname, '..', '..');
  const backend = createSqliteLocalBackendComposition(root, {
    projectsRoot: join(root, 'projects'),
    resourceRoot,
  });
  await backend.close();
});

test('what services write to closes after them, the project store last, also when one fails', async () => {
  const steps: string[] = [];
  const step = (name: string) => async () => steps.push(name);
  const fails = (message: string) => async () => {
    throw new Error(message);
  };
  // The order of members is part of the test. `dispose` runs before any `close`, so 'first' is the
  // earlier failure although it stands lower. The closes then go from the bottom up: 'second'
  // fails, models and projects still follow. The plain string and the undefined member must be
  // passed over.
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
