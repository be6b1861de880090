/*
 * Runs the cancellation against a backend that records what it is asked, first with tasks that
 * must be refused, then with a waiting one that is accepted once and turned down once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../backend/test-backend.ts';
import { handleCancelGenerationTask } from './cancel-queued-task.ts';

test('only a task of its own that still waits is taken out of the queue', async () => {
  const asked: unknown[] = [];
  // The backend reads this when it is called, so assigning it below changes the answer to the next
  // cancel.
  let answer: object = { ok: true };
  const authority = testBackend({
    projectOpen: async () => ({ revision: 7 }),
    projectGenerationTransition: async (request: object) => {
      asked.push(request);
      return answer;
    },
  });
  const cancel = (task?: object) => handleCancelGenerationTask(authority, 'p', 't', task as never);
  const waiting = { lifecycle: 'independent', status: 'queued', progress: 5 };
  for (const task of [
    undefined,
    { ...waiting, status: 'running' },
    { ...waiting, lifecycle: 'projection' },
  ]) {
    await assert.rejects(cancel(task), /任务已不在可取消的排队状态/);
  }
  await cancel(waiting);
  const state = { progress: 5 };
  // A single entry also proves that the three refused tasks sent no request. Revision 7 comes from
  // opening the project just before.
  assert.deepEqual(asked, [{ projectId: 'p', taskId: 't', status: 'cancelled', state, expectedRevision: 7 }]);
  answer = { ok: false, error: 'revision_conflict' };
  await assert.rejects(cancel(waiting), /revision_conflict/);
});
