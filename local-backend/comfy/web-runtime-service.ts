/*
 * The runtimes of the local server. The server itself is one for its clients, always there; the only one that it starts,
 * lends and ends is ComfyUI.
 */
import { join } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { startChild } from '../processes/child-process.ts';
import type { ProcessIdentity } from '../runtime/helper-leases.ts';
import { inspectPort } from '../runtime/loopback-port.ts';
import type { RuntimeState } from '../runtime/runtime-state-store.ts';
import {
  createRuntimeSupervisor,
  type RuntimeOutput,
  type RuntimeSupervisor,
  type RuntimeSupervisorOptions,
} from '../runtime/runtime-supervisor.ts';
import { terminateOwnedProcess } from '../runtime/runtimeProcessBoundary.ts';
import { COMFY_MANAGED_PORT, type ComfyRequest } from './comfy-access.ts';
import {
  createRuntimeAuthority,
  type HelperKind,
  type LeasedRuntime,
  type RuntimeAuthority,
  type RuntimeAuthorityOptions,
  type RuntimeAuthoritySnapshot,
  type RuntimeLeaseRequest,
  type RuntimeReleaseOptions,
} from './runtime-authority.ts';

export interface WebRuntimeService {
  status(): RuntimeAuthoritySnapshot & { managedComfyRootReady: boolean };
  ensure(payload: RuntimeLeaseRequest, execution?: { allowStart?: boolean }): Promise<LeasedRuntime>;
  release(payload: { kind: HelperKind }, outcome?: RuntimeReleaseOptions): LeasedRuntime;
  /** Hears the standard error of exactly this process. Answers the end of the subscription. */
  observeOutput(
    process: ProcessIdentity & { kind: HelperKind },
    listener: (output: RuntimeOutput) => void,
  ): () => void;
  /** Has ComfyUI up and running before somebody needs it. */
  prewarm(payload?: PrewarmRequest): Promise<LeasedRuntime | { skipped: string }>;
  /** Ends all that was started, for good. */
  shutdown(): Promise<[RuntimeState, RuntimeState]>;
  /** These two are there to be looked at. */
  readonly _authority: RuntimeAuthority;
  readonly _supervisor: RuntimeSupervisor;
}

export type PrewarmRequest = Pick<
  ComfyRequest,
  'managedRoot' | 'launchArgs' | 'disablePinnedMemoryOnWindowsRocm'
>;

/** Finds the folder of a ComfyUI that the program may start. */
export interface ComfyRoots {
  isManagedRootReady(root: string | undefined): boolean;
  resolveManagedRoot(configured: string | undefined): string | undefined;
  discoverComfyRoot(): string | undefined;
}

export interface WebRuntimeServiceOptions
  extends Partial<ComfyRoots>,
    Partial<Pick<RuntimeSupervisorOptions, 'inspectPort' | 'spawnProcess' | 'terminateProcess'>>,
    Pick<
      RuntimeAuthorityOptions,
      'healthProbe' | 'comfySpec' | 'prepareComfy' | 'releaseComfyModels' | 'keepComfyReady' | 'comfyNote'
    > {
  supervisor?: RuntimeSupervisor;
  /** The user's choice, which may change. */
  comfyRoot?(): string;
  discoverManagedRoot?: boolean;
  idleMs?: number;
  comfyIdleMs?: number;
  env?: NodeJS.ProcessEnv;
}

