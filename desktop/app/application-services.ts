// Brings the host's services to life, in one order, once the application starts.
import { join } from 'node:path';
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import {
  createRuntimeAuthority,
  type RuntimeAuthority,
} from '../../local-backend/comfy/runtime-authority.ts';
import { attachProjectCanvasStore } from '../../local-backend/repositories/canvases/canvas-collection.ts';
import {
  createWorkerProjectStoreManager,
  type WorkerProjectStoreManager,
} from '../../local-backend/repositories/manager/worker-manager.ts';
import { cleanupLegacyAutomatedProjects } from '../../local-backend/repositories/projects/automated-project-cleanup.ts';
import {
  type ApplicationResourceLayout,
  createApplicationResourceLayout,
} from '../../local-backend/runtime/application-resources.ts';
import type { RuntimeState } from '../../local-backend/runtime/runtime-state-store.ts';
import {
  createRuntimeSupervisor,
  type RuntimeSupervisor,
} from '../../local-backend/runtime/runtime-supervisor.ts';
import { type CrashRecoveryManager, createCrashRecoveryManager } from '../release/crashes/crash-recovery.ts';
import {
  installMainProcessCrashHandlers,
  RECOVERED_SWITCH,
} from '../release/crashes/main-process-crash-handlers.ts';
import type { DesktopRuntime, IpcRegistry } from '../runtime/desktop-runtime.ts';
import type { DesktopPreferences } from '../shared/desktop-preferences.ts';
import { askWhoseFolder } from '../storage/folder-from-elsewhere.ts';
import { openStorageFolders, openTemporaryFolders, type StorageFolders } from '../storage/storage-roots.ts';
import { loadAgentProfileBundle } from './agent-profile-bundle.ts';
import { usualModelFolder } from './application-folders.ts';
import { importUrls } from './browser-import/protocol-lifecycle.ts';
import { fanOutProjectChanges } from './change-fan-out.ts';
import type { Speaking } from './dialog-texts.ts';
import { AGENT_BRIDGE } from './server-process/server-child.ts';
import { inspectLoopbackPort, selectAgentBridgePort } from './server-process/server-readiness.ts';
import type { AgentBridgeRequestAuthority } from './server-process/server-requests.ts';
import { createProcessSpawner, terminateManagedBridge } from './server-process/supervised-processes.ts';

/** Each member is there from its step on, and stays; only the runtime authority is made anew after a late cancel. */
export interface DesktopApplicationServices {
  /**
   * Set only once the question about the folder has been settled, so it stays undefined a little
   * longer than storage does.
   */
  projectsRoot?: string;
  storage?: StorageFolders;
  agentBridgePort?: number;
  resourceLayout?: ApplicationResourceLayout;
  crashRecovery?: CrashRecoveryManager;
  runtimeSupervisor?: RuntimeSupervisor;
  runtimeAuthority?: RuntimeAuthority;
  projectStore?: WorkerProjectStoreManager;
}

export interface ServiceInitialisation {
  runtime: DesktopRuntime;
  /** The persistence-aware one. */
  ipc: IpcRegistry;
  args: readonly string[];
  reader: Speaking;
  preferences: DesktopPreferences;
  /** Holds the projects of a run that only looks over the build. */
  temporaryFolder: string | undefined;
  initialBridgePort: number;
  requests: AgentBridgeRequestAuthority;
  /**
   * Must look up the supervisor and the authority when it is called, since neither exists yet when
   * these options are put together.
   */
  ensureAgentBridge(): Promise<RuntimeState>;
  /** Makes ready for an end that may come from now on. */
  onRuntimeInitialized(): void;
  beforeFatalExit(): Promise<void>;
}

/**
 * Fills the object it was given, step by step, instead of building a new one: getters handed out
 * earlier read the same object and see each service from its assignment on. A step that throws
 * leaves the members before it set and those after it undefined, so callers outside must still
 * expect gaps until the promise resolves.
 */
