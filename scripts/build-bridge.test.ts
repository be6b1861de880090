/*
 * Runs the built bridge script and the source API against one recording host and compares what
 * each sends. Both get the same call for every method in `OPERATIONS`, so a difference that the
 * build makes in any of them fails the test. The script has to run first, as `localBackend` is
 * read from `globalThis` afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runInThisContext } from 'node:vm';
import { OPERATIONS } from '../config/contracts/operations/index.ts';
import { createWindowBridgeApi } from '../window-bridge/window-bridge-api.ts';
import { buildBridge } from './build-bridge.ts';

type Api = Record<string, (payload: object) => unknown>;

test('the script that every document reads first calls the host as its source says, and is short', async () => {
  const sent: unknown[][] = [];
  const messaging = {
    invoke: async (...call: unknown[]) => void sent.push(call),
    send: (...call: unknown[]) => void sent.push(call),
    on: () => () => {},
    values: {},
    filePath: async () => '',
    takeLentFile: () => undefined,
  };
  const callsOf = (api: Api) => {
    sent.length = 0;
    // Some make more of an answer than this host gives.
    for (const method of Object.keys(OPERATIONS)) {
      Promise.resolve(api[method]?.({ projectId: 'a' })).catch(() => {});
    }
    // A copy, because the next run empties the same array: without it the two lists would be one
    // and could never differ.
    return [...sent];
  };
  const script = await buildBridge();
  runInThisContext(`(desktopBridge) => {\n${script}\n}`)(messaging);
  const expected = callsOf(createWindowBridgeApi(messaging) as unknown as Api);
  assert.ok(expected.length > 100);
  assert.deepEqual(callsOf((globalThis as unknown as { localBackend: Api }).localBackend), expected);
  // Sentences, or the checks of what is sent, would make it several times as long.
  assert.ok(script.length < 40_000, `${script.length} characters`);
});
