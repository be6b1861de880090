/*
 * Checks how `generateSoundEffect` ends when its work gets lost, when a paid order outlives its
 * window, and when ComfyUI refuses a run. Each test puts a backend of its own on `window` and
 * looks at the error that comes out; the first two also look at what the backend was asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { type CloudOrder, ORDER_UNCONFIRMED } from '../../../config/contracts/cloud-media/cloud-orders.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { generateSoundEffect } from './generate-sound-effect.ts';

const request = { mode: 'model', description: 'rain', seconds: 2, loop: false, influence: 0.3 } as const;

test('a sound effect whose ComfyUI was restarted meanwhile fails after minutes, not after an hour', async (context) => {
  const waits: number[] = [];
  const localBackend = testBackend({
    comfyRunQueue: async () => ({ ok: true, runId: 'r' }),
    // The default is an hour, so a wait that was asked for without a limit would show up in
    // `waits`.
    async comfyRunWait({ timeoutMs = 3_600_000 }: { timeoutMs?: number }) {
      waits.push(timeoutMs);
      // The first wait finds the run going, the second no longer knows it. That has to end the
      // waiting, after two waits of 120 seconds at most.
      const status = waits.length === 1 ? 'running' : 'unknown';
      return { runId: 'r', promptId: 'p', status, timedOut: true };
    },
    comfyOutputPromote: async () => ({}),
  });
  Object.assign(globalThis, { window: { localBackend } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  await assert.rejects(generateSoundEffect(request, { projectId: 'p' }), /本地模型生成未完成/);
  assert.deepEqual(waits, [120_000, 120_000]);
});

test('a sound effect that was paid for when its window closed comes with the next press, and one that may be lost is ordered anew', async (context) => {
  // The orders live outside the backend, so they outlast a window that is opened anew.
  const orders: CloudOrder[] = [];
  let [submitted, isLost] = [0, false];
  // Never settles, like an answer whose window closed before it came.
  const nothing = () => new Promise<never>(() => {});
  const open = () => {
    const localBackend = testBackend({
      cloudOrders: async () => [...orders],
      async submitMediaGeneration({ order }: { order: CloudOrder }) {
        submitted += 1;
        orders.push(order);
        return nothing();
      },
      async cloudOrderAnswer() {
        if (isLost) throw failure(ORDER_UNCONFIRMED);
        return { response: { base64: 'not heard here', contentType: 'text/plain' } };
      },
      // Changes the list in place, since the backends and the assertions share it.
      async cloudOrderSettle({ orderId }: CloudOrder) {
        orders.splice(0, orders.length, ...orders.filter((order) => order.orderId !== orderId));
      },
    });
    Object.assign(globalThis, { window: { localBackend } });
  };
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const press = () => generateSoundEffect({ ...request, mode: 'cloud' }, { projectId: 'p' });
  // The press isn't awaited, as its answer never comes. The loop lets other work go on until the
  // order is counted, and would not end if the press took up an old order.
  const ordered = async (count: number) => {
    void press();
    while (submitted < count) await setImmediate();
  };
  open();
  await ordered(1);
  open();
  // The answer of the old order was fetched, but it is text and no sound. The order is settled all
  // the same, and nothing was submitted a second time.
  await assert.rejects(press(), { code: 'sound_effect_not_returned' });
  assert.deepEqual([submitted, orders], [1, []]);

  await ordered(2);
  isLost = true;
  // An order that can't be confirmed is dropped with an error; this press doesn't order again by
  // itself. Only the next one does, which makes three.
  await assert.rejects(press(), { code: ORDER_UNCONFIRMED });
  assert.deepEqual([submitted, orders], [2, []]);
  await ordered(3);
});

test('which nodes ComfyUI lacks for a sound effect is told by name', async (context) => {
  const code = 'comfy_frozen_node_type_missing';
  // The name of the node type is found only in `values`, so the message has to be built from the
  // code and these values, not from `message`.
  const refused = {
    ok: false,
    error: 'x',
    submitted: false,
    code,
    message: code,
    values: { types: 'SoundSampler' },
  };
  const nothing = async () => ({});
  const localBackend = {
    comfyRunQueue: async () => refused,
    comfyRunWait: nothing,
    comfyOutputPromote: nothing,
  };
  Object.assign(globalThis, { window: { localBackend } });
  context.after(() => Reflect.deleteProperty(globalThis, 'window'));
  await assert.rejects(generateSoundEffect(request, { projectId: 'p' }), (error) =>
    /: SoundSampler$/.test(messageFor(error, 'en')),
  );
});
