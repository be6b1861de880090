// What is heard of a run while it works, and how it is looked after.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { comfyRunActivityTelemetry, comfyRunExecutionDetails } from './run-details.ts';
import { createComfyRunObserver, waitForComfyRun } from './run-observer.ts';
import { type ComfyRunTelemetry, createComfyRunTelemetry } from './run-telemetry.ts';

const endpoint = { mode: 'local-comfyui', origin: 'http://127.0.0.1:18188' };
/**
 * `data` is spread after `prompt_id`, so a test can put another id in place of 'p', as the 'other'
 * message below does.
 */
const message = (type: string, data: object) => JSON.stringify({ type, data: { prompt_id: 'p', ...data } });

test('progress is kept for its own prompt, thinned out, also from before it had a name', async () => {
  const saved: ComfyRunTelemetry[] = [];
  let time = 0;
  const telemetry = createComfyRunTelemetry({
    runId: 'r',
    projectId: 'film',
    endpoint,
    persist: async (record) => saved.push(record),
    // Each reading of the clock moves it on by one, so the times in the record don't hang on how
    // fast the test runs.
    now: () => ++time,
  });
  // It comes before `bindPromptId` and brings its own time. That `events[0]` stands at 100 shows
  // that this time was kept, not that of the counting clock.
  telemetry.receive(message('executing', { node: '57:3' }), false, 100);
  telemetry.mark('submit_start');
  assert.equal(saved.length, 0, 'a prompt that was never taken leaves no file');
  telemetry.bindPromptId('p');
  for (let value = 0; value <= 1000; value += 1) telemetry.receive(message('progress', { value, max: 1000 }));
  // Were it taken, a further value of 1 would follow the 1000 in the list, and the progress would
  // read 1 of 1.
  telemetry.receive(message('progress', { value: 1, max: 1, prompt_id: 'other' }));
  const { events } = telemetry.snapshot();
  assert.deepEqual(events[0], { at: 100, kind: 'node_start', nodeId: '57:3' });
  // Of 1001 reports 34 stay: 0, 1, the 31 multiples of 32 from 32 to 992, and the last, 1000.
  assert.deepEqual(
    events.slice(1).map(({ value }) => value),
    [0, 1, ...Array.from({ length: 31 }, (_, index) => 32 * (index + 1)), 1000],
  );
  // The progress messages name no node here. The phase comes from the `executing` message for
  // 57:3, whose title the map gives.
  const activity = comfyRunActivityTelemetry(telemetry.snapshot(), new Map([['57:3', 'KSampler']]));
  assert.deepEqual([activity.phase, activity.progress], ['KSampler', { value: 1000, max: 1000 }]);
  // 35 events are held by now, so 128 more go beyond the 128 that the saved record is found to
  // have at the end.
  for (let index = 0; index < 128; index += 1) telemetry.receive(message('executing', { node: null }));
  assert.ok(telemetry.snapshot().droppedEvents > 0);
  await telemetry.close();
  assert.equal(saved.at(-1)?.events.length, 128);
});

test('who begins to listen in the middle of a step learns all the same how far it is', () => {
  const telemetry = createComfyRunTelemetry({ runId: 'r', projectId: 'film', endpoint });
  telemetry.bindPromptId('p');
  // No `executing` message goes before these, so the node can be known only from the progress
  // messages themselves.
  for (const value of [5, 6]) telemetry.receive(message('progress', { value, max: 20, node: '3' }));
  const activity = comfyRunActivityTelemetry(telemetry.snapshot(), new Map([['3', 'KSampler']]));
  assert.deepEqual([activity.phase, activity.progress], ['KSampler', { value: 6, max: 20 }]);
});

test('the end is kept, however soon it follows on another write', async () => {
  for (let steps = 0; steps < 10; steps += 1) {
    const saved: ComfyRunTelemetry[] = [];
    const telemetry = createComfyRunTelemetry({
      runId: 'r',
      projectId: 'film',
      endpoint,
      persist: async (record) => saved.push(record),
    });
    telemetry.bindPromptId('p');
    // Each `await undefined` lets one round of microtasks pass. From 0 to 9 rounds, `close` meets
    // the write begun before it at ever other points.
    for (let step = 0; step < steps; step += 1) await undefined;
    await telemetry.close();
    // What counts is the record saved last: an older one written after the closing one would wipe
    // out the end.
    assert.ok(saved.at(-1)?.milestones.collector_closed, `${steps} steps later`);
  }
});

