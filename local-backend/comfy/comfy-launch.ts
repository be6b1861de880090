// Answers a ready ComfyUI: the running one when it fits the request, a reloaded or new one when it may be started.
import { resolve } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import type { HelperProcess, ProcessIdentity } from '../runtime/helper-leases.ts';
import type { RuntimeSpec } from '../runtime/runtime-start.ts';
import type { RuntimeState } from '../runtime/runtime-state-store.ts';
import {
  COMFY_EXTERNAL_PORT,
  COMFY_MANAGED_PORT,
  type ComfyAccelerator,
  type ComfyAccess,
  type ComfyHealth,
  type ComfyPreparation,
  type ComfyRequest,
} from './comfy-access.ts';

/** With what a process was started. */
interface ComfyLaunch extends ProcessIdentity {
  signature?: string;
  root: string;
  launchArgs: string;
  disablePinnedMemoryOnWindowsRocm: boolean;
}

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
  /** Another process than the faulted one is ready. */
  onReplaced(): void;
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
      throw failure(state.errorCode ?? 'COMFY_RUNTIME_NOT_READY', { runtimeStatus: state.status });
    }
    const health = await healthProbe(port);
    const now = current();
    if (!health.ready || !isServing(now, port) || !isSame(state, now)) {
      throw failure('COMFY_RUNTIME_NOT_READY', { runtimeStatus: now.status });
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

  function rememberPaths(state: RuntimeState, launch: Omit<ComfyLaunch, keyof ProcessIdentity>): void {
    comfyPaths = { ...launch, pid: state.pid as number, generation: state.generation };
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
    if (health.ready && !isOurs) {
      if (request.enforceRoot === true) throw failure('COMFY_MODEL_RUNTIME_EXTERNAL');
      const detail = `ComfyUI ${health.version}`;
      return { ...process.observeExternal({ port, ready: true, detail }), health };
    }
    if (port === COMFY_EXTERNAL_PORT) {
      throw !health.ready && health.isSilent
        ? failure('COMFY_RUNTIME_NOT_READY')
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

  /**
   * Looking at the hardware may take half a minute, and others wait for it: `run` judges anew what it does. A request that
   * can't be built fails alone; a start that fails does so for all who wait.
   */
  function recorded(
    building: Promise<RuntimeSpec>,
    run: (spec: RuntimeSpec) => Promise<RuntimeState>,
    port: number,
    launch: Omit<ComfyLaunch, keyof ProcessIdentity>,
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
  function areArgumentsChanged(running: RuntimeState, launch: Omit<ComfyLaunch, keyof ProcessIdentity>) {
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

/** Two texts of one folder are the same root; links are not followed. */
function rootIdentity(root: string | undefined): string {
  return root ? resolve(root) : '';
}