/** It starts the next server, too, should this one be killed. */
const STARTER = process.ppid;
const IDLE_MS = 30_000;
const COMFY_IDLE_MS = 300_000;
/** Where idleness costs no more than the models. */
const KEPT_COMFY_IDLE_MS = 90_000;
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export function createWebRuntimeService(
  projectRoot: string,
  options: WebRuntimeServiceOptions = {},
): WebRuntimeService {
  const { env = process.env, keepComfyReady = false } = options;
  const { isManagedRootReady = () => false, resolveManagedRoot = () => undefined } = options;
  const supervisor =
    options.supervisor ??
    createRuntimeSupervisor({
      archiveDirectory: join(projectRoot, '.quillion', 'runtime-diagnostics'),
      inspectPort: options.inspectPort ?? inspectPort,
      spawnProcess: options.spawnProcess ?? spawnRuntime,
      terminateProcess: options.terminateProcess ?? terminateOwnedProcess,
    });
  const generalIdle = [options.idleMs, env.QUILLION_RUNTIME_IDLE_MS];
  const authority = createRuntimeAuthority({
    supervisor,
    hostPid: process.pid,
    async ensureAgentBridge() {
      throw failure('WEB_BACKEND_IS_AGENT_BRIDGE');
    },
    keepComfyReady,
    idleMs: firstInterval(...generalIdle, IDLE_MS),
    comfyIdleMs: firstInterval(
      options.comfyIdleMs,
      env.QUILLION_COMFY_IDLE_MS,
      ...generalIdle,
      keepComfyReady ? KEPT_COMFY_IDLE_MS : COMFY_IDLE_MS,
    ),
    healthProbe: options.healthProbe,
    comfySpec: options.comfySpec,
    prepareComfy: options.prepareComfy,
    comfyNote: options.comfyNote,
    releaseComfyModels: options.releaseComfyModels,
  });
  let configured: string | undefined = configuredRoot();
  let usable = usableRoot(configured);
  const ensuring = new Set<Promise<LeasedRuntime>>();
  let prewarming: { key: string; result: Promise<LeasedRuntime> } | undefined;
  let isClosed = false;

  function configuredRoot(): string | undefined {
    return options.comfyRoot?.() || env.QUILLION_COMFY_ROOT;
  }

  function managedRoot(): string | undefined {
    const now = configuredRoot();
    if (now !== configured) usable = usableRoot(now);
    configured = now;
    return usable;
  }

  function usableRoot(configured: string | undefined): string | undefined {
    try {
      const root = resolveManagedRoot(configured);
      if (isManagedRootReady(root)) return root;
      return options.discoverManagedRoot === false ? undefined : options.discoverComfyRoot?.();
    } catch (error) {
      // A damaged folder is no reason for the server not to start. Whoever names it is told.
      console.error('[agent-bridge] the ComfyUI folder can’t be used:', error);
      return undefined;
    }
  }

  const assertOpen = () => {
    if (isClosed) throw failure('RUNTIME_SERVICE_CLOSED');
  };
  const ownState = (): RuntimeState => ({
    name: 'agent-bridge',
    ownership: 'external',
    status: 'ready',
    generation: 1,
    restartCount: 0,
    pid: process.pid,
    port: Number(env.QUILLION_AGENT_PORT || 17331),
    detail: 'Web LocalBackend host',
    updatedAt: Date.now(),
  });

  async function ensureLeased(payload: ComfyRequest, execution?: { allowStart?: boolean }) {
    assertOpen();
    const request = { ...payload, managedRoot: payload.managedRoot || managedRoot() };
    const pending = authority.ensure(request, execution);
    ensuring.add(pending);
    try {
      return await pending;
    } finally {
      ensuring.delete(pending);
    }
  }

  async function startPrewarm(payload: PrewarmRequest, before: Promise<unknown> | undefined) {
    await before?.catch(() => {});
    const kind = 'comfyui';
    const state = await ensureLeased({ ...payload, kind, port: COMFY_MANAGED_PORT }, { allowStart: true });
    // From now on it stays up for the idle time, whether or not anybody comes.
    authority.release({ kind });
    return state;
  }

  return Object.freeze({
    _authority: authority,
    _supervisor: supervisor,

    status() {
      const { helpers, ...rest } = authority.snapshot();
      return {
        ...rest,
        helpers: [ownState(), ...helpers.filter(({ name }) => name !== 'agent-bridge')],
        managedComfyRootReady: isManagedRootReady(managedRoot()),
      };
    },

    async ensure(payload, execution) {
      if (payload.kind === 'agent-bridge') return { ...ownState(), leaseCount: 1 };
      // One that may start finds what the prewarm has started; one that may not has nothing to wait for.
      if (payload.kind === 'comfyui' && execution?.allowStart !== false) {
        await prewarming?.result.catch(() => {});
      }
      return ensureLeased(payload, execution);
    },

    release(payload, outcome) {
      if (payload.kind === 'agent-bridge') return { ...ownState(), leaseCount: 0 };
      return authority.release(payload, outcome);
    },

    observeOutput: ({ kind, pid, generation }, listener) =>
      supervisor.observeOutput({ name: kind, pid, generation }, listener),

    async prewarm(payload = {}) {
      assertOpen();
      const root = payload.managedRoot || managedRoot();
      if (!isManagedRootReady(root)) return { skipped: 'COMFY_MANAGED_ROOT_REQUIRED' };
      const { launchArgs, disablePinnedMemoryOnWindowsRocm } = payload;
      const key = JSON.stringify([root, launchArgs, disablePinnedMemoryOnWindowsRocm === true]);
      if (prewarming?.key === key) return prewarming.result;
      const result = startPrewarm({ ...payload, managedRoot: root }, prewarming?.result).finally(() => {
        if (prewarming === started) prewarming = undefined;
      });
      const started = { key, result };
      prewarming = started;
      return result;
    },

    async shutdown() {
      isClosed = true;
      await authority.stopOwned();
      await Promise.allSettled(ensuring);
      // What was just being started is up by now.
      return authority.stopOwned();
    },
  } satisfies WebRuntimeService);
}

/** The first that is a length of time. Anything else would make a timer fire at once, again and again. */
function firstInterval(...sources: (number | string | undefined)[]): number {
  const interval = sources.map(Number).find((ms) => ms > 0) as number;
  return Math.min(interval, LONGEST_TIMER_MS);
}

function spawnRuntime({
  command,
  args = [],
  cwd,
  env,
}: Parameters<RuntimeSupervisorOptions['spawnProcess']>[0]) {
  return startChild(command, args, { cwd, env, heir: STARTER, stdio: ['ignore', 'ignore', 'pipe'] }).process;
}
