/*
 * Checks when a run leaves the list of tasks though ComfyUI never told its end. One test records
 * the calls made to a fake activity, the other moves a mocked clock and asks a real activity
 * whether work is left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import {
  createLocalInferenceActivity,
  type LocalInferenceActivity,
} from '../../inference/local-inference.ts';
import { createRunActivity } from './run-activity.ts';

test('a run that ComfyUI has forgotten leaves the list of tasks after a while', () => {
  const calls: string[] = [];
  const activity = {
    begin: () => calls.push('begin'),
    update: (_id: string, { observationLost }: { observationLost: boolean }) =>
      calls.push(observationLost ? 'lost' : 'at work'),
    finish: (_id: string, status: string) => calls.push(status),
  } as unknown as LocalInferenceActivity;
  const { show } = createRunActivity(activity, async () => {});
  const run = { runId: 'r', projectId: 'p', promptId: 'q' } as ComfyRunReceipt;
  const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
  show({ ...run, status: 'unknown', updatedAt: minutesAgo(1) });
  show({ ...run, status: 'unknown', updatedAt: minutesAgo(11) });
  show({ ...run, status: 'cancelling', updatedAt: minutesAgo(11) });
  show({ ...run, status: 'running', updatedAt: minutesAgo(90) });
  // Unknown for one minute is shown as lost, for eleven it's finished. A cancelling run ends as
  // cancelled, and a running one stays even after 90 minutes.
  assert.deepEqual(calls, ['begin', 'lost', 'failed', 'cancelled', 'begin', 'at work']);
});

test('a run of a ComfyUI that was closed for good leaves the list as well, until it is heard of again', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000_000 });
  const tasks = createLocalInferenceActivity();
  const { show, lose, hear } = createRunActivity(tasks, async () => {});
  const run = { runId: 'r', projectId: 'p', promptId: 'q', status: 'running' } as ComfyRunReceipt;
  const look = (minutes: number) => {
    t.mock.timers.tick(minutes * 60_000);
    show(run);
    lose(run.runId);
    return tasks.hasForegroundWork();
  };
  // Silence begins with the first lose, after show, so the 30 minutes before don't count. Then 9
  // minutes are still bearable, and 9 + 2 = 11 are too many.
  assert.deepEqual([look(30), look(9), look(2), look(1)], [true, true, false, false]);
  // Hearing of it clears the silence, so the next show begins the task again.
  hear(run.runId);
  assert.equal(look(0), true);
});
