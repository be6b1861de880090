/*
 * Checks which ways of telling the user are taken, in which order and how often. A helper builds
 * an announcer around a scripted host and records each step in heard, which the tests then
 * compare.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { createCompletionAnnouncer, readCompletionPreferences } from './task-completion.ts';

type Host = Record<string, unknown> | Error | undefined;

/**
 * The chime and the first listener throw whenever they are called, so the cases also prove that
 * neither failure rejects the announcement or keeps the second listener from its turn.
 */
function announcer(host: Host, settings = {}) {
  const heard: string[] = [];
  const notifyTaskCompletion = async () => {
    heard.push('host');
    if (host instanceof Error) throw host;
    return host;
  };
  const completion = createCompletionAnnouncer({
    preferences: () => readCompletionPreferences(settings),
    backend: () => testBackend(host ? { notifyTaskCompletion } : {}),
    chime: async () => {
      heard.push('chime');
      throw new Error('no permission');
    },
  });
  completion.onCompletionNotice(() => {
    throw new Error('a broken listener');
  });
  completion.onCompletionNotice(() => heard.push('notice'));
  return { ...completion, heard };
}

test('who tells the user depends on the host and on what the user wants', async () => {
  // An answer without fields counts as accepted and in-app, and so does a host that throws. With
  // notifications off the host is still asked as long as sound is on; with both off nothing is
  // called.
  const cases: [host: Host, settings: object, heard: string][] = [
    [undefined, {}, 'notice chime'],
    [{ accepted: true, inApp: true }, {}, 'host notice chime'],
    [{ accepted: true, inApp: false }, {}, 'host chime'],
    [{ accepted: false, inApp: true }, {}, 'host'],
    [new Error('gone'), { completionSoundEnabled: false }, 'host notice'],
    [{}, { completionNotifications: false }, 'host chime'],
    [{}, { completionNotifications: false, completionSoundEnabled: false }, ''],
  ];
  for (const [host, settings, expected] of cases) {
    const { announceTaskCompletion, heard } = announcer(host, settings);
    await announceTaskCompletion({ kind: 'agent', projectId: 'p', taskId: 't' });
    assert.equal(heard.join(' '), expected);
  }
});

test('a task is announced once, and the memory of it stays small', async () => {
  const { announceTaskCompletion, heard } = announcer(undefined, { completionSoundEnabled: false });
  const announce = (taskId: string) => announceTaskCompletion({ kind: 'media', projectId: 'p', taskId });
  await announce('first');
  // With 'first' these make 512 keys, the most that are remembered, so its repeat stays silent.
  // 'one more' then pushes out 'first' as the oldest, which is why it is heard again: 512 + 2 =
  // 514.
  for (let task = 0; task < 511; task += 1) await announce(`${task}`);
  await announce('first');
  assert.equal(heard.length, 512);
  await announce('one more');
  await announce('first');
  assert.equal(heard.length, 514);
});

test('what is made together is told of once, at the end', async () => {
  const { announceTaskCompletion, announceTogether, heard } = announcer(undefined, {
    completionSoundEnabled: false,
  });
  const finish = (projectId: string, taskId: string) =>
    announceTaskCompletion({ kind: 'media', projectId, taskId });
  await announceTogether('p', async () => {
    for (const taskId of ['one', 'two', 'three']) await finish('p', taskId);
    assert.deepEqual(heard, []);
    // Only media of project 'p' is held back; another project is told at once.
    await finish('another', 'one');
    assert.deepEqual(heard, ['notice']);
  });
  // The closing announcement isn't awaited by announceTogether, so its promise steps need this
  // turn of the event loop.
  await new Promise(setImmediate);
  assert.deepEqual(heard, ['notice', 'notice']);
});
