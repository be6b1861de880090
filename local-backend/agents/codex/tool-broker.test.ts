/*
 * Checks which calls count as long media work, and how long a broker waits for calls that are not
 * answered. The second test starts five calls at minute 0 under a mocked clock, moves the clock on
 * in steps, and compares which calls ended in each step. The steps build on one another, so their
 * order and lengths matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createCodexDynamicToolBroker, longMediaToolCall } from './tool-broker.ts';

const MINUTE = 60_000;
const call = (method: string, params: Record<string, unknown> = {}) => ({
  callId: 'call',
  method,
  params,
  argsDelta: '{}',
  validation: { ok: true },
});

test('what works on media for long is known by its name', () => {
  // The command tool stays short although its action holds a listed word. 'retranscribed' holds
  // one too, but with letters on both sides, and the pattern wants a separator or an end there.
  const calls: [method: string, params: Record<string, unknown>, isLong: boolean][] = [
    ['3d.generate', {}, true],
    ['video.nimbra-upscale', {}, true],
    ['plugin.run', { actionId: 'local-audio-transcription' }, true],
    ['workspace.run_command', { action: 'transcribe' }, false],
    ['media.inspect', {}, false],
    ['canvas.edit', { action: 'retranscribed' }, false],
  ];
  for (const [method, params, isLong] of calls) {
    assert.equal(longMediaToolCall({ method, params }), isLong, method);
  }
});

test('each call has its own patience, and a download is waited for as long as it runs', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let isLoading = true;
  const broker = createCodexDynamicToolBroker({
    mediaDiagnostic: { record: () => true },
    env: {},
    isModelSourceDownloadActive: () => isLoading,
  });
  const ended: string[] = [];
  const wait = (method: string, timeoutMs?: number) =>
    broker
      .request('run', () => {}, call(method), timeoutMs)
      .catch(({ message }) => {
        ended.push(`${method} ${message.replace('CODEX_DYNAMIC_TOOL_', '')}`);
      });
  const pass = async (minutes: number) => {
    t.mock.timers.tick(minutes * MINUTE);
    // setImmediate is not mocked, so waiting for it lets the rejections reach their catch handlers
    // before the list is read.
    await new Promise((resolve) => setImmediate(resolve));
    // Empties the list, so that a step reports just the calls that ended in it.
    return ended.splice(0);
  };
  for (const method of ['canvas.edit', 'agent.question', 'image.generate', 'model.source_download'])
    void wait(method);
  // Asks for 900 minutes and is held to the longest ordinary wait, 10 minutes.
  void wait('canvas.get', 900 * MINUTE);
  assert.deepEqual(await pass(2), ['canvas.edit RESULT_TIMEOUT']);
  assert.deepEqual(await pass(8), ['canvas.get RESULT_TIMEOUT']);
  isLoading = false;
  // Minute 15: the download has stopped, but it was active at the check before, so it gets 5
  // minutes more and ends at minute 20.
  assert.deepEqual(await pass(5), []);
  assert.deepEqual(await pass(5), ['model.source_download RESULT_TIMEOUT']);
  assert.deepEqual(await pass(40), ['agent.question RESULT_TIMEOUT']);
  broker.rejectRequest('another', new Error('gone'));
  assert.deepEqual(await pass(0), []);
  broker.rejectRequest('run', new Error('gone'));
  assert.deepEqual(await pass(0), ['image.generate gone']);
});
