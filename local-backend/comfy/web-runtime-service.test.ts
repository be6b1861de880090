/*
 * Checks the runtime service from the outside: idle times, leases, prewarming and shutdown. The
 * services share one temporary folder and are collected in a list, so that a single hook can end
 * them after the tests. Tests that need a ComfyUI spread `withRoot` and the functions of a test
 * ComfyUI into the options, which gives the service a usable root and a process to start.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createTestComfy } from './test-comfy.ts';
import {
  createWebRuntimeService,
  type WebRuntimeService,
  type WebRuntimeServiceOptions,
} from './web-runtime-service.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-runtimes-'));
const services: WebRuntimeService[] = [];
after(async () => {
  // Shutdown comes first, so that no service is still running when its folder is removed.
  await Promise.all(services.map((service) => service.shutdown()));
  rmSync(folder, { recursive: true });
});

function openService(options: WebRuntimeServiceOptions = {}) {
  // The empty environment keeps the machine's own variables out of the defaults. `options` is
  // spread last, so a test can still pass its own `env`.
  const service = createWebRuntimeService(folder, { env: {}, ...options });
  services.push(service);
  return service;
}
const withRoot = {
  inspectPort: async () => ({ listening: false }),
  resolveManagedRoot: (root?: string) => root,
  isManagedRootReady: (root?: string) => root === '/comfy',
  comfyRoot: () => '/comfy',
};

test('the idle times come from the environment, where it gives usable ones', () => {
  // The general variable also sets ComfyUI's time unless that has its own. `never` becomes NaN and
  // is passed over for 30000, while `9e99` is a number and is cut to the longest timer.
  const cases: [WebRuntimeServiceOptions, idleMs: number, comfyIdleMs: number][] = [
    [{}, 30_000, 300_000],
    [{ keepComfyReady: true }, 30_000, 90_000],
    [{ env: { QUILLION_RUNTIME_IDLE_MS: '45000' } }, 45_000, 45_000],
    [{ env: { QUILLION_RUNTIME_IDLE_MS: '45000', QUILLION_COMFY_IDLE_MS: '1000' } }, 45_000, 1000],
    [{ env: { QUILLION_RUNTIME_IDLE_MS: 'never', QUILLION_COMFY_IDLE_MS: '9e99' } }, 30_000, 2 ** 31 - 1],
  ];
  for (const [options, ...expected] of cases) {
    const { idleMs, comfyIdleMs } = openService(options).status();
    assert.deepEqual([idleMs, comfyIdleMs], expected);
  }
});

test('the server lends itself to everybody, and ComfyUI only when it knows one', async () => {
  const service = openService();
  const kind = 'agent-bridge';
  const { pid, port, leaseCount } = await service.ensure({ kind });
  assert.deepEqual([pid, port, leaseCount], [process.pid, 17331, 1]);
  assert.equal(service.release({ kind }).leaseCount, 0);
  await assert.rejects(service.ensure({ kind: 'comfyui' }), { code: 'COMFY_RUNTIME_UNAVAILABLE' });
  assert.deepEqual(await service.prewarm(), { skipped: 'COMFY_MANAGED_ROOT_REQUIRED' });
  const { helpers, leases, managedComfyRootReady } = service.status();
  assert.deepEqual([helpers.length, leases, managedComfyRootReady], [1, { comfyui: 0 }, false]);
});

test('an execution finds the ComfyUI that a prewarm has started', async () => {
  const { started, state: _, startByHand, ...access } = await createTestComfy();
  const service = openService({ ...withRoot, ...access });
  // Both calls run up to their shared promise before anything is awaited, so the second joins the
  // first. `ensure` then waits for that start, and `started` holds a single entry.
  const prewarms = [service.prewarm(), service.prewarm()];
  const { pid } = await service.ensure({ kind: 'comfyui' });
  for (const prewarmed of await Promise.all(prewarms)) assert.ok('pid' in prewarmed && prewarmed.pid === pid);
  // The prewarm has given its own lease back; the one left belongs to `ensure`.
  assert.deepEqual(service.status().leases, { comfyui: 1 });
  assert.deepEqual(
    started.map(({ root }) => root),
    ['/comfy'],
  );
});

test('a shutdown ends a ComfyUI that is just being started, at once', async () => {
  const { started: _, state, startByHand, ...access } = await createTestComfy();
  let isChecked = () => {};
  const checking = new Promise<void>((resolve) => {
    isChecked = resolve;
  });
  const service = openService({
    ...withRoot,
    ...access,
    async inspectPort() {
      isChecked();
      // The port check never settles, so shutdown can't finish by waiting for it: the pending
      // `ensure` has to be rejected first.
      return new Promise<never>(() => {});
    },
  });
  // The rejection is expected before shutdown begins, so it is handled whenever it comes.
  const starting = assert.rejects(service.ensure({ kind: 'comfyui' }), { code: 'COMFY_RUNTIME_NOT_READY' });
  await checking;
  const [, comfy] = await service.shutdown();
  await starting;
  assert.equal(comfy.status, 'stopped');
  await assert.rejects(state(), 'nobody answers');
  await assert.rejects(service.ensure({ kind: 'comfyui' }), { code: 'RUNTIME_SERVICE_CLOSED' });
  // The server answers for itself before the closed check, so this still works after shutdown.
  assert.equal((await service.ensure({ kind: 'agent-bridge' })).status, 'ready');
});
