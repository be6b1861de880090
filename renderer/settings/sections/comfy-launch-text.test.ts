/*
 * Checks that the launch text keeps what is typed during a save, while the saved copy takes the
 * backend's answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SettingsController } from '../dialog/settings-controller.ts';
import { createComfyLaunchText } from './comfy-launch-text.ts';

test('what is typed while the arguments are saved stays, and is still unsaved', async () => {
  // Held open by hand, so that typing can happen between the start of the save and its answer.
  const answer = Promise.withResolvers<{ text: string }>();
  const backend = { comfyLaunchArgsWrite: () => answer.promise };
  const settings = { backend: () => backend, lookAfter: () => () => {} };
  const { store, setText, save } = createComfyLaunchText(settings as unknown as SettingsController);
  // The leading space makes the sent text differ from the answered one.
  setText(' --lowvram');
  const saving = save();
  setText('--lowvram\n--cpu');
  answer.resolve({ text: '--lowvram' });
  await saving;
  assert.deepEqual([store.getState().text, store.getState().saved], ['--lowvram\n--cpu', '--lowvram']);
});
