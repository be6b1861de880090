/*
 * Checks how folders typed in the settings are merged with folders stored by someone else in the
 * meantime. A settings controller and createModelFolders run against a small backend that keeps
 * its roots in a variable, so each test can compare the draft text with what was really stored.
 * The order of the calls matters: readRoots has to come first, because nothing counts as unsaved
 * before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { createSettingsController } from '../settings-controller.ts';
import { saveFolders, withRead } from './folder-text.ts';
import { createModelFolders } from './model-folders.ts';

// createModelFolders dispatches its change event on window, which Node doesn't have. A bare
// EventTarget is enough for that.
globalThis.window ??= new EventTarget() as Window & typeof globalThis;

test('folders that are typed are in use once the settings are saved, whatever page is looked at meanwhile', async () => {
  const { settings, folders, typed, stored, isClosed } = openFolders();
  await folders.readRoots();
  assert.equal(typed(), '/models');
  // The backend below refuses '/gone', so the first saveAll has to fail: the settings stay open
  // and the stored roots stay ['/models'].
  settings.patchDraft({ localModelDirectory: '/models; /gone' });
  // Stands for a return to the page: reading again must not replace the unsaved text.
  await folders.readRoots();
  assert.equal(typed(), '/models; /gone');
  await settings.saveAll();
  assert.deepEqual([isClosed(), stored()], [false, ['/models']]);
  settings.patchDraft({ localModelDirectory: '/models; /more' });
  await settings.saveAll();
  assert.deepEqual([isClosed(), stored()], [true, ['/models', '/more']]);
});

test('folders that were changed in the dialog of model files stay so when the settings are saved, and the other way', async () => {
  const { settings, folders, typed, stored, backend } = openFolders();
  await folders.readRoots();
  // The other dialog reads the roots while they are still ['/models'], so its later save knows
  // nothing of '/loras'.
  const dialog = withRead({ read: '', typed: '' }, stored());
  settings.patchDraft({ localModelDirectory: '/models; /loras' });
  await saveFolders(backend, { ...dialog, typed: '/models;/voices' });
  await folders.readRoots();
  assert.equal(typed(), '/models; /loras', 'what is typed stays');
  assert.ok(await folders.scanLocalModelDirectories());
  // Both sides started from '/models'; the page added '/loras' and the dialog '/voices'. The scan
  // sends the union, so neither addition is lost.
  assert.deepEqual(stored(), ['/models', '/loras', '/voices']);
  assert.equal(typed(), '/models;/loras;/voices');

  await folders.removeModelDirectory('/loras');
  // This text was read before '/loras' was removed. Only its own change, '/films', may take
  // effect; '/loras' must not come back.
  await saveFolders(backend, { read: '/models;/loras;/voices', typed: '/models;/loras;/voices;/films' });
  assert.deepEqual(stored(), ['/models', '/voices', '/films']);
});

function openFolders() {
  let roots = ['/models'];
  let isClosed = false;
  const operations = {
    modelCatalog: async () => ({ models: [], config: { roots } }),
    async modelCatalogConfigure(config: { roots: string[] }) {
      // Throws before roots is assigned, so a refused request leaves the stored folders as they
      // were.
      if (config.roots.includes('/gone')) throw new Error('model_root_missing');
      ({ roots } = config);
      return { models: [], config };
    },
  };
  const backend = testBackend(operations);
  const settings = createSettingsController({
    appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
    application: { current: () => ({}), change() {}, subscribe: () => () => {} },
    backend: () => backend,
    onClose: () => {
      isClosed = true;
    },
  });
  const typed = () => settings.state.getState().draft.localModelDirectory;
  const folders = createModelFolders(settings);
  // stored and isClosed are functions because their variables are reassigned later; plain values
  // would freeze the state at the start.
  return { settings, folders, typed, backend, stored: () => roots, isClosed: () => isClosed };
}
