// The rules by which ComfyUI is held: one execution finds the memory of another's models free, a process that lost its
// graphics device is replaced, and an idle one ends or gives its models back.
import { unavailableService } from '../../config/contracts/unavailable-service.ts';
import type { Helper, HelperProcess } from '../runtime/helper-leases.ts';
import {
  COMFY_MANAGED_PORT,
  type ComfyAccess,
  type ComfyHealth,
  type ComfyOutcome,
  type ComfyPreparation,
  type ComfyRequest,
} from './comfy-access.ts';
import { createComfyLauncher } from './comfy-launch.ts';
import type { ComfyNote } from './left-comfy.ts';

/** Without access to ComfyUI, whoever wants one is refused with "COMFY_RUNTIME_UNAVAILABLE". */
export interface ComfyHelperOptions extends Partial<ComfyAccess> {
  hostPid: number;
  /** An idle ComfyUI runs on without its models. */
  keepComfyReady?: boolean;
  comfyIdleMs: number;
  /** Writes the paths of the models. */
  prepareComfy?(managedRoot: string | undefined): Promise<ComfyPreparation | undefined>;
  comfyNote?: ComfyNote;
  platform?: string;
}

const UNCERTAIN_MS = 30_000;
const FAILED_RELEASE_MS = 10_000;
/** A ComfyUI that ends takes along what it only previewed: whoever waited for a run first fetches its results. */
const FETCHING_MS = 60_000;

export function createComfyHelper(
  options: ComfyHelperOptions,
  process: HelperProcess,
): Helper<ComfyRequest, ComfyOutcome> {
  const { keepComfyReady = false, comfyIdleMs } = options;
  const unavailable = unavailableService<ComfyAccess>('COMFY_RUNTIME_UNAVAILABLE');
  const {
    healthProbe = unavailable.healthProbe,
    releaseComfyModels = unavailable.releaseComfyModels,
    comfySpec = unavailable.comfySpec,
  } = options;
  let releasingModels: Promise<void> | undefined;
  let reclaimAfterFailure = false;
  let releaseAfterRun = false;
  let executionOwner: string | null | undefined;

  const comfy = createComfyLauncher({
    process,
    healthProbe,
    comfySpec,
    hostPid: options.hostPid,
    platform: options.platform ?? globalThis.process.platform,
    prepareComfy: options.prepareComfy,
    comfyNote: options.comfyNote,
    onReplaced() {
      reclaimAfterFailure = false;
    },
  });
  const hasFault = () => comfy.hasDeviceFault(process.state());
  const hasToMakeRoom = () => reclaimAfterFailure || releaseAfterRun;

  /** The models of an earlier run make room, unless the process has work again by the time it would be asked. */
  async function renew(port: number): Promise<void> {
    const before = process.state();
    const isThatProcess = () => {
      const { ownership, status, port: itsPort, pid, generation } = process.state();
      return (
        process.isOwned() &&
        ownership === 'managed' &&
        status === 'ready' &&
        itsPort === port &&
        pid === before.pid &&
        generation === before.generation
      );
    };
    if (!isThatProcess()) return;
    await releaseModels(port, async () => {
      const health = await healthProbe(port);
      process.assertOpen();
      return health.ready && health.busy === false && isThatProcess();
    });
  }

  function releaseModels(port: number, confirmIdle?: () => Promise<boolean>): Promise<void> {
    const release = async () => {
      if (confirmIdle && !(await confirmIdle())) return;
      await releaseComfyModels(port);
      reclaimAfterFailure = false;
      releaseAfterRun = false;
      executionOwner = undefined;
    };
    const running = release().finally(() => {
      if (releasingModels === running) releasingModels = undefined;
    });
    releasingModels = running;
    return running;
  }

  return {
    idleMs: comfyIdleMs,
    doubtMs: Math.min(comfyIdleMs, UNCERTAIN_MS),

    async makeRoom({ port, executionOwner: owner }, { isFirst, allowStart }) {
      const hasNewOwner = Boolean(executionOwner) && owner !== undefined && owner !== executionOwner;
      const renews = isFirst && allowStart && (hasToMakeRoom() || hasNewOwner);
      if (renews && !releasingModels && !hasFault()) await renew(port || COMFY_MANAGED_PORT);
      await releasingModels;
    },

    async ensure(request, allowStart) {
      if (request.executionOwner !== undefined) executionOwner = request.executionOwner;
      return comfy.ensure(request, allowStart);
    },

    released({ failedRun, deviceFault, releaseAfterRun: wantsRelease } = {}) {
      if (failedRun) {
        const { pid, generation } = process.state();
        const isCurrent = deviceFault?.pid === pid && deviceFault?.generation === generation;
        if (deviceFault?.pid && isCurrent) comfy.reportDeviceFault(deviceFault);
        if (keepComfyReady || hasFault()) reclaimAfterFailure = true;
      }
      if (wantsRelease) releaseAfterRun = true;
      if (!hasToMakeRoom()) return comfyIdleMs;
      return keepComfyReady || hasFault() ? 0 : Math.min(comfyIdleMs, FETCHING_MS);
    },

    async isIdle() {
      const { port = COMFY_MANAGED_PORT } = process.state();
      const health = await healthProbe(port).catch((): ComfyHealth => ({ ready: false }));
      return health.busy === false && (health.ready || hasFault());
    },

    rest() {
      if (!keepComfyReady || hasFault()) return undefined;
      const { port = COMFY_MANAGED_PORT } = process.state();
      return releaseModels(port).then(
        () => ({}),
        () => ({ againMs: hasToMakeRoom() ? FAILED_RELEASE_MS : comfyIdleMs }),
      );
    },

    beforeStop: async () => releasingModels?.catch(() => {}),

    ended(isHeld) {
      comfy.forgetDeviceFault();
      reclaimAfterFailure = false;
      releaseAfterRun = false;
      // An execution that waited for the stop has named its own by now.
      if (!isHeld) executionOwner = undefined;
    },
  };
}
