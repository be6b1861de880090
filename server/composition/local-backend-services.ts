// Builds every service of the server exactly once. The one projects root feeds all that read or write a project.
import { join, resolve } from 'node:path';
import { failureOf } from '../../config/contracts/failure.ts';
import { MEDIA_ROUTES_SOURCE } from '../../config/contracts/models/media-routes.ts';
import { MODEL_PRODUCT_CONFIGURATION_EVENT_ID } from '../../config/contracts/models/model-product.ts';
import { unavailableService } from '../../config/contracts/unavailable-service.ts';
import { resolveCodexImageCli } from '../../local-backend/agents/codex-images/image-capabilities.ts';
import { createCodexImageGenerationService } from '../../local-backend/agents/codex-images/image-generation-service.ts';
import { createProjectApplicationMemoryService } from '../../local-backend/agents/memory/application-memory.ts';
import { createAgentSessionService } from '../../local-backend/agents/sessions/agent-session-service.ts';
import {
  createAgentProviderSettings,
  shippedProviderFile,
} from '../../local-backend/agents/settings/agent-provider-settings.ts';
import { createMediaProbeService } from '../../local-backend/assets/media-probe-service.ts';
import { configuredManagedRoot } from '../../local-backend/comfy/comfy-settings-files.ts';
import { discoverManagedRootCandidates } from '../../local-backend/comfy/settings/launch-settings.ts';
import { createFileDigests } from '../../local-backend/files/file-digests.ts';
import { createProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';
import { openInferenceJournal } from '../../local-backend/inference/inference-journal.ts';
import { createInferenceRequests } from '../../local-backend/inference/inference-requests.ts';
import { localInferenceActivity } from '../../local-backend/inference/local-inference.ts';
import { createMediaDeliveryService } from '../../local-backend/media/delivery/media-delivery-service.ts';
import { createProjectMediaStreamAuthority } from '../../local-backend/media/delivery/project-media-streams.ts';
import { createMediaInspectionService } from '../../local-backend/media/inspection/media-inspection-service.ts';
import { createLocalEdits } from '../../local-backend/media/local-edits/local-edits.ts';
import { resolveForegroundReference } from '../../local-backend/media/processing/images/foreground-correction.ts';
import { createVexloVideoAnalysisService } from '../../local-backend/media/public-video/video-analysis-service.ts';
import {
  createMediaRuntimes,
  readAudioToolModels,
} from '../../local-backend/media/runtimes/media-runtimes.ts';
import { createToolReadiness } from '../../local-backend/media/runtimes/tool-readiness.ts';
import { createClipExportService } from '../../local-backend/media/timeline/clip-export-service.ts';
import { createMediaTransformService } from '../../local-backend/media/transform/media-transform-service.ts';
import { createReviewedComfyRuntimePreparation } from '../../local-backend/models/reviewed-runtime/reviewed-runtime-preparation.ts';
import { resolveMediaBinaryCandidates } from '../../local-backend/processes/media-binaries.ts';
import type { ProjectCanvasStore } from '../../local-backend/repositories/canvases/canvas-collection.ts';
import type { WorkerProjectStoreManager } from '../../local-backend/repositories/manager/worker-manager.ts';
import { createVoiceLibraryRepository } from '../../local-backend/repositories/voices/voice-library-repository.ts';
import { createApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import { createArtifactService } from '../../local-backend/services/assets/artifact-service.ts';
import { createAssetDependencyService } from '../../local-backend/services/assets/asset-dependency-service.ts';
import { createAssetService } from '../../local-backend/services/assets/asset-service.ts';
import { createBrowserImportService } from '../../local-backend/services/browser-import/browser-import-authority.ts';
import { createConfigurationResourceService } from '../../local-backend/services/catalog/configuration/configuration-resources.ts';
import { createComfyRunRepository } from '../../local-backend/services/comfy-runs/run-repository.ts';
import { readComfyAudioVoiceCatalog } from '../../local-backend/services/comfy-runs/voice-catalog.ts';
import { createDirectorModelCompareService } from '../../local-backend/services/director/model-compare.ts';
import { createSnapshotStagingService } from '../../local-backend/services/director/snapshot-staging.ts';
import { createDownloads } from '../../local-backend/services/downloads/downloads.ts';
import { createToolFileSource } from '../../local-backend/services/downloads/tool-files.ts';
import { createFileService } from '../../local-backend/services/files/file-service.ts';
import { createGoalService } from '../../local-backend/services/goals/goal-service.ts';
import { createHostApplicationRegistry } from '../../local-backend/services/host/host-application-registry.ts';
import { createPluginPackageRepository } from '../../local-backend/services/plugins/package-repository.ts';
import { createPluginService } from '../../local-backend/services/plugins/plugin-service.ts';
import { createCanvasComfyExecutionService } from '../../local-backend/services/projects/canvas-comfy-execution-service.ts';
import { createCanvasService } from '../../local-backend/services/projects/canvas-service.ts';
import { createGenerationClaims } from '../../local-backend/services/projects/generation-claims.ts';
import { createProjectEventBus } from '../../local-backend/services/projects/project-event-bus.ts';
import { createSampleProjectService } from '../../local-backend/services/projects/sample-project-service.ts';
import {
  createWebPageFetchService,
  type WebPageFetchService,
} from '../../local-backend/services/web/web-page-fetch-service.ts';
import { createWebPageNodeService } from '../../local-backend/services/web/web-page-node-service.ts';
import { createWebSearchService } from '../../local-backend/services/web/web-search-service.ts';
import { createCatalogServices } from './catalog-services.ts';
import {
  createComfyRunServices,
  createComfyServices,
  createComfySettings,
  openFrozenComfyPolicy,
} from './comfy-services.ts';
import { createModelServices } from './model-services.ts';

export interface LocalBackendOptions {
  /** An absolute folder that directly holds the project folders. */
  projectsRoot?: string;
  /**
   * Where this is missing or empty, the `resourceRoot` member of the services and the browser
   * import use the project root instead.
   */
  resourceRoot?: string;
  /** Where the built page lies, with the files that it brings. */
  pageRoot?: string;
}

/**
 * By now the store exists and its root is settled, so both are required here although the outer
 * options leave the root open.
 */
export interface LocalBackendServiceOptions extends LocalBackendOptions {
  projectRepository: ProjectRepository;
  projectsRoot: string;
}

/**
 * One object has to serve both as project store and as canvas store, since the services below get
 * the same reference for either purpose.
 */
export type ProjectRepository = WorkerProjectStoreManager & ProjectCanvasStore;
/**
 * Derived from what the builder returns, so a member added there shows up in this type, and in the
 * facade built on it, without a second list.
 */
export type LocalBackendServices = ReturnType<typeof createLocalBackendServices>;

/**
 * Services are built in the order of their needs, but some need each other. Those cycles are
 * broken by functions that name a later constant: `ownComfy` uses `comfy`, and others use
 * `catalogs`, `models` or `mediaRuntimes`. Such a function must not be called before that
 * constant's line has run, or it throws a ReferenceError. The member order of the returned object
 * matters too: closing goes from last to first, so `projectRepository` must stay at the top.
 */
export function createLocalBackendServices(
  projectRoot: string,
  { projectRepository, projectsRoot, resourceRoot, pageRoot = '' }: LocalBackendServiceOptions,
) {
  // Holds also for callers that the types don't reach, and comes before anything is opened, so a
  // refused call leaves nothing behind to close.
  if (!projectRepository) throw new Error('PROJECT_REPOSITORY_REQUIRED');
  const layout = createApplicationResourceLayout(projectRoot, resourceRoot);
  const eventBus = createProjectEventBus();
  const projectFileStorage = createProjectFileStorage(projectRoot, { projectsRoot });
  // One set of digests is shared by media delivery, the catalogues, the media services and the
  // plugin packages, rather than each having its own.
  const digests = createFileDigests();
  const mediaService = createMediaDeliveryService(projectRepository, projectFileStorage, digests);
  // Looks the helper up in the runtime status at each call, so it tells the present state. It is
  // undefined when no helper named `comfyui` is listed, which makes `isStarting` below false. It
  // relies on `comfy`, which is assigned further down.
  const ownComfy = () => comfy.runtimeService.status().helpers.find(({ name }) => name === 'comfyui');
  const { comfyConnectionService, connectionStore, findOwnComfy } = createComfySettings(
    { dataRoot: projectRoot, projectsRoot, isStarting: () => ownComfy()?.status === 'starting' },
    () => {
      // A changed route belongs to no single project, so the event goes out under a fixed id in
      // the place where other events carry a project id. The source in the notice lets a listener
      // tell this change from others of the same kind.
      const notice = { source: MEDIA_ROUTES_SOURCE };
      eventBus.publish(MODEL_PRODUCT_CONFIGURATION_EVENT_ID, 'model.configuration.changed', notice);
    },
  );
  // This is the plain read, without a search before it; `comfyConnectionService.readConnection`
  // searches first. The services that take this one are given `findOwnComfy` beside it, so they
  // can choose when to search.
  const { readConnection } = connectionStore;
  // Opened before the model and run services are given the same `localInferenceActivity`, so the
  // journal is in place ahead of the work they may report.
  openInferenceJournal(localInferenceActivity, projectRoot, 'bridge');
  const mediaProbe = createMediaProbeService({ resourcesRoot: resourceRoot });
  const runRepository = createComfyRunRepository(projectRoot, {
    // The template is fetched with its graph at the time of the call. `catalogs` is declared
    // below, so the repository must not ask for a template while it is being built.
    readTemplate: (id) => catalogs.workflowCatalogService.detail({ id, includeGraph: true }),
    projects: {
      // Passed on as functions, so former ids and folders are looked up when needed and a change
      // of project is seen without rebuilding the repository.
      listFormerProjectIds: (projectId) => projectRepository.listFormerProjectIds(projectId),
      projectDirectory: (projectId) => projectFileStorage.roots(projectId).project,
    },
  });
  // The same policy object goes to the catalogues, the models, the runs and the canvas execution.
  // They must share it, or one could offer a workflow that another refuses.
  const frozenComfyPolicy = openFrozenComfyPolicy(projectRoot, resourceRoot);
  const catalogs = createCatalogServices(projectRoot, {
    resourceRoot,
    policy: frozenComfyPolicy,
    // Catalogues and models need each other. The models take the finished workflow catalogue, so
    // the catalogues are built first and reach the models through this function, which works only
    // once `models` is assigned.
    readModels: async () => (await models.modelCatalogService.getCatalog()).models,
    projects: {
      projectDirectory: (projectId) => projectFileStorage.roots(projectId).project,
      getAsset: (projectId, assetId) => projectRepository.getAsset(projectId, assetId),
      // The digest service answers with an object; the catalogues get only its SHA-256 value.
      digestOf: async (path) => (await digests.digestOf(path)).sha256,
    },
  });
  // Shared by the model services and the run service, so both refer to one and the same
  // preparation.
  const runtimePreparation = createReviewedComfyRuntimePreparation();
  const voiceLibrary = createVoiceLibraryRepository(projectRoot);
  // `comfyKnowledge` and `modelFileSource` are taken out by name, because the remaining `models`
  // are spread into the services further down. Left inside, these two would become members of the
  // facade as well.
  const { comfyKnowledge, modelFileSource, ...models } = createModelServices(projectRoot, {
    voiceLibrary,
    // Voices are read for the model asked for, from the workflow catalogue together with the
    // policy, so both have to exist before the model services are built.
    readWorkflowVoices: (modelId) =>
      readComfyAudioVoiceCatalog({
        modelId,
        workflowCatalog: catalogs.workflowCatalogService,
        frozenPolicy: frozenComfyPolicy,
      }),
    recentProductUses: runRepository.recentProductUses,
    // `mediaRuntimes` is built only after the models, as it reads the model files in turn. Calling
    // this while the model services are being set up would fail.
    audioToolModels: (index) => readAudioToolModels(mediaRuntimes, index),
    // The processor's general operations come first in the list and its own tools after them. The
    // second question is asked only when the first has been answered, and a failure of either
    // fails the whole list.
    async imageOperations() {
      const { describe, describeOwnTools } = mediaRuntimes.imageProcessor;
      return [...(await describe()), ...(await describeOwnTools())];
    },
    projectsRoot,
    resourceRoot,
    eventBus,
    readConnection,
    findOwnComfy,
    inferenceActivity: localInferenceActivity,
    templates: { workflowCatalog: catalogs.workflowCatalogService, frozenPolicy: frozenComfyPolicy },
    workflowCatalog: catalogs.workflowCatalogService,
    runtimePreparation,
    comfy: {
      askComfy: comfyConnectionService.proxyRequest,
      comfyState: ownComfy,
    },
    outputs: { projectRepository, fileStorage: projectFileStorage, mediaProbe },
  });
  // The plain `readConnection` fills the one required member and `comfyKnowledge` follows, so a
  // member of the same name in it would win. From here on `ownComfy` can be called.
  const comfy = createComfyServices(projectRoot, projectsRoot, { readConnection, ...comfyKnowledge });
  const { runtimeService } = comfy;
  const hostApplicationService = createHostApplicationRegistry({
    userDataPath: join(projectsRoot, '.quillion'),
  });
  // The runtimes get functions for the folder, the model index and the product settings, so they
  // see what holds at the time of use. Only the host applications are passed as a finished
  // service, which is why that registry is built first.
  const mediaRuntimes = createMediaRuntimes(layout, {
    getManagedRoot: () => configuredManagedRoot(projectsRoot),
    getModelIndex: () => models.readModelFiles(),
    // Without a product registry the answer is a configuration with the status `missing`, so the
    // runtimes needn't handle undefined.
    getModelProductConfiguration: async () =>
      models.productRegistryRepository?.current() ?? { status: 'missing' },
    hostApplications: hostApplicationService,
    getManagedRootCandidates: () => discoverManagedRootCandidates(projectsRoot, projectRoot),
  });
  // A common bundle for the services that work on media files: inspection, transformation, video
  // analysis, clip export and image generation. A collaborator added here reaches all five.
  const mediaFiles = {
    repository: projectRepository,
    storage: projectFileStorage,
    mediaProbe,
    digests,
    ffmpegCandidates: resolveMediaBinaryCandidates('ffmpeg', { resourcesRoot: resourceRoot }),
  };
  // Built ahead of the run services, because the local edits they are given take this inspection
  // service as a finished collaborator.
  const mediaInspectionService = createMediaInspectionService({
    ...mediaFiles,
    resolveForegroundReference,
    imageProcessor: mediaRuntimes.imageProcessor,
  });
  const fileService = createFileService(projectRepository, projectFileStorage, mediaProbe, voiceLibrary);
  // The one canvas service is used by runs, promotion and plugins alike, so their changes pass
  // through the same event bus.
  const canvasService = createCanvasService(projectRepository, eventBus);
  // The local edits are spread first, so a member written out below them wins if the names meet.
  // The product execution service is added only when the model services have one; otherwise the
  // key is absent, not undefined.
  const { comfyRunService, comfyOutputService } = createComfyRunServices(
    {
      ...createLocalEdits({
        projectRepository,
        mediaProbe,
        mediaInspectionService,
        runtimes: mediaRuntimes,
        fileStorage: projectFileStorage,
      }),
      runtime: mediaRuntimes.foregroundRuntime,
      runRepository,
      projectRepository,
      fileService,
      canvasService,
      runtimeService,
      eventBus,
      mediaProbe,
      connectionStore,
      findOwnComfy,
      runtimePreparation,
      fileStorage: projectFileStorage,
      frozenPolicy: frozenComfyPolicy,
      inferenceActivity: localInferenceActivity,
      workflowCatalog: catalogs.workflowCatalogService,
      readModelFiles: models.readModelFiles,
      ...(models.productExecutionService && { productExecutionService: models.productExecutionService }),
    },
    { projectsRoot, configRoot: layout.configRoot },
  );
  // The user's data and the default override file lie under the project root, the shipped
  // providers in the resources. The environment variable replaces the path of the override file
  // only when it isn't empty, since `||` treats an empty value like an unset one.
  const agentProviderSettingsService = createAgentProviderSettings({
    userDataPath: join(projectRoot, '.quillion'),
    overridePath:
      process.env.QUILLION_PROVIDER_OVERRIDE || join(projectRoot, '.quillion', 'agent-providers.local.json'),
    bundledConfigPath: shippedProviderFile(layout.configRoot),
  });
  // Operations name their services by these members; one that isn't here is still to come.
  const services = Object.freeze({
    projectRepository,
    projectsRoot,
    projectFileStorage,
    resourceRoot: resolve(resourceRoot || projectRoot),
    eventBus,
    ...models,
    ...catalogs,
    downloads: createDownloads({
      dataRoot: projectRoot,
      sources: {
        ...(modelFileSource && { model: modelFileSource }),
        tool: createToolFileSource({
          ...layout,
          getManagedRoot: () => configuredManagedRoot(projectsRoot),
          // Read at the time of a download, so a changed default folder counts at once. Without a
          // model catalogue repository it is undefined.
          modelFolder: () => models.modelCatalogRepository?.config().defaultRoot,
          // A tool that has arrived is also reported to the source of model files. Both steps are
          // optional: no source, or a source without this hook, means that nothing happens.
          onArrived: () => modelFileSource?.onArrived?.(),
          readProducts: () => models.productRegistryRepository?.current().configuration,
        }),
      },
    }),
    fileService,
    assetService: createAssetService(projectRepository, projectFileStorage, eventBus),
    artifactService: createArtifactService(projectRepository, { mediaProbe, storage: projectFileStorage }),
    dependencyService: createAssetDependencyService(projectRepository, eventBus),
    mediaService,
    mediaTransformService: createMediaTransformService({
      ...mediaFiles,
      voiceLibrary,
      runtimes: mediaRuntimes,
    }),
    mediaInspectionService,
    toolReadiness: createToolReadiness({
      runtimes: mediaRuntimes,
      getModelIndex: models.readModelFiles,
      resourceRoot: layout.resourceRoot,
    }),
    vexloVideoAnalysis: createVexloVideoAnalysisService({ ...mediaFiles, layout }),
    clipExportService: createClipExportService({ ...mediaFiles, resourceRoot }),
    mediaStreams: createProjectMediaStreamAuthority(mediaService),
    configurationResources: createConfigurationResourceService({
      comfy: comfyConnectionService,
      models: models.modelCatalogService,
      adapters: models.modelAdapterService,
      workflows: catalogs.workflowCatalogService,
      market: catalogs.skillMarketService,
      connectors: catalogs.mcpConnectorService,
      providers: agentProviderSettingsService,
    }),
    agentProviderSettingsService,
    agentSessionService: createAgentSessionService({
      store: projectRepository,
      // Forwards just the three arguments of an event, so the session service depends on
      // publishing and not on the whole bus.
      publish: (projectId, kind, payload) => eventBus.publish(projectId, kind, payload),
    }),
    codexImageGenerationService: createCodexImageGenerationService({
      ...mediaFiles,
      // The command line tool is looked up when it is needed, not at server start, so provider
      // settings changed in between are taken into account.
      resolveCli: () => resolveCodexImageCli({ projectRoot, providerSettings: agentProviderSettingsService }),
    }),
    snapshotStagingService: createSnapshotStagingService({ projectsRoot }),
    directorModelCompareService: createDirectorModelCompareService({ projectsRoot }),
    applicationMemoryService: createProjectApplicationMemoryService(projectsRoot),
    goalService: createGoalService(projectsRoot),
    generationClaims: createGenerationClaims(),
    hostApplicationService,
    canvasService,
    pluginService: createPluginService(
      createPluginPackageRepository(projectRoot, {
        bundledRoot: layout.bundledPluginsRoot,
        projectsRoot,
        digests,
      }),
      projectRepository,
      { canvasService, fileStorage: projectFileStorage },
    ),
    comfyConnectionService,
    connectionStore,
    comfyRunService,
    comfyOutputService,
    frozenComfyPolicy,
    canvasComfyExecutionService: createCanvasComfyExecutionService({
      repository: projectRepository,
      comfyRunService,
      frozenPolicy: frozenComfyPolicy,
      workflowCatalog: catalogs.workflowCatalogService,
    }),
    browserImportService: createBrowserImportService(
      projectRepository,
      projectsRoot,
      resolve(resourceRoot || projectRoot),
      layout.toolRoot,
    ),
    sampleProjectService: createSampleProjectService(projectRepository, pageRoot),
    webPageFetchService: webPageFetchService(),
    webPageService: createWebPageNodeService({
      repository: projectRepository,
      storage: projectFileStorage,
      mediaProbe,
    }),
    webSearchService: createWebSearchService(),
    runtimeService,
    runtimeRequests: comfy.runtimeRequests,
    localInferenceActivity: createInferenceRequests(
      localInferenceActivity,
      comfyRunService.observeActivities,
    ),
  });
  // Every change the store reports goes out under its own project id and kind, with the whole
  // event as payload. Services that write through the store therefore need no publishing of their
  // own for these changes.
  projectRepository.onChanged((event) => eventBus.publish(event.projectId, event.kind, event));
  return services;
}

/** A proxy setting that can't be used takes away the reading of pages, not the whole server. */
function webPageFetchService(): WebPageFetchService {
  // Only a failure while the service is being created is caught here; errors of a later page
  // request are left to the service itself.
  try {
    return createWebPageFetchService();
  } catch (error) {
    // The error is reduced to its code, and the same code goes to the log and to the unavailable
    // service, so the cause in the log matches the one handed to that service.
    const { code } = failureOf(error);
    console.error('[agent-bridge] pages of the web can’t be read:', code);
    return unavailableService<WebPageFetchService>(code);
  }
}
