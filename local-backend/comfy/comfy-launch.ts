// Answers a ready ComfyUI: the running one when it fits the request, a reloaded or new one when it may be started.
import { resolve } from 'node:path';
import { failure, finding } from '../../config/contracts/failure.ts';
import { adoptedProcess } from '../processes/adopted-process.ts';
import type { HelperProcess, ProcessIdentity } from '../runtime/helper-leases.ts';
import type { RuntimeSpec } from '../runtime/runtime-start.ts';
import type { RuntimeState } from '../runtime/runtime-state-store.ts';
import {
  COMFY_EXTERNAL_PORT,
  COMFY_MANAGED_PORT,
  COMFY_SILENT,
  type ComfyAccelerator,
  type ComfyAccess,
  type ComfyHealth,
  type ComfyPreparation,
  type ComfyRequest,
} from './comfy-access.ts';
import type { ComfyNote, StartedWith } from './left-comfy.ts';

interface ComfyLaunch extends ProcessIdentity, StartedWith {}

type ReadyComfy = RuntimeState & { health: ComfyHealth };

export interface ComfyLauncher {
  ensure(request: ComfyRequest, allowStart: boolean): Promise<ReadyComfy>;
  /** The process whose graphics device no longer works. */
  reportDeviceFault(fault: ProcessIdentity): void;
  hasDeviceFault(state: RuntimeState): boolean;
  forgetDeviceFault(): void;
}

export interface ComfyLauncherOptions extends Pick<ComfyAccess, 'healthProbe' | 'comfySpec'> {
  process: HelperProcess;
  hostPid: number;
  platform: string;
  prepareComfy?: (managedRoot: string | undefined) => Promise<ComfyPreparation | undefined>;
  /** Of what was started here; without it a ComfyUI that an earlier server has left is a stranger. */
  comfyNote?: ComfyNote;
  /** Another process than the faulted one is ready. */
  onReplaced(): void;
}

const TOO_OLD = 'COMFY_RUNTIME_TOO_OLD';
const NO_GRAPHICS_CARD = /not compiled with CUDA|Found no NVIDIA driver|No CUDA GPUs/i;

/** Its last words say why; nothing where it had none. */
function endedStarting({ stderrTail = '', errorCode, status }: RuntimeState) {
  const said = stderrTail
    .split('\n')
    .map((line) => line.trim())
    .findLast(Boolean);
  if (!said) return undefined;
  const code = NO_GRAPHICS_CARD.test(stderrTail) ? 'comfy_needs_processor' : 'comfy_ended_starting';
  return failure(code, { text: errorCode!, said, runtimeStatus: status });
}

