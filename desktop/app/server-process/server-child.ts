/*
 * The local server as a child of the host: exactly one that is ready, started when somebody needs it, and replaced when
 * settings change that only its environment can carry.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { failure } from '../../../config/contracts/failure.ts';
import type { RuntimeAuthority } from '../../../local-backend/comfy/runtime-authority.ts';
import {
  AGENT_BRIDGE_PROTOCOL_VERSION,
  reusableManagedRuntime,
} from '../../../local-backend/runtime/agent-bridge-status.ts';
import type { RuntimeState } from '../../../local-backend/runtime/runtime-state-store.ts';
import type { RuntimeSupervisor } from '../../../local-backend/runtime/runtime-supervisor.ts';
import type { DesktopRuntime } from '../../runtime/desktop-runtime.ts';
import {
  agentBridgeEnvironment,
  type EnvironmentSettings,
  type ResourceLayout,
} from './server-environment.ts';
import { inspectLoopbackPort, waitForAgentBridge } from './server-readiness.ts';
import { type AgentBridgeRefreshAuthority, createAgentBridgeRefreshAuthority } from './server-refresh.ts';

/**
 * The name under which the supervisor keeps the process and the authority counts its leases; both
 * have to use the same one.
 */
export const AGENT_BRIDGE = 'agent-bridge';
/** From the application folder. */
export const SERVER_ENTRY = 'dist/programs/agentBridge.js';

export interface DesktopAgentBridgeLifecycle {
  /**
   * Joins no start that is under way; sharing one is what `ensureAgentBridge` adds.
   */
  startAgentBridge(): Promise<RuntimeState>;
  /** What everybody uses: callers share one start, and get the ready server. */
  ensureAgentBridge(): Promise<RuntimeState>;
  agentBridgeLeaseCount(): number;
  agentBridgeRefresh: AgentBridgeRefreshAuthority;
}

/**
 * Most of these are functions because they are asked anew at each start. The lifecycle can thus be
 * made before the supervisor and the authority exist, and a restart picks up changed settings.
 */
export interface AgentBridgeLifecycleOptions {
  app: DesktopRuntime['app'];
  getRuntimeSupervisor(): RuntimeSupervisor | undefined;
  getRuntimeAuthority(): RuntimeAuthority | undefined;
  getAgentProviderSettings?(): EnvironmentSettings | undefined;
  getConnectorCredentialSettings?(): EnvironmentSettings | undefined;
  getProjectsRoot(): string | undefined;
  /** Without one, models lie beside the projects. */
  modelFolder?: string;
  getResourceLayout(): ResourceLayout | undefined;
  getPort(): number;
  proxyEnvironment?(): Promise<Record<string, string>>;
  isQuitting?(): boolean;
  inspectPort?: typeof inspectLoopbackPort;
  waitReady?: typeof waitForAgentBridge;
  env?: NodeJS.ProcessEnv;
  platform?: string;
}

const STARTUP_MS = 60_000;
const PORT_DRAIN_MS = 4000;
const PORT_DRAIN_POLL_MS = 100;
const PASSING_STATE_MS = 30_000;
const PASSING_STATE_POLL_MS = 250;
/**
 * A status outside this list counts as passing, and `settledState` goes on polling while it lasts.
 */
const END_STATES: readonly string[] = ['ready', 'stopped', 'failed', 'error', 'crashed'];

