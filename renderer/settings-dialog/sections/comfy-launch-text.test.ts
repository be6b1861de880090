/*
 * Tests the launch text service against small fake backends: typing during a save, a refused save,
 * a failed read, and a conflict with another window. The fake settings offer only the backend and
 * lookAfter, which is all these paths touch.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { SettingsController } from '../settings-controller.ts';
import { createComfyLaunchText } from './comfy-launch-text.ts';

test('what is typed while the arguments are saved stays, and is still unsaved', async () => {
  // Settled by hand, so that the text can change while the write is still under way.
  const answer = Promise.withResolvers<{ text: string }>();
  const backend = { comfyLaunchArgsWrite: () => answer.promise };
  const settings = { backend: () => backend, lookAfter: () => () => {} };
  const { store, setText, save } = createComfyLaunchText(settings as unknown as SettingsController);
  setText(' --lowvram');
  // Not awaited yet: save has already taken ' --lowvram' as its text when the next line types
  // something else.
  const saving = save();
  setText('--lowvram\n--cpu');
  answer.resolve({ text: '--lowvram' });
  await saving;
  // The text no longer equals what was sent, so only saved takes the answer, and the two differ.
  assert.deepEqual([store.getState().text, store.getState().saved], ['--lowvram\n--cpu', '--lowvram']);
});

test('arguments that are refused are told with the reason', async () => {
  const backend = { comfyLaunchArgsWrite: () => Promise.reject(new Error('COMFY_LAUNCH_ARGS_CONFLICT')) };
  const settings = { backend: () => backend, lookAfter: () => () => {} };
  const { store, setText, save } = createComfyLaunchText(settings as unknown as SettingsController);
  setText('--lowvram --cpu');
  assert.equal(await save(), false);
  assert.match(messageFor(store.getState().message?.text, 'en'), /exclude each other/);
});

test('arguments that could not be read are not written over: they are read again first', async () => {
  // Each read takes the next answer: the first fails, the second succeeds.
  const answers = [Promise.reject(new Error('unreachable')), Promise.resolve({ text: '--lowvram' })];
  const backend = { comfyLaunchArgsRead: () => answers.shift() };
  const settings = { backend: () => backend, lookAfter: () => () => {} };
  const { store, load } = createComfyLaunchText(settings as unknown as SettingsController);
  await load();
  assert.deepEqual([store.getState().isRead, store.getState().message?.role], [false, 'alert']);
  await load();
  const { isRead, text, message } = store.getState();
  assert.deepEqual([isRead, text, message], [true, '--lowvram', null]);
});

test('arguments that another window has saved are written over only by who was told of them', async () => {
  // Stands for what the backend holds, shared by all windows.
  let stored = '--lowvram';
  const backend = {
    comfyLaunchArgsRead: async () => ({ text: stored }),
    async comfyLaunchArgsWrite({ text, expectedText }: Record<'text' | 'expectedText', string>) {
      // A write passes only if the writer knows what is stored now.
      if (expectedText !== stored) throw new Error('COMFY_LAUNCH_ARGS_CHANGED_RECHECK');
      stored = text;
      return { text };
    },
  };
  const settings = { backend: () => backend, lookAfter: () => () => {} };
  const { store, load, setText, save } = createComfyLaunchText(settings as unknown as SettingsController);
  await load();
  setText('--lowvram\n--cpu');
  // Another window saves, while this store still holds '--lowvram' as saved.
  stored = '--highvram';
  // Refused, since '--lowvram' is not '--highvram'. On this error save reads again and puts
  // '--highvram' into saved, but leaves the typed text.
  assert.equal(await save(), false);
  assert.deepEqual([stored, store.getState().text], ['--highvram', '--lowvram\n--cpu']);
  assert.match(messageFor(store.getState().message?.text, 'en'), /another window/);
  // Now '--highvram' is sent as the expected text, so the same save goes through.
  assert.equal(await save(), true);
  assert.equal(stored, '--lowvram\n--cpu');
});
