// Real processes, one of which answers like ComfyUI; the tests fire the idle timers.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { until } from '../../journeys/until.ts';
import { startChild } from '../processes/child-process.ts';
import { createRuntimeSupervisor } from '../runtime/runtime-supervisor.ts';
import { terminateOwnedProcess } from '../runtime/runtimeProcessBoundary.ts';
import type { ComfyAccelerator, ComfyPreparation } from './comfy-access.ts';
import {
  createRuntimeAuthority,
  type RuntimeAuthority,
  type RuntimeAuthorityOptions,
} from './runtime-authority.ts';
import { createTestComfy } from './test-comfy.ts';

/**
 * The supervisors of all setups archive into this one folder, so it's removed only once, after the
 * last test.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-authority-'));
/**
 * Filled by openSetup, so that the hook below also ends the processes of a test that failed
 * halfway.
 */
const authorities: RuntimeAuthority[] = [];
after(async () => {
  // The children are real processes: the folder goes only after each authority has answered that
  // its helpers have ended.
  await Promise.all(authorities.map((authority) => authority.stopOwned()));
  rmSync(folder, { recursive: true });
});

interface Setup extends Partial<RuntimeAuthorityOptions> {
  /**
   * Goes to the test ComfyUI as the device it reports, not to the authority.
   */
  backend?: ComfyAccelerator['backend'];
  /** Until then nobody hears that a ComfyUI is ready. */
  isHeard?: Promise<void>;
}

/**
 * Joins a real supervisor and real child processes with timers that only the test fires. The given
 * options are spread last into the authority, so a test can replace a default such as
 * `prepareComfy`. What isn't taken out of the test ComfyUI, `healthProbe` and `comfySpec` among
 * it, reaches both the authority and the test.
 */
async function openSetup({ backend, isHeard, ...options }: Setup = {}) {
  const supervisor = createRuntimeSupervisor({
    archiveDirectory: folder,
    spawnProcess: ({ command, args = [], env }) =>
      startChild(command, args, { stdio: 'ignore', env }).process,
    terminateProcess: terminateOwnedProcess,
  });
  const { started, state, startByHand, ...access } = await createTestComfy(backend);
  // The armed timers, none of which runs by itself: a wait of 300,000 ms costs a test nothing, and
  // its length can be asserted.
  const idle: { ms: number; run: () => void }[] = [];
  const authority = createRuntimeAuthority({
    supervisor,
    hostPid: process.pid,
    // A Node process that only stays alive stands for the local server. Its readiness answers with
    // the pid it was asked about, so it's ready as soon as it's spawned.
    ensureAgentBridge: () =>
      supervisor.start('agent-bridge', {
        command: process.execPath,
        args: ['-e', 'setInterval(() => {}, 1000)'],
        protocolVersion: 'test.v1',
        readiness: async ({ pid }) => ({ ready: true, pid, protocolVersion: 'test.v1' }),
      }),
    ...access,
    // Only readiness is changed: the process may answer long before the supervisor learns of it,
    // which holds a start open for as long as a test needs. Without `isHeard` the await passes at
    // once.
    async comfySpec(...request) {
      const spec = await access.comfySpec(...request);
      return {
        ...spec,
        async readiness(process) {
          const ready = await spec.readiness(process);
          await isHeard;
          return ready;
        },
      };
    },
    // The pushed object is also the handle, so `clearTimer` finds it by identity.
    setTimer(run, ms) {
      const timer = { run, ms };
      idle.push(timer);
      return timer;
    },
    // A timer that has fired is no longer in the list. Without the check, `indexOf` would give -1
    // and `splice(-1, 1)` would drop the newest timer instead.
    clearTimer: (timer) =>
      void (idle.includes(timer as never) && idle.splice(idle.indexOf(timer as never), 1)),
    ...options,
  });
  authorities.push(authority);
  /** Fires the armed timer, and answers the next one's delay when there is one, else once `isDone`. */
  const passIdleTime = async (isDone: () => unknown) => {
    // Taken out before it runs, so whatever is in the list afterwards was armed by this run.
    idle.pop()?.run();
    await until(async () => idle.length > 0 || (await isDone()), 'the next timer, or the end');
    return idle[0]?.ms;
  };
  // `idle` is the live list, not a copy: the tests read from it what the last release has armed.
  return { ...access, supervisor, authority, started, state, startByHand, idle, passIdleTime };
}
const kind = 'comfyui';

