/*
 * Drives the changing connection method against a backend held in memory and looks at what is
 * stored, what is thrown and which events go out. The functions of the backend read and write one
 * shared record, which is set back before each test together with the candidates, the events and
 * the switch that makes a write get lost. A helper fills in the mode and the one now stored as the
 * expected one, so a case names only what it is about. Within a test the cases build on each
 * other: what one accepted change stored is where the next begins.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MethodCall } from '../agent-method.ts';
import { CONNECTION_METHODS } from './connection-methods.ts';

const MANAGED = 'http://127.0.0.1:18188';
/**
 * The details of the events dispatched on window, in their order.
 */
const told: unknown[] = [];
/**
 * The descriptor is kept, not the value, so that an earlier window comes back just as it was
 * defined.
 */
const earlier = Object.getOwnPropertyDescriptor(globalThis, 'window');
Object.defineProperty(globalThis, 'window', {
  configurable: true,
  value: { dispatchEvent: ({ detail }: CustomEvent) => told.push(detail) },
});
after(() => (earlier ? Object.defineProperty(globalThis, 'window', earlier) : undefined));

let stored = { mode: 'cloud', url: MANAGED, root: '', args: '' };
/**
 * While true, a write of the connection ends without an error and stores nothing, which only
 * reading back can reveal.
 */
let isForgetful = false;
const candidates = [{ root: 'D:/Comfy One', source: 'saved-root' }];
beforeEach(() => {
  stored = { mode: 'cloud', url: MANAGED, root: 'D:/Old', args: '--lowvram' };
  // Cuts off the folder that the first test pushes.
  candidates.length = 1;
  isForgetful = false;
  told.length = 0;
});

const backend = {
  comfyConnectionRead: async () => ({ inferenceServiceMode: stored.mode, localComfyUrl: stored.url }),
  comfyManagedRootRead: async () => ({ root: stored.root, candidates }),
  comfyLaunchArgsRead: async () => ({ text: stored.args }),
  async comfyConnectionWrite({ localComfyUrl }: JsonObject) {
    if (!isForgetful) stored = { ...stored, mode: 'local-comfyui', url: String(localComfyUrl) };
  },
  // The root has to be answered, as changeRoot compares it with the one it sent.
  async comfyManagedRootWrite({ root }: JsonObject) {
    stored.root = String(root);
    return { root };
  },
  async comfyLaunchArgsWrite({ text }: JsonObject) {
    stored.args = String(text);
    return { text };
  },
};
const configure = CONNECTION_METHODS.find(({ mutates }) => mutates)!;
/**
 * The given params come last, so a case can put a wrong expectedMode over the right one.
 */
const change = async (params: JsonObject) => {
  const call = { actionId: 'a', backend } as unknown as MethodCall;
  const { data } = await configure.execute(
    { mode: 'local-comfyui', expectedMode: stored.mode, ...params },
    call,
  );
  return data as JsonObject;
};

test('another ComfyUI is used only as it was found, and the old one again when that can’t be read back', async () => {
  // These three are refused before the first write, which is why the old root still stands
  // afterwards.
  await assert.rejects(change({ root: 'D:/Elsewhere' }), { code: 'COMFY_ROOT_CANDIDATE_REQUIRED' });
  await assert.rejects(change({ expectedMode: 'mock' }), { code: 'COMFY_CONNECTION_CHANGED_RECHECK' });
  await assert.rejects(change({ localComfyUrl: 'http://example.com' }), {
    code: 'COMFY_LOCAL_URL_UNSUPPORTED',
  });
  assert.equal(stored.root, 'D:/Old');
  isForgetful = true;
  // D:/Old is no candidate, so the only one found is taken and written. The lost connection then
  // shows when read back, the old root returns, and no event has gone out.
  await assert.rejects(change({}), { code: 'COMFY_CONNECTION_READBACK_MISMATCH' });
  assert.equal(stored.root, 'D:/Old');
  assert.deepEqual(told, []);
  isForgetful = false;
  // Small letters, backslashes and the one at the end still find the candidate, which is stored in
  // its own spelling. The path of the address is dropped.
  const answer = await change({ root: 'd:\\comfy one\\', localComfyUrl: 'http://localhost:8188/path' });
  assert.equal(answer.managedRoot, 'D:/Comfy One');
  assert.equal(stored.url, 'http://localhost:8188');
  assert.equal(told.length, 1);
  const shown = await configure.preview!({ mode: 'local-comfyui', expectedMode: 'cloud' }, {
    backend,
  } as unknown as MethodCall);
  assert.deepEqual(
    shown.targets?.map(({ title }) => title),
    ['local-comfyui', 'D:/Comfy One', 'http://localhost:8188'],
  );
  // With two candidates and a managed root that is neither, there is no single one left to fall
  // back on.
  candidates.push({ root: '/other', source: 'environment' });
  stored.root = '/gone';
  await assert.rejects(change({}), { code: 'COMFY_ROOT_CANDIDATE_REQUIRED' });
});

test('launch arguments change only where Fabrio starts ComfyUI, and only over those that were read', async () => {
  const args = { launchArgs: '--cpu', expectedLaunchArgs: '--lowvram' };
  // Here the address is the managed one but the mode is not local; in the next case the mode is
  // right and the port is another.
  await assert.rejects(change(args), { code: 'COMFY_LAUNCH_ARGS_REQUIRE_MANAGED_CONNECTION' });
  Object.assign(stored, { mode: 'local-comfyui', url: 'http://127.0.0.1:8188' });
  await assert.rejects(change(args), { code: 'COMFY_LAUNCH_ARGS_REQUIRE_MANAGED_CONNECTION' });
  stored.url = MANAGED;
  const stale = { ...args, expectedLaunchArgs: '' };
  await assert.rejects(change(stale), { code: 'COMFY_LAUNCH_ARGS_CHANGED_RECHECK' });
  assert.equal((await change(args)).launchArgs, '--cpu');
});
