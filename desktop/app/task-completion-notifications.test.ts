/*
 * Checks how a finished task is announced: by a notice of the system when its window is not in
 * front, by the page when it is or when no notice can be shown, and once per task whichever window
 * reports it. A faked notify keeps the texts shown and answers whether the system offers notices.
 * The last test also checks what the input contract refuses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { WINDOWS } from '../../config/contracts/operations/windows.ts';
import type { AppWindow } from '../runtime/desktop-runtime.ts';
import type { SystemNotice } from '../runtime/system/notifications.ts';
import { createTaskCompletionNotifications } from './task-completion-notifications.ts';

const DONE = { kind: 'agent', projectId: 'film', taskId: 'run-1', notification: true } as const;
const behind = { visible: true, focused: false } as AppWindow;
const inFront = { visible: true, focused: true } as AppWindow;

/**
 * With offered false, notify shows nothing and answers false, which leaves the telling to the
 * page.
 */
function notices({ offered = true } = {}) {
  const shown: string[] = [];
  const notify = async (_window: AppWindow, { body }: SystemNotice) => {
    if (offered) shown.push(body);
    return offered;
  };
  return { shown, report: createTaskCompletionNotifications({ notify }) };
}

test('a task that two windows report is told once, and only while nobody looks', async () => {
  const { shown, report } = notices();
  const told = { accepted: true, inApp: false, submitted: true };
  assert.deepEqual(await report(behind, DONE), told);
  // The same task from a second window is not accepted, and the page isn't asked to tell of it
  // either.
  assert.deepEqual(await report(inFront, DONE), { accepted: false, inApp: false, submitted: false });
  const here = { accepted: true, inApp: true, submitted: false };
  assert.deepEqual(await report(inFront, { ...DONE, taskId: 'run-2' }), here);
  await report({ ...behind, language: 'en' } as AppWindow, { ...DONE, taskId: 'run-4' });
  // Accepted, but told nowhere, since the report itself asks for no notification.
  const silent = { ...DONE, taskId: 'run-3', notification: false };
  assert.deepEqual(await report(behind, silent), { accepted: true, inApp: false, submitted: false });
  // Only run-1 and run-4 are here: run-2 was told in its window and run-3 was silent. The window's
  // language chose the second text.
  assert.deepEqual(shown, ['Agent 任务已完成', 'An agent has finished']);

  // After 512 further tasks run-1 is no longer remembered, so its report counts as new.
  for (let run = 0; run < 512; run += 1) await report(inFront, { ...DONE, taskId: `later-${run}` });
  assert.equal((await report(behind, DONE)).accepted, true, 'the oldest is forgotten');
});

test('without notices of the system the page tells of it; what is no notice is refused', async () => {
  const { report } = notices({ offered: false });
  assert.deepEqual(await report(behind, DONE), { accepted: true, inApp: true, submitted: false });
  // Each entry spoils one field of a valid report: a blank id, a tab inside it, an id of 241
  // characters, a project id of 65, an unknown kind, and text in place of a boolean.
  for (const wrong of [
    { taskId: ' ' },
    { taskId: 'a\tb' },
    { taskId: 'x'.repeat(241) },
    { projectId: 'x'.repeat(65) },
    { kind: 'other' },
    { notification: 'yes' },
  ]) {
    assert.throws(() => WINDOWS.notifyTaskCompletion.input!.from({ ...DONE, ...wrong }), {
      code: 'task_completion_notification_invalid',
    });
  }
});