test('leases keep the server running, and nobody holding it ends it once it is surely idle', async () => {
  // The probe reads this variable at each call, so assigning another verdict changes what the next
  // idle check sees.
  let verdict: { verified: true; idle: boolean } = { verified: true, idle: false };
  const { authority, supervisor, idle, passIdleTime } = await openSetup({
    bridgeIdleProbe: async () => verdict,
  });
  const isStopped = () => supervisor.snapshot('agent-bridge').status === 'stopped';
  // Asked for at the same moment, both get the same process but a lease each.
  const [first, second] = await Promise.all([
    authority.ensure({ kind: 'agent-bridge' }),
    authority.ensure({ kind: 'agent-bridge' }),
  ]);
  assert.equal(first.pid, second.pid);
  assert.equal(authority.release({ kind: 'agent-bridge' }).leaseCount, 1);
  // One of the two leases is left, so no wait has begun yet.
  assert.equal(idle.length, 0);
  authority.release({ kind: 'agent-bridge' });
  assert.equal(await passIdleTime(isStopped), 30_000, 'busy, so looked at again');
  assert.ok(supervisor.owns('agent-bridge'));
  verdict = { verified: true, idle: true };
  // No further timer was armed: the wait ended because the process has stopped.
  assert.equal(await passIdleTime(isStopped), undefined);
});

test('ComfyUI is started only for an execution, and reloaded only when nobody loses a run', async () => {
  // `prepareComfy` hands out this same object each time, so changing it below is how the model
  // paths change for the next request.
  const paths: ComfyPreparation = { signature: 'a' };
  const { authority, started, supervisor, state } = await openSetup({
    prepareComfy: async () => paths,
    backend: 'nvidia-cuda',
  });
  const request = { kind, managedRoot: '/a' } as const;
  // Nothing runs yet, and this caller may not start it. The zero below shows that the refused
  // request gave its lease back.
  await assert.rejects(authority.ensure(request, { allowStart: false }), {
    code: 'COMFY_MANAGED_START_FORBIDDEN',
  });
  assert.deepEqual(authority.snapshot().leases, { comfyui: 0 });
  const first = await authority.ensure(request);
  assert.equal(first.health?.ready, true);
  // Another text of the same folder.
  assert.equal((await authority.ensure({ ...request, managedRoot: '/b/../a' })).pid, first.pid);
  // Asks for other arguments than those the process was started with, which needs a reload. Two
  // leases are held at this point, so it's refused.
  const other = { ...request, launchArgs: ' --cpu ' };
  const pending = { code: 'COMFY_MODEL_PATHS_REFRESH_PENDING' };
  await assert.rejects(authority.ensure(other), pending);
  // Who may not start anything takes the running process as it is, although its arguments differ.
  assert.equal((await authority.ensure(other, { allowStart: false })).pid, first.pid);
  // Three leases were granted: the first, the one with the respelled folder and the one without
  // `allowStart`. The refused ones hold none.
  for (const _ of [1, 2, 3]) authority.release(request);

  // Without any lease left, the work that ComfyUI itself reports still prevents the reload.
  await state({ busy: true });
  await assert.rejects(authority.ensure(other), pending);
  await state({ busy: false });
  // The refusal has left the old process running.
  assert.equal(supervisor.snapshot(kind).pid, first.pid);
  const reloaded = await authority.ensure(other);
  assert.notEqual(reloaded.pid, first.pid);
  assert.deepEqual([reloaded.leaseCount, reloaded.restartCount], [1, 1]);
  authority.release(request);
  // The same request again: the changed signature alone is enough for a new process.
  paths.signature = 'b';
  assert.notEqual((await authority.ensure(other)).pid, reloaded.pid);
  assert.deepEqual(
    started.map(({ accelerator }) => accelerator),
    [undefined, 'nvidia-cuda', 'nvidia-cuda'],
  );
  // The running process still fits the request, yet a skipped preparation refuses it, with its own
  // text as the error's code.
  paths.skipped = 'COMFY_EXTRA_PATHS_LOCKED';
  await assert.rejects(authority.ensure(other), { code: 'COMFY_EXTRA_PATHS_LOCKED' });
});

