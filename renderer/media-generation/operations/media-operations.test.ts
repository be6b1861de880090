/*
 * Checks how operations are stored, shown and cancelled, and how inference tasks are followed,
 * with fakes in place of the backend and the poll. The two fixtures share the operation id
 * `comfy:1` and the project `p`, so that a task can be matched with its operation. The tests of
 * the stores create their own, which keeps them apart. The last test has to use the shared store,
 * because `cancelMediaOperation` looks there, and it clears its operation at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LocalInferenceTask } from '../../../config/contracts/models/inference-activity.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { cancelComfyRun, cancelMediaOperation } from './cancel-operation.ts';
import { createInferenceTasks } from './inference-tasks.ts';
import {
  clearMediaOperation,
  createMediaOperations,
  findActiveMediaOperation,
  publishMediaOperation,
} from './media-operations.ts';
import { shownMediaOperation } from './shown-operation.ts';

const run = {
  operationId: 'comfy:1',
  status: 'running',
  stage: 'comfy-submitted',
  progress: 0,
  cancelable: true,
  indeterminate: true,
};
/**
 * `more` is spread last, so each case names only what differs from a running task without
 * telemetry.
 */
const task = (more: Partial<LocalInferenceTask> = {}): LocalInferenceTask => ({
  taskId: 'comfy:1',
  projectId: 'p',
  status: 'running',
  startedAt: 0,
  ...more,
});

test('a node is found on its canvas, and not at all where two could be meant', () => {
  const operations = createMediaOperations();
  operations.publishMediaOperation('n', 'p', { ...run, canvasId: 'one', agentActionId: 'agent' });
  // Published without a canvas, it is found below under the canvas `p`, the id of its project.
  operations.publishMediaOperation('n', 'p', { ...run, operationId: 'comfy:2' });
  const find = (...given: Parameters<typeof operations.findActiveMediaOperation>) =>
    operations.findActiveMediaOperation(...given)?.operationId;
  assert.equal(find('n', { projectId: 'p', canvasId: 'one' }), 'comfy:1');
  assert.equal(find('n', { projectId: 'p', canvasId: 'p' }), 'comfy:2');
  // Without a canvas both operations fit, and the answer is undefined rather than a guess. An
  // operation id settles it.
  assert.equal(find('n', { projectId: 'p' }), undefined);
  assert.equal(find('n', { projectId: 'p' }, 'comfy:2'), 'comfy:2');
  // The agent's action leads to the operation although the node id is a different one.
  assert.equal(find('other', { projectId: 'p', agentActionId: 'agent' }), 'comfy:1');
  operations.clearMediaOperation('n', 'comfy:2');
  assert.equal(find('n'), 'comfy:1');
});

test('progress reaches those who follow the node, and nobody else', () => {
  const operations = createMediaOperations();
  const heard: string[] = [];
  const ends = ['n', 'other'].map((id) =>
    operations.subscribeMediaOperation(id, { projectId: 'p' }, () => heard.push(id)),
  );
  operations.publishMediaOperation('n', 'p', run);
  operations.publishMediaOperation('n', 'p', { ...run, progress: 5 });
  // Both subscriptions end before the operation is cleared, so clearing adds nothing: two
  // publications leave exactly two entries, both for `n`.
  for (const end of ends) end();
  operations.clearMediaOperation('n', 'comfy:1');
  assert.deepEqual(heard, ['n', 'n']);
});

test('a run is shown as far as ComfyUI has come', () => {
  const operation = { ...run, nodeId: 'n', projectId: 'p' };
  const executionTelemetry = { phase: 'KSampler', progress: { value: 3, max: 12 } };
  // A task of project `q` changes nothing, though its id fits. A phase without steps stays
  // indeterminate; 3 of 12 steps make 25 percent, and this number is kept while the run is
  // cancelling or no longer observed.
  const cases: [LocalInferenceTask | undefined, stage: string, progress: number, indeterminate: boolean][] = [
    [undefined, 'comfy-submitted', 0, true],
    [task({ projectId: 'q', status: 'queued' }), 'comfy-submitted', 0, true],
    [task({ status: 'queued' }), 'comfy-queued', 0, true],
    [task(), 'comfy-submitted', 0, true],
    [task({ executionTelemetry: { phase: 'VAEDecode' } }), 'comfy-executing', 0, true],
    [task({ executionTelemetry }), 'comfy-executing', 25, false],
    [task({ executionTelemetry, status: 'cancelling' }), 'cancelling', 25, false],
    [task({ executionTelemetry, observationLost: true }), 'comfy-observation-lost', 25, false],
  ];
  for (const [given, ...expected] of cases) {
    const { stage, progress, indeterminate } = shownMediaOperation(operation, given);
    assert.deepEqual([stage, progress, indeterminate], expected);
  }
  // A stage of the operation's own, such as `committing`, is not overwritten by a task that still
  // runs.
  assert.equal(shownMediaOperation({ ...operation, stage: 'committing' }, task()).stage, 'committing');
});

