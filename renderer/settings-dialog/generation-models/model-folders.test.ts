import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { createSettingsController } from '../settings-controller.ts';
import { createModelFolders } from './model-folders.ts';

globalThis.window ??= new EventTarget() as Window & typeof globalThis;

test('folders that are typed are in use once the settings are saved, whatever page is looked at meanwhile', async () => {
  let roots = ['/models'];
  let isClosed = false;
  const backend = {
    modelCatalog: async () => ({ models: [], config: { roots } }),
    async modelCatalogConfigure(config: { roots: string[] }) {
      if (config.roots.includes('/gone')) throw new Error('model_root_missing');
      ({ roots } = config);
      return { models: [], config };
    },
  };
  const settings = createSettingsController({
    appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
    application: { current: () => ({}), change() {}, subscribe: () => () => {} },
    backend: () => testBackend(backend),
    onClose: () => {
      isClosed = true;
    },
  });
  const typed = () => settings.state.getState().draft.localModelDirectory;
  const folders = createModelFolders(settings);
  await folders.readRoots();
  assert.equal(typed(), '/models');
  settings.patchDraft({ localModelDirectory: '/models; /gone' });
  await folders.readRoots();
  assert.equal(typed(), '/models; /gone');
  await settings.saveAll();
  assert.deepEqual([isClosed, roots], [false, ['/models']]);
  settings.patchDraft({ localModelDirectory: '/models; /more' });
  await settings.saveAll();
  assert.deepEqual([isClosed, roots], [true, ['/models', '/more']]);
});
