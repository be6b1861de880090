// The ComfyUI of this machine as the server lends it: where it lies, how it is started, and which workflows may run on it.
import { join } from 'node:path';
import { WebSocket } from 'ws';
import { isManagedRootReady } from '../../local-backend/comfy/comfy-folders.ts';
import { probeComfy, releaseComfyModels } from '../../local-backend/comfy/comfy-health.ts';
import { createComfyPrewarm, type PrewarmCollaborators } from '../../local-backend/comfy/comfy-prewarm.ts';
import {
  configuredManagedRoot,
  markPresentSettings,
  readLaunchArgs,
  readManagedRoot,
} from '../../local-backend/comfy/comfy-settings-files.ts';
import { resolveComfySpec } from '../../local-backend/comfy/comfy-spec.ts';
import { type ComfyStateSources, readComfyState } from '../../local-backend/comfy/comfy-state.ts';
import { createFrozenComfyPolicy } from '../../local-backend/comfy/frozen-policy.ts';
import { type ComfyNote, createComfyNote } from '../../local-backend/comfy/left-comfy.ts';
import {
  defaultComfyCandidates,
  discoverComfyRoot,
  resolveManagedRoot,
  startableRoot,
} from '../../local-backend/comfy/managed-root.ts';
import { type ExtraModelPaths, syncComfyExtraModelPaths } from '../../local-backend/comfy/model-paths.ts';
import { createOwnComfyFinder } from '../../local-backend/comfy/own-comfy.ts';
import { createRuntimeRequests } from '../../local-backend/comfy/runtime-requests.ts';
import { createInferenceConnectionStore } from '../../local-backend/comfy/settings/inference-connection.ts';
import {
  createComfyLaunchArgsStore,
  createComfyManagedRootStore,
} from '../../local-backend/comfy/settings/launch-settings.ts';
import {
  createWebRuntimeService,
  type WebRuntimeService,
} from '../../local-backend/comfy/web-runtime-service.ts';
import { isPortOfOther } from '../../local-backend/processes/port-owner.ts';
import { createApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import { inspectPort } from '../../local-backend/runtime/loopback-port.ts';
import { soundEffectModelOf } from '../../local-backend/services/comfy-runs/audio-output-options.ts';
import { createComfyProxyService } from '../../local-backend/services/comfy-runs/comfy-proxy.ts';
import {
  type AudioSourceRepository,
  createAudioSource,
} from '../../local-backend/services/comfy-runs/outputs/audio-source.ts';
import {
  createComfyOutputPromotionService,
  type PromotionCollaborators,
} from '../../local-backend/services/comfy-runs/outputs/output-promotion.ts';
import type { LocalEditPorts } from '../../local-backend/services/comfy-runs/outputs/settle-local-edit.ts';
import {
  createComfyRunService,
  type RunServiceCollaborators,
} from '../../local-backend/services/comfy-runs/run-service.ts';
import { unavailableComfyPolicy } from './unavailable-comfy-policy.ts';

/**
 * The opening handshake of the progress socket may take this many milliseconds. After 1.5 seconds
 * `ws` gives the attempt up with an error, so a port that accepts the connection and then stays
 * silent can't leave the socket waiting.
 */
const PROGRESS_HANDSHAKE_MS = 1500;

/** What the catalogue of models and the settings of the user know. */
export interface ComfyKnowledge
  extends Pick<PrewarmCollaborators, 'readConnection' | 'managedRoot' | 'launchArgs' | 'executionProfile'> {
  /** Where the user's models lie. */
  modelFolders(): Promise<Omit<ExtraModelPaths, 'managedRoot'>>;
}

/** The user's own settings: which ComfyUI, started with what, and which models were chosen. */
export function createComfySettings(
  {
    dataRoot,
    projectsRoot,
    isStarting,
  }: { dataRoot: string; projectsRoot: string } & Pick<ComfyStateSources, 'isStarting'>,
  onMediaRoutesChanged: () => void,
) {
  const connectionStore = createInferenceConnectionStore(projectsRoot, { onMediaRoutesChanged });
  const { readConnection, writeConnection } = connectionStore;
  // The finder works on the same store that `readConnection` reads. The folder is passed as a
  // function, so each look asks the settings again instead of keeping the folder from server
  // start.
  const findOwnComfy = createOwnComfyFinder({
    connectionStore,
    managedRoot: () => configuredManagedRoot(projectsRoot),
    // A ComfyUI that answers but is too old counts as found as well: `ready` false with `isTooOld`
    // true gives true. Without the second half, an outdated one would look like no ComfyUI at all.
    // The comparison with `true` turns a missing flag into false.
    async isReady(port) {
      const health = await probeComfy(port);
      return health.ready || health.isTooOld === true;
    },
    isTaken: async (port) => (await inspectPort(port)).listening,
    isOfOther: isPortOfOther,
  });
  const { request: proxyRequest } = createComfyProxyService({ connectionStore });
  // The search has to finish before the read, so that whatever it leaves in the store is part of
  // the answer. Turned round, a caller could get the connection from before the search. If the
  // search rejects, nothing is read and the caller gets that error.
  async function readFoundConnection() {
    await findOwnComfy();
    return readConnection();
  }
  // The folder from the settings goes first and the default places follow in their order; the
  // first that is ready wins. If the set folder isn't ready but the second default is, the answer
  // is that second default. With none ready it is an empty string, not undefined.
  const startableFolder = () =>
    [readManagedRoot(projectsRoot), ...defaultComfyCandidates()]
      .map(startableRoot)
      .find(isManagedRootReady) ?? '';
  return {
    connectionStore,
    findOwnComfy,
    comfyConnectionService: Object.freeze({
      proxyRequest,
      readConnection: readFoundConnection,
      // The state is read through the searching variant of the connection, so asking for the state
      // also triggers a search. `isStarting` comes from the caller, because the runtime that knows
      // it is built later than these settings.
      readState: () =>
        readComfyState({
          readConnection: readFoundConnection,
          startableFolder,
          isStarting,
          probe: probeComfy,
          ask: proxyRequest,
        }),
      writeConnection,
      ...createComfyLaunchArgsStore(projectsRoot),
      ...createComfyManagedRootStore(projectsRoot, dataRoot),
    }),
  };
}

/** Generations on ComfyUI, and what becomes of their results. */
export function createComfyRunServices(
  services: Omit<
    RunServiceCollaborators,
    'audioSource' | 'soundEffectModel' | 'getManagedRoot' | 'getLaunchArgs' | 'webSocketFactory'
  > &
    Pick<PromotionCollaborators, 'canvasService' | 'fileService' | 'fileStorage' | 'mediaProbe'> &
    LocalEditPorts & {
      projectRepository: AudioSourceRepository;
    },
  { projectsRoot, configRoot }: { projectsRoot: string; configRoot: string },
) {
  // One audio source serves both the runs and the promotion of their outputs, so both look sounds
  // up in the same project repository.
  const audioSource = createAudioSource(services.projectRepository);
  const comfyRunService = createComfyRunService({
    ...services,
    audioSource,
    soundEffectModel: soundEffectModelOf(configRoot),
    // Folder and launch arguments are read at each call, so a changed setting counts for the next
    // reader without a new service.
    getManagedRoot: () => readManagedRoot(projectsRoot),
    getLaunchArgs: () => readLaunchArgs(projectsRoot),
    // Compression is left out of the handshake, so messages arrive as they were sent and cost no
    // unpacking.
    webSocketFactory: (address) =>
      new WebSocket(address, { handshakeTimeout: PROGRESS_HANDSHAKE_MS, perMessageDeflate: false }),
  });
  // Promotion takes the finished run service as a collaborator, so it can only be built after it.
  const comfyOutputService = createComfyOutputPromotionService({
    ...services,
    audioSource,
    runService: comfyRunService,
  });
  return { comfyRunService, comfyOutputService };
}

/**
 * Building these services has effects of its own: settings are marked on disk and a ComfyUI noted
 * earlier is looked for in the background. Only `readConnection` must be given; every other piece
 * of knowledge has a default, so a caller without a model catalogue still gets a working runtime
 * service.
 */
export function createComfyServices(
  projectRoot: string,
  projectsRoot: string,
  known: Pick<ComfyKnowledge, 'readConnection'> & Partial<ComfyKnowledge>,
) {
  markPresentSettings(projectsRoot);
  // The defaults stand before the spread, so whatever the caller knows replaces them. A member
  // that is present but undefined replaces its default too; leave it out to keep the default.
  const knowledge: ComfyKnowledge = {
    managedRoot: () => startableRoot(readManagedRoot(projectsRoot)),
    launchArgs: () => readLaunchArgs(projectsRoot),
    executionProfile: () => undefined,
    modelFolders: async () => ({ roots: [] }),
    ...known,
  };
  // The runtime service and `takeUpLeftComfy` share this one note, so both speak of the same
  // process file.
  const comfyNote = createComfyNote(join(projectRoot, '.quillion', 'comfyui-process.json'));
  // Only the exact value `1` switches this on; `true`, `0` or an unset variable all mean no. The
  // one flag decides both whether ComfyUI is kept ready and whether it is warmed up ahead.
  const isDesktopServer = process.env.QUILLION_DESKTOP_COMFY_PREWARM === '1';
  const runtimeService = createWebRuntimeService(projectRoot, {
    keepComfyReady: isDesktopServer,
    isManagedRootReady,
    resolveManagedRoot,
    discoverComfyRoot,
    comfyRoot: () => readManagedRoot(projectsRoot),
    healthProbe: probeComfy,
    releaseComfyModels,
    comfySpec: resolveComfySpec,
    comfyNote,
    // The model folders are asked for at each preparation, so folders added since the last start
    // are included. `managedRoot` stands last so that the root about to be prepared wins over
    // anything in the spread.
    prepareComfy: async (managedRoot) =>
      syncComfyExtraModelPaths({ ...(await knowledge.modelFolders()), managedRoot }),
  });
  // Not awaited, so the server doesn't wait for the old process to answer. That is only possible
  // because the function catches its own errors; otherwise a failure would become an unhandled
  // rejection.
  void takeUpLeftComfy(comfyNote, runtimeService);
  const prewarmComfy = createComfyPrewarm({
    ...knowledge,
    isDesktopServer,
    prewarm: runtimeService.prewarm,
  });
  return {
    runtimeService,
    runtimeRequests: createRuntimeRequests(runtimeService, prewarmComfy, knowledge),
  };
}

/** It would keep its models in memory until somebody has work for it. */
async function takeUpLeftComfy(
  comfyNote: ComfyNote,
  runtimeService: Pick<WebRuntimeService, 'ensure' | 'release'>,
): Promise<void> {
  try {
    const left = await comfyNote.find();
    if (!left) return;
    // An empty root in the note becomes undefined, so the request carries no folder rather than an
    // empty path. The same object goes to `ensure` and `release`, which keeps the two calls a
    // matching pair.
    const request = { kind: 'comfyui' as const, managedRoot: left.root || undefined };
    // With `allowStart` false this may take up a running ComfyUI but not launch a new one. The
    // release straight after gives back the hold that `ensure` took, as nobody has work for it
    // yet.
    await runtimeService.ensure(request, { allowStart: false });
    runtimeService.release(request);
  } catch (error) {
    console.error('[agent-bridge] the ComfyUI of an earlier server could not be taken up:', error);
  }
}

/** A damaged file costs ComfyUI, not the server. */
export function openFrozenComfyPolicy(projectRoot: string, resourceRoot?: string) {
  // The layout is worked out before the `try`, so an error here still reaches the caller; only
  // failures in reading the rules are turned into an unavailable policy.
  const { configRoot } = createApplicationResourceLayout(projectRoot, resourceRoot);
  try {
    return createFrozenComfyPolicy(projectRoot, { manifestFile: join(configRoot, 'frozen-comfyui.json') });
  } catch (error) {
    console.error('[agent-bridge] the rules for ComfyUI workflows can’t be read:', error);
    return unavailableComfyPolicy();
  }
}