test('two that start ComfyUI at once share it only when they want the same', async () => {
  // Until `hear` is called, the first start stays unfinished, which leaves time for the others to
  // arrive in the middle of it.
  const { promise: isHeard, resolve: hear } = Promise.withResolvers<void>();
  const { authority, started, supervisor, healthProbe } = await openSetup({ isHeard });
  const request = { kind, launchArgs: '--cpu' } as const;
  const other = { kind, launchArgs: '--lowvram' } as const;
  const pending = { code: 'COMFY_MODEL_PATHS_REFRESH_PENDING' };
  // Not awaited, as it can't settle before `hear`.
  const first = authority.ensure(request);
  // The expectation is attached at once. If it were attached only after the awaits below, the
  // rejection could go unhandled in the meantime and fail the test.
  const refused = assert.rejects(authority.ensure(other), pending);
  // Asks the process directly, past the supervisor: it's ready, while the supervisor still says
  // that it's starting.
  await until(async () => (await healthProbe(18188)).ready, 'a ready ComfyUI');
  assert.equal(supervisor.snapshot(kind).status, 'starting');
  // Wants the same arguments, so it joins the start under way.
  const second = authority.ensure({ ...request, enforceRoot: true });
  hear();
  const late = await second;
  assert.equal((await first).pid, late.pid);
  await refused;
  // One process for two leases; the refused request counts in neither.
  assert.deepEqual([started.length, authority.snapshot().leases.comfyui], [1, 2]);

  // Both leases must go first, or the reload below would be refused as pending.
  authority.release({ kind });
  authority.release({ kind });
  const { generation } = late;
  const reloaded = authority.ensure(other);
  // The status alone wouldn't do: the old process is ready too until it's replaced. A higher
  // generation shows that this is the next one.
  const isReloaded = () => {
    const state = supervisor.snapshot(kind);
    return state.status === 'ready' && state.generation > generation;
  };
  await until(isReloaded, 'the next ComfyUI');
  assert.equal((await authority.ensure(other)).pid, (await reloaded).pid);
});

test('a ComfyUI that the user started serves those who accept it', async () => {
  const { authority, startByHand, state } = await openSetup();
  const external = { kind, port: 8188 } as const;
  // Nothing listens on the port yet. The pattern is anchored and compared with the error as text,
  // so the message must be exactly this code.
  await assert.rejects(authority.ensure(external), /^Error: EXTERNAL_COMFY_UNAVAILABLE$/);
  const end = await startByHand(8188);
  // Who insists on the managed folder isn't served by a process that the user started from a
  // folder of their own.
  await assert.rejects(authority.ensure({ ...external, enforceRoot: true }), {
    code: 'COMFY_MODEL_RUNTIME_EXTERNAL',
  });
  // For 2.5 seconds it gives no answer. That is told as not ready, unlike the unavailable port
  // above, and a later request succeeds.
  await state({ silentMs: 2500 }, 8188);
  await assert.rejects(authority.ensure(external), { code: 'COMFY_RUNTIME_NOT_READY' }, 'it loads a model');
  const { ownership, detail } = await until(() => authority.ensure(external), 'the loaded model');
  assert.deepEqual([ownership, detail], ['external', 'ComfyUI 0.3.68']);
  // Without a port the request starts a managed ComfyUI, though the user's own is running. From
  // then on the external one is refused.
  assert.equal((await authority.ensure({ kind })).ownership, 'managed');
  await assert.rejects(authority.ensure(external), /^Error: MANAGED_RUNTIME_ACTIVE$/);
  // The user's process isn't owned by the authority, so the hook at the top wouldn't end it.
  await end();
});

test('a kept ComfyUI gives its models back, and ends when its device is lost', async () => {
  const { authority, state, idle, supervisor, passIdleTime } = await openSetup({ keepComfyReady: true });
  // `freed` counts how often the test ComfyUI has given its models back, so each expectation names
  // the total so far.
  const isReleased = (times: number) => async () => (await state()).freed === times;
  const isStopped = () => supervisor.snapshot(kind).status === 'stopped';
  const { pid = 0, generation } = await authority.ensure({ kind });
  authority.release({ kind });
  assert.equal(idle[0]?.ms, 300_000);
  // Taking a lease must also clear the wait of 300,000 ms. Otherwise that timer would still be
  // first in the list, and the 0 expected below would not be found.
  await authority.ensure({ kind });
  authority.release({ kind }, { failedRun: true });
  assert.equal(idle[0]?.ms, 0);
  await state({ freeFails: true });
  // The models couldn't be freed, so it's tried again after 10 seconds. The next round succeeds
  // and arms nothing.
  assert.equal(await passIdleTime(isReleased(1)), 10_000);
  await state({ freeFails: false });
  assert.equal(await passIdleTime(isReleased(1)), undefined);
  // Only the memory was given back; the process itself lives on.
  assert.equal(supervisor.snapshot(kind).pid, pid);

  // No timer is fired between these two owners: the second release of memory comes from the
  // request of owner b itself.
  await authority.ensure({ kind, executionOwner: 'a' });
  authority.release({ kind });
  await authority.ensure({ kind, executionOwner: 'b' });
  assert.equal((await state()).freed, 2, 'another owner finds the memory free');

  // The fault names pid and generation, so that it speaks of this one process and not of a later
  // one.
  authority.release({ kind }, { failedRun: true, deviceFault: { pid, generation } });
  await state({ busy: true, statsFail: true });
  // Even with its device lost, a process that reports work isn't ended but looked at again after
  // 30 seconds.
  assert.equal(await passIdleTime(isStopped), 30_000, 'still at work');
  await state({ busy: false });
  assert.equal(await passIdleTime(isStopped), undefined);
});