export function createDesktopAgentBridgeLifecycle(
  options: AgentBridgeLifecycleOptions,
): DesktopAgentBridgeLifecycle {
  const { app, getRuntimeSupervisor, getRuntimeAuthority, isQuitting = () => false } = options;
  const { inspectPort = inspectLoopbackPort, waitReady = waitForAgentBridge } = options;
  const { env = process.env, platform = process.platform } = options;
  // The start that callers share, set only while one is running.
  let starting: Promise<RuntimeState> | undefined;

  // Repeated after the waits, because quitting may begin during any of them and no child should be
  // started then.
  const assertRunning = () => {
    if (isQuitting()) throw new Error('AGENT_BRIDGE_SHUTDOWN');
  };
  const readyServer = () => reusableManagedRuntime(getRuntimeSupervisor()?.snapshot(AGENT_BRIDGE));
  const agentBridgeLeaseCount = () =>
    Math.max(0, getRuntimeAuthority()?.snapshot().leases[AGENT_BRIDGE] ?? 0);

  /** The port of a server that has just ended may take a moment to become free. */
  async function isPortTaken(port: number, wasOurs: boolean): Promise<boolean> {
    // For a port that was not ours the limit is now, so a single look decides. For our own, up to
    // 4000 ms pass with pauses of 100 ms, which makes about 40 looks at most.
    const limit = Date.now() + (wasOurs ? PORT_DRAIN_MS : 0);
    while ((await inspectPort(port)).listening) {
      if (Date.now() >= limit) return true;
      await sleep(PORT_DRAIN_POLL_MS);
      assertRunning();
    }
    return false;
  }

  async function startAgentBridge(): Promise<RuntimeState> {
    assertRunning();
    const supervisor = getRuntimeSupervisor();
    if (!supervisor) throw new Error('RUNTIME_SUPERVISOR_UNAVAILABLE');
    const running = readyServer();
    if (running) return running;

    const port = options.getPort();
    const before = supervisor.snapshot(AGENT_BRIDGE);
    // Only a managed server that used this very port earns the patience; after a change of port, a
    // listener there is somebody else's.
    const isTaken = await isPortTaken(port, before.ownership === 'managed' && before.port === port);
    assertRunning();
    if (isTaken) throw new Error('AGENT_BRIDGE_PORT_OCCUPIED');
    // Read again, since the state may have changed during the wait. The port is free by now, so
    // the record of an external server is dropped before our own takes its name.
    if (supervisor.snapshot(AGENT_BRIDGE).ownership === 'external') supervisor.forgetExternal(AGENT_BRIDGE);
    const entry = join(app.path('app'), SERVER_ENTRY);
    if (!existsSync(entry)) throw new Error('AGENT_BRIDGE_ENTRY_MISSING');
    const projectsRoot = options.getProjectsRoot() ?? join(app.path('documents'), 'Fabrio', 'projects');
    // It becomes the child's working directory, and a process can't be spawned in a folder that
    // doesn't exist.
    mkdirSync(projectsRoot, { recursive: true });
    const proxy = (await options.proxyEnvironment?.()) ?? {};
    // The last look before the child is started, as reading the proxy may have taken a while.
    assertRunning();

    const folder = app.path('app');
    // The environment is put together here and stays as it is for the life of the process, which
    // is why a changed setting needs a restart.
    const state = await supervisor.start(AGENT_BRIDGE, {
      managedKind: AGENT_BRIDGE,
      command: process.execPath,
      args: [entry],
      cwd: projectsRoot,
      windowsHide: true,
      env: agentBridgeEnvironment({
        app,
        port,
        projectsRoot,
        modelFolder: options.modelFolder,
        layout: options.getResourceLayout() ?? { resourceRoot: folder, configRoot: join(folder, 'config') },
        settings: [options.getAgentProviderSettings?.(), options.getConnectorCredentialSettings?.()],
        proxy,
        env,
        platform,
      }),
      port,
      startupTimeoutMs: STARTUP_MS,
      protocolVersion: AGENT_BRIDGE_PROTOCOL_VERSION,
      // Ends the probing as soon as the child is gone. Both fields are needed: a child that was
      // killed by a signal has a `signalCode` while its `exitCode` stays null.
      readiness: ({ pid, child }) =>
        waitReady(
          port,
          pid,
          AGENT_BRIDGE_PROTOCOL_VERSION,
          () => child.exitCode === null && !child.signalCode,
        ),
    });
    const settled = await settledState(supervisor, state);
    if (settled.status === 'ready') return settled;
    // The supervisor's error code, or else the status itself. A child that exits at once gives
    // `AGENT_BRIDGE_START_FAILED:CHILD_EXIT`, and one that never settles is reported with the
    // status it was stuck in.
    const reason = settled.errorCode ?? settled.status;
    throw Object.assign(failure('AGENT_BRIDGE_START_FAILED', { reason }), { state: settled });
  }

  // Polls for up to 30 seconds, about 120 times, and then returns the last state instead of
  // throwing; the caller judges whether it is ready.
  async function settledState(supervisor: RuntimeSupervisor, state: RuntimeState): Promise<RuntimeState> {
    const limit = Date.now() + PASSING_STATE_MS;
    let current = state;
    while (!END_STATES.includes(current.status) && Date.now() < limit) {
      await sleep(PASSING_STATE_POLL_MS);
      assertRunning();
      current = supervisor.snapshot(AGENT_BRIDGE);
    }
    return current;
  }

  // It is given `startAgentBridge` and not `ensureAgentBridge`, since the latter waits for a
  // refresh itself and the two would wait for each other.
  const agentBridgeRefresh = createAgentBridgeRefreshAuthority({
    leaseCount: agentBridgeLeaseCount,
    currentManaged: () => getRuntimeSupervisor()?.owns(AGENT_BRIDGE) ?? false,
    async stopOwned() {
      const authority = getRuntimeAuthority();
      if (!authority) throw new Error('RUNTIME_SUPERVISOR_UNAVAILABLE');
      return authority.stopOwned(AGENT_BRIDGE);
    },
    start: startAgentBridge,
    isQuitting,
  });

  return Object.freeze({
    startAgentBridge,
    async ensureAgentBridge() {
      assertRunning();
      // Comes before the look for a running server, so that a waiting setting takes effect before
      // the caller is handed the old process.
      const refreshed = await agentBridgeRefresh.refreshWhenIdle();
      const running = refreshed.restarted ? refreshed.state : readyServer();
      if (running) return running;
      // Nothing is awaited between the look for a ready server and this assignment, so two callers
      // can't both begin a start. It is cleared after a failure too, so the next call tries again
      // instead of getting the old error.
      starting ??= startAgentBridge().finally(() => {
        starting = undefined;
      });
      return starting;
    },
    agentBridgeLeaseCount,
    agentBridgeRefresh,
  } satisfies DesktopAgentBridgeLifecycle);
}
