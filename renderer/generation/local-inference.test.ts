/*
 * Checks how the activity of local models becomes what cards and the task panel show: the
 * formatting of one task, the observer that asks the backend, and the step line of a generation.
 * The observer test drives one closure through a fixed series of answers and failures, so each
 * block starts from the state that the block before it left. Both of its callbacks write into one
 * array, which pins their order as well as their content.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ShownInferenceTask } from '../../config/contracts/models/inference-activity.ts';
import { testBackend } from '../backend/test-backend.ts';
import type { MediaGenerationProgress } from '../media-generation/progress/generation-progress.ts';
import { createInferenceObserver, currentStep, elapsed, shownTask } from './local-inference.ts';

const task = (more: object = {}) =>
  ({
    taskId: 'a',
    label: 'Fox',
    status: 'running',
    startedAt: 0,
    canCancel: true,
    ...more,
  }) as ShownInferenceTask;

test('a task says where it is, for how long and on what', () => {
  // 125,900 ms are cut down to 125 whole seconds, so 2 minutes and 5 seconds. An end before its
  // start gives zero, not a negative time.
  assert.deepEqual(elapsed(0, 125_900), { minutes: 2, seconds: 5 });
  assert.deepEqual(elapsed(10, 0), { minutes: 0, seconds: 0 });
  const telemetry = { accelerator: 'new-chip', phase: 'KSampler', progress: { value: 5, max: 20 } };
  const shown = shownTask(task({ executionTelemetry: telemetry }), false, false);
  assert.deepEqual([shown.runtime, shown.stage, shown.percent], ['new-chip', 'KSampler', 25]);
  const stages = [
    shownTask(task(), true, false),
    shownTask(task(), false, true),
    shownTask(task({ status: 'queued' }), false, false),
    shownTask(task(), false, false),
  ].map(({ stage }) => stage);
  assert.deepEqual(stages, ['正在取消，等待运行结束', '状态连接中断', '等待队列', '等待执行状态']);
});

test('what was seen last stays in sight as lost until somebody answers again', async () => {
  let answer: (() => object) | undefined = () => ({ instanceId: 'one', tasks: [task()] });
  const told: unknown[] = [];
  const stored = new Map<string, string>();
  const observe = createInferenceObserver('film', {
    backend: () => testBackend({ localInferenceActivity: async () => answer!() }),
    publish: (tasks) => told.push(tasks.map(({ observationLost = false }) => observationLost)),
    show: (_, isLost) => told.push(isLost),
    storage: {
      setItem: (key, value) => void stored.set(key, value),
      removeItem: (key) => void stored.delete(key),
    },
  });
  await observe();
  await observe();
  // Two calls but one pair: the second answer equals the first and is told to nobody.
  assert.deepEqual(told.splice(0), [[false], false]);
  assert.equal(stored.size, 1);
  const earlier = answer;
  answer = () => {
    throw new Error('gone');
  };
  await observe();
  await observe();
  // Each failure shows the last tasks as lost, but only the first one also publishes them.
  assert.deepEqual(told.splice(0), [true, [true], true]);
  answer = earlier;
  await observe();
  // The answer is the same as before the loss, yet it is told again because the loss has to be
  // taken back.
  assert.deepEqual(told.splice(0), [[false], false]);
  answer = () => ({ instanceId: 'two', tasks: [] });
  await observe();
  assert.equal(stored.size, 0);
});

test('a generation tells its step, and in the end the time of the whole', () => {
  const steps = [{ stage: 'inference', label: 'Making', startedAt: 1000 }];
  const progress = { steps, status: 'running', startedAt: 0 } as unknown as MediaGenerationProgress;
  const telemetry = { executionTelemetry: { phase: 'VAEDecode', phaseStartedAt: 3000 } };
  // The phase began at 3000, after its step at 1000, so the time counts from the phase: 5000 -
  // 3000 is 2 seconds.
  assert.deepEqual(currentStep(progress, task(telemetry), 5000), {
    label: 'Making',
    phase: 'VAEDecode',
    isTotal: false,
    time: { minutes: 0, seconds: 2 },
  });
  assert.equal(currentStep({ ...progress, steps: [] }, undefined, 0), undefined);
  // Once there is an end, the given time of 0 no longer matters: 61,000 ms from start to end.
  const ended = currentStep({ ...progress, status: 'recovered', endedAt: 61_000 }, undefined, 0);
  assert.deepEqual([ended?.label, ended?.time], ['已完成', { minutes: 1, seconds: 1 }]);
});
