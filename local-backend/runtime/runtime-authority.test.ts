/*
 * Tests the runtime authority on top of a real supervisor with real child processes, while the
 * test itself decides what ComfyUI reports and when time passes. Each test opens its own setup,
 * takes and releases leases, changes the flags in `comfy` or the probe's verdict, and fires an
 * idle timer by popping it from `idle`. What the timer sets off runs on its own, so `settled` has
 * to be awaited before the supervisor is asked for the result.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startChild } from '../processes/child-process.ts';
import {
  createRuntimeAuthority,
  type RuntimeAuthority,
  type RuntimeAuthorityOptions,
} from './runtime-authority.ts';
import type { ComfyHealth } from './runtime-lease.ts';
import { createRuntimeSupervisor, type RuntimeSpec } from './runtime-supervisor.ts';
import { terminateOwnedProcess } from './runtimeProcessBoundary.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-authority-'));
const authorities: RuntimeAuthority[] = [];
// The children run until they are ended, so this also covers a test that failed halfway. The
// folder goes last, because the supervisors have it as their archive directory.
after(async () => {
  for (const authority of authorities) await authority.stopOwned();
  rmSync(folder, { recursive: true });
});

/**
 * The child only keeps itself alive and opens no port; readiness simply repeats the pid it is
 * given. Each call makes a new spec.
 */
const spec = (): RuntimeSpec => ({
  command: process.execPath,
  args: ['-e', 'setInterval(() => {}, 1000)'],
  port: 18188,
  protocolVersion: 'comfyui-http.v1',
  readiness: async ({ pid }) => ({ ready: true, pid, protocolVersion: 'comfyui-http.v1' }),
});