export function createComfyLauncher(options: ComfyLauncherOptions): ComfyLauncher {
  const { process, healthProbe, comfySpec, prepareComfy } = options;
  /** Of the last process that was started here and confirmed. */
  let comfyPaths: ComfyLaunch | undefined;
  let faultedComfyDevice: ProcessIdentity | undefined;
  /** The start or reload that is not on record yet. */
  let launching: Promise<unknown> | undefined;
  /** Those who wait for it hold a lease, but no run that it could end. */
  let waiting = 0;

  const current = process.state;
  const isSame = (identity: Partial<ProcessIdentity> | undefined, state: RuntimeState) =>
    identity?.pid !== undefined && identity.pid === state.pid && identity.generation === state.generation;
  const isServing = (state: RuntimeState, port: number) =>
    process.isOwned() && state.ownership === 'managed' && state.status === 'ready' && state.port === port;

  async function confirmedComfyReady(state: RuntimeState, port: number): Promise<ReadyComfy> {
    if (state.status !== 'ready' || state.port !== port) {
      if (state.lastError === TOO_OLD) throw failure(TOO_OLD);
      const ended = state.errorCode === 'CHILD_EXIT' && endedStarting(state);
      if (ended) throw ended;
      throw failure(state.errorCode ?? 'COMFY_RUNTIME_NOT_READY', { runtimeStatus: state.status });
    }
    const health = await healthProbe(port);
    const now = current();
    if (!health.ready || !isServing(now, port) || !isSame(state, now)) {
      throw notReady(health, now);
    }
    return { ...now, health };
  }

  async function preparePaths(managedRoot: string | undefined): Promise<string | undefined> {
    if (!prepareComfy) return undefined;
    const prepared = await prepareComfy(managedRoot);
    if (prepared?.skipped || !prepared?.signature) {
      throw failure(prepared?.skipped || 'COMFY_MODEL_PATHS_UNAVAILABLE');
    }
    return prepared.signature;
  }

  function rememberPaths(state: RuntimeState, launch: StartedWith): void {
    const pid = state.pid as number;
    comfyPaths = { ...launch, pid, generation: state.generation };
    options.comfyNote
      ?.write(pid, launch)
      .catch((error) => console.error('[comfyui] its process could not be noted:', error));
    if (faultedComfyDevice && !isSame(faultedComfyDevice, state)) {
      faultedComfyDevice = undefined;
      options.onReplaced();
    }
  }

  async function ensure(request: ComfyRequest, allowStart: boolean): Promise<ReadyComfy> {
    const port = request.port || COMFY_MANAGED_PORT;
    if (port !== COMFY_MANAGED_PORT && port !== COMFY_EXTERNAL_PORT) throw new Error('COMFY_PORT_INVALID');
    const root = rootIdentity(request.managedRoot);
    const launchArgs = (request.launchArgs ?? '').split(/\s+/).filter(Boolean).join(' ');
    if (isServing(current(), port)) await whileWaiting(launching);
    const before = current();
    const keepsPolicy =
      request.disablePinnedMemoryOnWindowsRocm === undefined &&
      isServing(before, port) &&
      isSame(comfyPaths, before) &&
      comfyPaths?.root === root &&
      comfyPaths.disablePinnedMemoryOnWindowsRocm;
    const disablePinnedMemoryOnWindowsRocm =
      options.platform === 'win32' &&
      (request.disablePinnedMemoryOnWindowsRocm === true || keepsPolicy === true);
    const launch = { root, launchArgs, disablePinnedMemoryOnWindowsRocm };
    const specFor = (accelerator?: ComfyAccelerator) =>
      comfySpec(
        request.managedRoot,
        options.hostPid,
        request.launchArgs,
        accelerator && (() => ({ ...accelerator, available: true })),
        { disablePinnedMemoryOnWindowsRocm, signal: process.closing, platform: options.platform },
      );

    if (isServing(before, port)) {
      const isRootChanged = comfyPaths ? comfyPaths.root !== root : root !== '';
      if (!allowStart) {
        if (isRootChanged) throw failure('COMFY_MANAGED_START_FORBIDDEN');
        return confirmedComfyReady(before, port);
      }
      const needsReset = isSame(faultedComfyDevice, before);
      const isChanged = isRootChanged || areArgumentsChanged(before, launch);
      if (!prepareComfy && !isChanged && !needsReset) return confirmedComfyReady(before, port);
      const signature = await preparePaths(request.managedRoot);
      const isPrepared = isSame(comfyPaths, before) && comfyPaths?.signature === signature;
      if (!isChanged && !needsReset && isPrepared) return confirmedComfyReady(before, port);

      const health = await healthProbe(port);
      assertReloadable(health, before, needsReset);
      const isKnown =
        !isRootChanged &&
        !needsReset &&
        health.ready &&
        ['amd-rocm', 'nvidia-cuda', 'directml'].includes(health.accelerator.backend);
      const restart = async (spec: RuntimeSpec) => {
        assertReloadable(await healthProbe(port), before, needsReset);
        return process.restart(spec);
      };
      const building = specFor(isKnown ? health.accelerator : undefined);
      return recorded(building, restart, port, { ...launch, signature });
    }

    const health = await healthProbe(port);
    if (isServing(current(), port)) return ensure(request, allowStart);
    // What another request is just starting may answer already, and is nobody else's.
    const isOurs = process.isOwned() && current().port === port;
    const isThere = health.ready || health.isSilent === true;
    if (isThere && !isOurs && port === COMFY_MANAGED_PORT && (await takeUp(health))) {
      return ensure(request, allowStart);
    }
    if (health.ready && !isOurs) {
      if (port === COMFY_EXTERNAL_PORT) await endIdle();
      if (request.enforceRoot === true) throw failure('COMFY_MODEL_RUNTIME_EXTERNAL');
      const detail = `ComfyUI ${health.version}`;
      return { ...process.observeExternal({ port, ready: true, detail }), health };
    }
    if (port === COMFY_EXTERNAL_PORT) {
      if (!health.ready && health.isTooOld) throw failure(TOO_OLD);
      throw !health.ready && health.isSilent
        ? notReady(health, current())
        : new Error('EXTERNAL_COMFY_UNAVAILABLE');
    }
    if (!allowStart) throw failure('COMFY_MANAGED_START_FORBIDDEN');
    if (current().ownership === 'external') process.forgetExternal();
    const signature = await preparePaths(request.managedRoot);
    while (launching) await launching;
    process.assertOpen();
    // What another request has started meanwhile is judged like any running process.
    if (isServing(current(), port)) return ensure(request, allowStart);
    const start = async (spec: RuntimeSpec) => {
      process.assertOpen();
      return process.start(spec);
    };
    return recorded(specFor(), start, port, { ...launch, signature });
  }

  /** Whether it is one that an earlier server has started and left behind. */
  async function takeUp(health: ComfyHealth): Promise<boolean> {
    const found = await options.comfyNote?.find();
    if (!found || process.isOwned()) return false;
    const { pid, ...launch } = found;
    const providers = health.ready ? { accelerator: health.accelerator } : {};
    const details = { port: COMFY_MANAGED_PORT, providers };
    rememberPaths(process.adopt(adoptedProcess(pid), details), launch);
    return true;
  }

  /** Whoever uses another ComfyUI now has no more work for the one that was started here. */
  async function endIdle(): Promise<void> {
    if (!process.isOwned()) return;
    const { busy } = await healthProbe(current().port ?? COMFY_MANAGED_PORT);
    if (busy === false && process.leaseCount() - waiting === 1) await process.stop();
  }

  /**
   * Looking at the hardware may take half a minute, and others wait for it: `run` judges anew what it does. A request that
   * can't be built fails alone; a start that fails does so for all who wait.
   */
  function recorded(
    building: Promise<RuntimeSpec>,
    run: (spec: RuntimeSpec) => Promise<RuntimeState>,
    port: number,
    launch: StartedWith,
  ): Promise<ReadyComfy> {
    const record = async () => {
      const state = await confirmedComfyReady(await run(await building), port);
      rememberPaths(state, launch);
      return state;
    };
    const launched = record();
    const shared = building
      .then(
        () => launched,
        () => {},
      )
      .finally(() => {
        launching = undefined;
      });
    shared.catch(() => {});
    launching = shared;
    return launched;
  }

  async function whileWaiting(launch: Promise<unknown> | undefined): Promise<void> {
    waiting += 1;
    await launch?.catch(() => {});
    waiting -= 1;
  }

  /** Pinned memory is switched off by an argument of the application's own, which the launch text may hold as well. */
  function areArgumentsChanged(running: RuntimeState, launch: StartedWith) {
    if ((comfyPaths?.launchArgs ?? '') !== launch.launchArgs) return true;
    const accelerator = running.providers?.accelerator as Partial<ComfyAccelerator> | undefined;
    return (
      accelerator?.backend === 'amd-rocm' &&
      !launch.launchArgs.split(' ').includes('--disable-pinned-memory') &&
      (comfyPaths?.disablePinnedMemoryOnWindowsRocm ?? false) !== launch.disablePinnedMemoryOnWindowsRocm
    );
  }

  /** Nobody else may lose a run by the reload. */
  function assertReloadable(health: ComfyHealth, before: RuntimeState, needsReset: boolean): void {
    if (health.busy === true || process.leaseCount() - waiting !== 1)
      throw failure('COMFY_MODEL_PATHS_REFRESH_PENDING');
    const isIdle = health.busy === false && (health.ready || needsReset);
    if (!isIdle || !process.isOwned() || !isSame(before, current())) {
      throw failure('COMFY_RUNTIME_NOT_READY');
    }
    process.assertOpen();
  }

  return Object.freeze({
    ensure,
    reportDeviceFault(fault) {
      faultedComfyDevice = { pid: fault.pid, generation: fault.generation };
    },
    hasDeviceFault: (state) => isSame(faultedComfyDevice, state),
    forgetDeviceFault() {
      faultedComfyDevice = undefined;
    },
  } satisfies ComfyLauncher);
}

function notReady(health: ComfyHealth, { status }: RuntimeState): Error {
  const isSilent = !health.ready && health.isSilent;
  const values = { runtimeStatus: status, ...(isSilent && { reason: finding(COMFY_SILENT) }) };
  return failure('COMFY_RUNTIME_NOT_READY', values);
}

/** Two texts of one folder are the same root; links are not followed. */
function rootIdentity(root: string | undefined): string {
  return root ? resolve(root) : '';
}