test('the log tells on which device the words are read', () => {
  const telemetry = createComfyRunTelemetry({ runId: 'r', projectId: 'film', endpoint });
  telemetry.recordRuntime({ pid: 7, generation: 2, ownership: 'managed' });
  const graph = {
    1: { class_type: 'CLIPLoader', inputs: { clip_name: 'a.safetensors' } },
    2: { class_type: 'CLIPTextEncode', inputs: { clip: ['1', 0], text: 'a' } },
  };
  let tell = (_text: string) => {};
  telemetry.observeRuntimeOutput((_process, listener) => {
    // The listener is kept so that the test can speak for the process. Its pid 7 and generation 2
    // are those given to `recordRuntime`.
    tell = (text) => listener({ pid: 7, generation: 2, at: 1, text });
    return () => {};
  }, graph);
  telemetry.bindPromptId('p');
  telemetry.receive(message('executing', { node: '2' }));
  // One line of the log in two pieces: 'off' and 'load device: cpu' make 'offload device: cpu'
  // only when joined, and the line break comes with the second piece.
  tell('CLIP/text encoder model load device: cuda:0, off');
  tell('load device: cpu, current: CUDA:0, dtype: float16\n');
  const record = telemetry.snapshot();
  assert.equal(record.encoderPlacements?.[0]?.currentDevice, 'cuda:0');
  const run = { runId: 'r', executionSnapshot: graph } as unknown as ComfyRunReceipt;
  const { fields = [] } = comfyRunExecutionDetails(run, record) ?? {};
  const device = fields.find(({ label }) => label === '编码器设备 1')?.value;
  // The GPU stands here twice, once as load device and once as current device. The CPU comes from
  // the word that was cut in two.
  assert.equal(device, '声明：默认；运行时加载：GPU（cuda:0）；卸载：CPU；加载时观测驻留：GPU（cuda:0）');
});

test('runs that can’t be read are looked at ever less often, the oldest first', async () => {
  let time = 0;
  let fire = () => {};
  const seen: string[][] = [];
  let isAnswering = false;
  const observer = createComfyRunObserver({
    now: () => time,
    // No real time passes: the callback is held until `fire` runs it, and the clock then jumps by
    // just the delay that the observer asked for.
    setTimer: (run, ms) => {
      fire = () => {
        time += ms;
        run();
      };
      return 1;
    },
    clearTimer: () => {},
    async refresh({ runId }) {
      seen.at(-1)?.push(runId);
      if (!isAnswering) throw new Error('no answer');
      return { status: 'queued' };
    },
    onObservationLost: () => {},
  });
  const pass = async () => {
    seen.push([]);
    fire();
    // `setImmediate` lets waiting promises go on, until the observer says that its round is over.
    while (observer.snapshot().observing) await new Promise(setImmediate);
  };
  for (let index = 0; index < 6; index += 1) {
    observer.watch({ runId: String(index), status: 'queued' } as ComfyRunReceipt);
  }
  await pass();
  await pass();
  // The first round takes four of the six. How many the second takes is left open, but not their
  // order: 4 and 5, not yet looked at, come before 0 and 1.
  assert.deepEqual(seen, [['0', '1', '2', '3'], ['4', '5', '0', '1'].slice(0, seen[1]?.length)]);
  // With run 0 alone left, each measured wait is its own.
  for (const id of ['1', '2', '3', '4', '5']) observer.forget(id);
  const waits: number[] = [];
  for (let count = 0; count < 5; count += 1) {
    const before = time;
    await pass();
    waits.push(time - before);
  }
  // The last two of five waits are alike, so the delay has reached its ceiling of 30 seconds.
  assert.deepEqual(waits.slice(-2), [30_000, 30_000]);
  isAnswering = true;
  // This round still comes after the long delay set before it. The answer shortens the next one,
  // which is why the measuring starts after it.
  await pass();
  const before = time;
  await pass();
  assert.equal(time - before, 2000);
  await observer.dispose();
  // Run 0 was still being watched, so `tracked: 0` shows that `dispose` itself lets go of it.
  assert.deepEqual(observer.snapshot(), {
    tracked: 0,
    timerScheduled: false,
    observing: false,
    disposed: true,
  });
});

test('who waits for a run hears of its end when ComfyUI tells it, not with the next look', async (context) => {
  // The time until the next look never passes.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const telemetry = createComfyRunTelemetry({ runId: 'r', projectId: 'film', endpoint });
  telemetry.bindPromptId('p');
  let looks = 0;
  const runRepository = { get: async () => ({}) as ComfyRunReceipt, update: async () => ({}) as never };
  const { status } = await waitForComfyRun({
    projectId: 'film',
    runId: 'r',
    runRepository,
    timeoutMs: 10_000,
    ended: telemetry.ended,
    async refresh() {
      looks += 1;
      // ComfyUI tells of the end during the first look, which itself still answers 'running'. As
      // the timer stands still, `ended` has to bring on the second look.
      if (looks === 1) telemetry.receive(message('executing', { node: null }));
      return { status: looks === 1 ? 'running' : 'succeeded' } as ComfyRunReceipt;
    },
    isDisposed: () => false,
    onObservationLost: () => {},
  });
  assert.deepEqual([status, looks], ['succeeded', 2]);
});