export async function initializeDesktopApplicationServices(
  services: DesktopApplicationServices,
  options: ServiceInitialisation,
): Promise<Required<DesktopApplicationServices>> {
  const { runtime, ipc, args, requests } = options;
  const { app } = runtime;
  options.preferences.applyRuntime();

  // Storage comes first because the projects root it yields goes into the question, the resource
  // layout and the store below. With a temporary folder, neither the arguments nor the reader have
  // a say in where projects go.
  services.storage = options.temporaryFolder
    ? await openTemporaryFolders(options.temporaryFolder)
    : await openStorageFolders(runtime, args, options.reader);
  const projectsRoot = services.storage.projects.root;
  // Awaited before the root is published: if this rejects, services.projectsRoot stays undefined
  // and no port, supervisor or store is set up.
  await askWhoseFolder(runtime, options.reader, projectsRoot);
  services.projectsRoot = projectsRoot;
  // Settled before the origin is built from it. The page gets that origin as a fixed string, so a
  // later change of the port would not reach it.
  services.agentBridgePort = await selectAgentBridgePort(options.initialBridgePort);
  const modelFolder = usualModelFolder(args, app.path('documents'));
  services.resourceLayout = createApplicationResourceLayout(projectsRoot, app.path('app'), modelFolder);
  const origin = `http://127.0.0.1:${services.agentBridgePort}`;
  // Read once here; each request for the bundle is answered with this same object.
  const profiles = loadAgentProfileBundle(services.resourceLayout.resourceRoot);
  ipc.value(CHANNELS.agentProfileBundle, () => profiles);
  ipc.value(CHANNELS.agentBridgeOrigin, () => origin);

  // Started ahead of the supervisor and the store, so that failures in those steps find the fatal
  // error handlers installed. The caller tells by this member whether to report a failed start
  // itself or to throw on.
  services.crashRecovery = startCrashRecovery(options);

  services.runtimeSupervisor = createRuntimeSupervisor({
    archiveDirectory: join(app.path('userData'), 'runtime-diagnostics'),
    spawnProcess: createProcessSpawner({
      // Read at the time of the call: the supervisor is still being created while this spawner is
      // built, so the member is undefined until the assignment is done. Calling it during creation
      // would fail.
      bridgeState: () => services.runtimeSupervisor!.snapshot(AGENT_BRIDGE),
      onBridgeCrash: requests.recoverManaged,
    }),
    terminateProcess: terminateManagedBridge,
    inspectPort: inspectLoopbackPort,
  });
  // Has to follow the supervisor, which it passes on as present without a check.
  openRuntimeAuthority(services, options.ensureAgentBridge);
  ipc.handle(CHANNELS.systemAppearance, () => runtime.theme.current());
  options.onRuntimeInitialized();

  // The bare manager does the cleanup, the listing and the change events; the store that others
  // get is the one with canvases attached.
  const manager = createWorkerProjectStoreManager(projectsRoot);
  services.projectStore = attachProjectCanvasStore(projectsRoot, manager);
  // Awaited ahead of the listing and the listener below, so the first list is asked for after the
  // cleanup, and changes made by the cleanup are not fanned out.
  await cleanupLegacyAutomatedProjects(manager, projectsRoot);
  // The store's thread takes its time to start: it does so while the window opens, not when the page first asks.
  manager.listProjects().catch(() => {});
  manager.onChanged(
    fanOutProjectChanges({
      broadcast: runtime.windows.broadcast,
      // A supervisor that is not there yet gives an empty status, which is in neither place of the
      // list and so counts as down.
      isServerUp: () =>
        ['starting', 'ready'].includes(services.runtimeSupervisor?.snapshot(AGENT_BRIDGE).status ?? ''),
      post: (path, body) => requests.invoke(path, 'POST', body),
    }),
  );
  return services as Required<DesktopApplicationServices>;
}

/** The former one may have been closed for an end that did not come. */
export function openRuntimeAuthority(
  services: DesktopApplicationServices,
  ensureAgentBridge: () => Promise<RuntimeState>,
): void {
  // Replaces the member on the shared object, so getters find the new authority at their next
  // call. Whoever kept the former one in a variable would go on using it.
  services.runtimeAuthority = createRuntimeAuthority({
    supervisor: services.runtimeSupervisor!,
    hostPid: process.pid,
    ensureAgentBridge,
    keepAgentBridgeReady: true,
  });
}

function startCrashRecovery({ runtime, args, beforeFatalExit }: ServiceInitialisation): CrashRecoveryManager {
  const { app } = runtime;
  const manager = createCrashRecoveryManager({
    directory: join(app.path('userData'), 'runtime-diagnostics', 'crashes'),
    appVersion: app.version,
  });
  const recoveredFromCrash = args.includes(RECOVERED_SWITCH);
  // The session is begun before the handlers are installed, so no handler can reach a manager
  // without one.
  manager.startSession({ pid: process.pid, recoveredFromCrash });
  installMainProcessCrashHandlers({
    manager,
    // The own arguments come without the recovery switch, so the next start counts as recovered
    // only if the handler passes the switch in extra.
    relaunch: (extra) => app.relaunch([...ownArguments(), ...extra]),
    exit: app.exit,
    beforeExit: beforeFatalExit,
    recoveredFromCrash,
  });
  return manager;
}

/** For starting the application again as it was started. What a browser sent along came once. */
export function ownArguments(): string[] {
  // The first two entries are the executable and the script. From [node, main.ts, --x,
  // RECOVERED_SWITCH, an import address] only --x remains.
  const args = process.argv.slice(2);
  const sent = importUrls(args);
  return args.filter((arg) => arg !== RECOVERED_SWITCH && !sent.includes(arg));
}