/** Real processes behind a ComfyUI whose health the test decides, and idle timers that the test fires. */
function openSetup(options: Partial<RuntimeAuthorityOptions> = {}) {
  const supervisor = createRuntimeSupervisor({
    archiveDirectory: folder,
    spawnProcess: ({ command, args = [] }) => startChild(command, args, { stdio: 'ignore' }).process,
    terminateProcess: terminateOwnedProcess,
  });
  // Tests set `busy` and `external`; `released` and `started` record what the authority asked for.
  const comfy = { busy: false, external: false, released: 0, started: [] as (string | undefined)[] };
  const idle: { ms: number; run: () => void }[] = [];
  const authority = createRuntimeAuthority({
    supervisor,
    hostPid: process.pid,
    ensureAgentBridge: () => supervisor.start('agent-bridge', spec()),
    comfyAccess: {
      // Ready as soon as the supervisor owns a process. With `external` set and nothing owned, it
      // looks like a server that somebody else started.
      healthProbe: async (): Promise<ComfyHealth> =>
        supervisor.owns('comfyui') || comfy.external
          ? { ready: true, version: '1', busy: comfy.busy, accelerator: { backend: 'cpu' } }
          : { ready: false },
      releaseComfyModels: async () => {
        comfy.released += 1;
      },
      comfySpec(root) {
        comfy.started.push(root);
        return spec();
      },
    },
    // The delay is only recorded, so no timer fires by itself and a test can check the chosen
    // time.
    setTimer(run, ms) {
      const timer = { run, ms };
      idle.push(timer);
      return timer;
    },
    // A popped timer is no longer in the list. Without the `includes` check, `indexOf` would give
    // -1 and `splice` would remove the last armed timer instead.
    clearTimer: (timer) =>
      void (idle.includes(timer as never) && idle.splice(idle.indexOf(timer as never), 1)),
    ...options,
  });
  authorities.push(authority);
  return { supervisor, authority, comfy, idle };
}
/**
 * Real time for the probing and stopping that a fired timer starts without handing back a promise.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 150));

test('leases keep the server running, and nobody holding it ends it once it is surely idle', async () => {
  const armed = () => idle.length;
  // The probe reads this variable anew on each call, so assigning to it later changes the answer.
  let verdict: { verified: true; idle: boolean } = { verified: true, idle: false };
  const { authority, supervisor, idle } = openSetup({ bridgeIdleProbe: async () => verdict });
  const [first, second] = await Promise.all([
    authority.ensure({ kind: 'agent-bridge' }),
    authority.ensure({ kind: 'agent-bridge' }),
  ]);
  assert.equal(first.pid, second.pid);
  assert.equal(authority.release({ kind: 'agent-bridge' }).leaseCount, 1);
  assert.equal(armed(), 0);
  authority.release({ kind: 'agent-bridge' });
  // Popping empties the list first; one armed timer afterwards therefore means that a new one was
  // set.
  idle.pop()?.run();
  await settled();
  assert.ok(supervisor.owns('agent-bridge') && armed() === 1, 'busy, so looked at again');
  verdict = { verified: true, idle: true };
  idle.pop()?.run();
  await settled();
  assert.equal(supervisor.snapshot('agent-bridge').status, 'stopped');
});

test('ComfyUI is started only for an execution, and reloaded only when nobody loses a run', async () => {
  const { authority, comfy, supervisor } = openSetup();
  const request = { kind: 'comfyui', managedRoot: '/a' } as const;
  await assert.rejects(authority.ensure(request, { allowStart: false }), {
    code: 'COMFY_MANAGED_START_FORBIDDEN',
  });
  // The refused request has given its lease back, though its kind stays listed.
  assert.deepEqual(authority.snapshot().leases, { comfyui: 0 });
  const first = await authority.ensure(request);
  // Another text of the same folder.
  assert.equal((await authority.ensure({ ...request, managedRoot: '/b/../a' })).pid, first.pid);
  const other = { ...request, launchArgs: ' --cpu ' };
  // Other launch arguments need another process, but two leases are still held on this one. The
  // failed request keeps none, so the two releases below free it.
  await assert.rejects(authority.ensure(other), { code: 'COMFY_MODEL_PATHS_REFRESH_PENDING' });
  assert.equal(supervisor.snapshot('comfyui').pid, first.pid);
  authority.release(request);
  authority.release(request);
  const reloaded = await authority.ensure(other);
  assert.notEqual(reloaded.pid, first.pid);
  // Two specs were asked for in all: the first start and the reload. Sharing and refusal asked for
  // none.
  assert.deepEqual([reloaded.leaseCount, comfy.started.length], [1, 2]);
});

test('a ComfyUI that the user started serves those who accept it', async () => {
  const { authority, comfy } = openSetup();
  comfy.external = true;
  const strict = { kind: 'comfyui', enforceRoot: true } as const;
  // The same external server is refused with `enforceRoot` and accepted without it.
  await assert.rejects(authority.ensure(strict), { code: 'COMFY_MODEL_RUNTIME_EXTERNAL' });
  const { ownership, detail } = await authority.ensure({ kind: 'comfyui' });
  assert.deepEqual([ownership, detail], ['external', 'ComfyUI 1']);
  comfy.external = false;
  // A request that names a port fails when nobody answers there, instead of starting a process.
  await assert.rejects(
    authority.ensure({ kind: 'comfyui', port: 8188 }),
    /^Error: EXTERNAL_COMFY_UNAVAILABLE$/,
  );
});

test('a kept ComfyUI gives its models back after a failure, and ends when its device is lost', async () => {
  const { authority, comfy, idle, supervisor } = openSetup({ keepComfyReady: true });
  const kind = 'comfyui';
  const { pid = 0, generation } = await authority.ensure({ kind });
  authority.release({ kind }, { failedRun: true });
  // After a failed run the timer is armed without any delay.
  assert.equal(idle[0]?.ms, 0);
  idle.pop()?.run();
  await settled();
  // The models were released once, and the unchanged pid shows that the process stayed.
  assert.deepEqual([comfy.released, supervisor.snapshot(kind).pid], [1, pid]);

  await authority.ensure({ kind, executionOwner: 'a' });
  authority.release({ kind });
  await authority.ensure({ kind, executionOwner: 'b' });
  assert.equal(comfy.released, 2, 'another owner finds the memory free');

  // The fault names the process by pid and generation; those from the first lease still fit, as it
  // was never replaced.
  authority.release({ kind }, { failedRun: true, deviceFault: { pid, generation } });
  comfy.busy = true;
  idle.pop()?.run();
  await settled();
  assert.ok(supervisor.owns(kind), 'still at work');
  comfy.busy = false;
  idle.pop()?.run();
  await settled();
  assert.equal(supervisor.snapshot(kind).status, 'stopped');
});

test('a closed authority has ended its helpers and starts none', async () => {
  const { authority } = openSetup();
  await authority.ensure({ kind: 'agent-bridge' });
  // Both kinds report `stopped`, even ComfyUI, which was never started here.
  assert.deepEqual(
    (await authority.stopOwned()).map(({ status }) => status),
    ['stopped', 'stopped'],
  );
  await assert.rejects(authority.ensure({ kind: 'agent-bridge' }), { code: 'COMFY_RUNTIME_NOT_READY' });
});