test('a ComfyUI that isn’t kept lives until its results are fetched, and makes the next ones too', async () => {
  const { authority, state, idle, started } = await openSetup();
  const { pid } = await authority.ensure({ kind, executionOwner: null });
  // The models can go after the run, but the process has to stay for the results: it gets 60
  // seconds instead of the usual 300.
  authority.release({ kind }, { releaseAfterRun: true });
  assert.equal(idle[0]?.ms, 60_000);
  // No timer has fired, so the same process is still there to answer for its results.
  assert.equal((await authority.ensure({ kind })).pid, pid, 'its results are fetched');
  assert.equal((await state()).freed, 1, 'its models are gone by then');
  authority.release({ kind });
  // Another execution finds this process as well, so a single start has served both runs and the
  // fetching between them.
  assert.equal((await authority.ensure({ kind, executionOwner: null })).pid, pid);
  assert.equal(started.length, 1);
});

test('an execution gets a new process in place of one whose device is lost', async () => {
  const { authority, started, state } = await openSetup({ backend: 'amd-rocm' });
  const { pid = 0, generation } = await authority.ensure({ kind });
  // No timer is fired here: the replacement is made by the next request, not by the idle check.
  authority.release({ kind }, { failedRun: true, deviceFault: { pid, generation } });
  await state({ statsFail: true });
  const next = await authority.ensure({ kind });
  assert.notEqual(next.pid, pid);
  assert.equal(started[1]?.accelerator, undefined, 'what the lost device says of itself is not used');
  authority.release({ kind });
  // The fault belonged to the old process. The new one isn't replaced again.
  assert.equal((await authority.ensure({ kind })).pid, next.pid);
});

test('an execution that comes while an idle process ends is known as the owner of the next one', async () => {
  const { authority, idle, state } = await openSetup();
  await authority.ensure({ kind, executionOwner: 'a' });
  authority.release({ kind });
  // Deliberately not awaited: the next request must come while the authority is still ending the
  // process.
  idle.pop()?.run();
  // The test ComfyUI answers only while its process lives, so a failing call means that it's gone.
  const isAlive = () =>
    state().then(
      () => true,
      () => false,
    );
  await until(async () => !(await isAlive()), 'the end of the idle process');
  await authority.ensure({ kind, executionOwner: 'b' });
  authority.release({ kind });
  // The third owner differs from the second, so the new process frees its models once. That shows
  // the second was recorded with the process started for it.
  await authority.ensure({ kind, executionOwner: 'c' });
  assert.equal((await state()).freed, 1);
});

test('on Windows, a product decides on pinned memory, and those without a wish take what runs', async () => {
  const { authority, started } = await openSetup({ platform: 'win32', backend: 'amd-rocm' });
  // The first wish starts a process without pinned memory. `undefined` takes that one as it is,
  // and `false` needs another with pinned memory: three requests, two starts.
  for (const disablePinnedMemoryOnWindowsRocm of [true, undefined, false]) {
    await authority.ensure({ kind, disablePinnedMemoryOnWindowsRocm });
    authority.release({ kind });
  }
  assert.deepEqual(
    started.map(({ pinnedMemory }) => pinnedMemory),
    [false, true],
  );
});

test('a closed authority has ended its helpers and starts none', async () => {
  const { authority } = await openSetup();
  await authority.ensure({ kind: 'agent-bridge' });
  // Both helpers are reported as stopped, even ComfyUI, which was never started here. The hook at
  // the top closes this authority a second time.
  assert.deepEqual(
    (await authority.stopOwned()).map(({ status }) => status),
    ['stopped', 'stopped'],
  );
  await assert.rejects(authority.ensure({ kind: 'agent-bridge' }), { code: 'COMFY_RUNTIME_NOT_READY' });
});