test('the tasks are asked for while somebody follows one, and only its changes are told', async () => {
  // Holds the poll only while it is meant to run: `dispose` empties it, which is how the end of
  // this test sees that polling has stopped.
  let poll: (() => Promise<boolean>) | undefined;
  let told = [task({ executionTelemetry: { phase: 'KSampler' } }), task({ taskId: 'comfy:2' })];
  const tasks = createInferenceTasks({
    backend: () => ({ localInferenceActivity: async () => ({ tasks: told }) as never }),
    startPoll(given) {
      poll = given;
      return {
        wake: () => void given(),
        dispose() {
          poll = undefined;
        },
      };
    },
  });
  let heard = 0;
  // `comfy:3` is never among the told tasks, so its listener stays silent, but it counts as a
  // follower.
  const ends = ['comfy:1', 'comfy:3'].map((id) =>
    tasks.subscribeInferenceTask('p', id, () => {
      heard += 1;
    }),
  );
  await poll?.();
  const first = tasks.findInferenceTask('comfy:1');
  // The clone gives `comfy:1` equal content in a new object, and only `comfy:2`, which nobody
  // follows, really changes. So `heard` stays at 1 and the first object is still the one found.
  told = structuredClone(told).map((each) => ({ ...each, ...(each.taskId === 'comfy:2' && { endedAt: 1 }) }));
  await poll?.();
  assert.deepEqual([heard, tasks.findInferenceTask('comfy:1')], [1, first]);
  // A model that was loading has begun to count its steps.
  told = [task({ executionTelemetry: { phase: 'KSampler', progress: { value: 1, max: 8 } } })];
  // Nobody follows this project, so no poll is woken; only the next call asks again and brings
  // `heard` to 2.
  tasks.wakeInferenceTasks('another');
  tasks.wakeInferenceTasks('p');
  // `wake` gives back no promise to wait for, so a turn of the timer lets the poll finish first.
  await new Promise((done) => setTimeout(done));
  assert.equal(heard, 2);
  // One follower is left after this, and the poll has to go on; it may stop only after the second
  // end.
  ends[0]!();
  assert.ok(poll);
  ends[1]!();
  assert.equal(poll, undefined);
});

test('a cancel counts only when the run itself confirms it', async () => {
  const asked: unknown[] = [];
  const backendOf = (answer: object) => () =>
    testBackend({
      async comfyRunCancel(request: unknown) {
        asked.push(request);
        return answer;
      },
    });
  const cancel = (answer: object) => cancelComfyRun({ projectId: 'p' }, '1', backendOf(answer));
  assert.equal(await cancel({ ok: true, runId: '1', status: 'cancelling' }), 'cancelling');
  assert.deepEqual(asked, [{ projectId: 'p', runId: '1', allowGlobalInterrupt: true }]);
  const unconfirmed = { code: 'VIDEO_CANCEL_NOT_CONFIRMED' };
  // The first answer confirms a different run, the second comes from a run that has already
  // succeeded. Neither counts as a cancel.
  await assert.rejects(cancel({ ok: true, runId: '2', status: 'cancelled' }), unconfirmed);
  await assert.rejects(cancel({ ok: true, runId: '1', status: 'succeeded' }), unconfirmed);
  await assert.rejects(cancel({ ok: false, error: 'comfy_run_not_found' }), { code: 'comfy_run_not_found' });

  publishMediaOperation('n', 'p', run);
  const scope = { projectId: 'p', canvasId: 'p' };
  const confirmed = backendOf({ ok: true, runId: '1', status: 'cancelled' });
  // No operation has the id `comfy:9`, so false comes back before the backend is asked. In the
  // next line the backend is asked but doesn't confirm, and that failure also becomes false.
  assert.equal(await cancelMediaOperation('n', scope, 'comfy:9', confirmed), false);
  assert.equal(await cancelMediaOperation('n', scope, undefined, backendOf({ ok: false })), false);
  assert.equal(await cancelMediaOperation('n', scope, undefined, confirmed), true);

  publishMediaOperation('n', 'p', { ...run, operationId: 'crop', actionId: 'image.crop' });
  const operation = { operationId: 'crop', status: 'committing', progress: 90, stage: 'committing' };
  const native = () =>
    testBackend({
      mediaTransformCancel: async () => ({ ok: false, cancelled: false, operation }),
    });
  // The refusal still updates the record: `committing` makes it impossible to cancel, and
  // `image.crop` survives although the answer has no `actionId`.
  assert.equal(await cancelMediaOperation('n', scope, undefined, native), false);
  const { actionId, cancelable } = findActiveMediaOperation('n', scope)!;
  assert.deepEqual([actionId, cancelable], ['image.crop', false]);
  clearMediaOperation('n', 'crop');
});
