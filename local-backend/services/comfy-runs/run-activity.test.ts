import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import type { LocalInferenceActivity } from '../../inference/local-inference.ts';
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
  assert.deepEqual(calls, ['begin', 'lost', 'failed', 'cancelled', 'begin', 'at work']);
});
