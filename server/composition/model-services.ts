// The models of this machine: their files, what runs them, and the products that are made of them.
import { existsSync } from 'node:fs';
import { totalmem } from 'node:os';
import { dirname, join } from 'node:path';
import { failureOf } from '../../config/contracts/failure.ts';
import type { ModelCatalogConfig } from '../../config/contracts/models/catalog-config.ts';
import { MODEL_PRODUCT_CONFIGURATION_EVENT_ID } from '../../config/contracts/models/model-product.ts';
import { matchArtifactFile } from '../../config/contracts/models/product-projection.ts';
import type { ModelRuntimeEvidence } from '../../config/contracts/models/runtime/runtime-scene.ts';
import { unavailableService } from '../../config/contracts/unavailable-service.ts';
import { embeddedPython, isManagedRootReady } from '../../local-backend/comfy/comfy-folders.ts';
import type { ComfyConnection } from '../../local-backend/comfy/comfy-prewarm.ts';
import {
  configuredManagedRoot,
  readLaunchArgs,
  readManagedRoot,
} from '../../local-backend/comfy/comfy-settings-files.ts';
import { resolveManagedRoot } from '../../local-backend/comfy/managed-root.ts';
import { syncComfyExtraModelPaths } from '../../local-backend/comfy/model-paths.ts';
import { inspectModelProductRuntime } from '../../local-backend/comfy/product-evidence.ts';
import { openOwnValues } from '../../local-backend/files/own-marks.ts';
import type { LocalInferenceActivity } from '../../local-backend/inference/local-inference.ts';
import { modelPythonFolder, pythonIn } from '../../local-backend/media/runtimes/own-python.ts';
import type { ModelFileIndex } from '../../local-backend/media/runtimes/speech/custom-models.ts';
import {
  createModelAdapterRegistry,
  type ModelAdapterRegistry,
} from '../../local-backend/models/adapters/adapter-registry.ts';
import { createAdapterResources } from '../../local-backend/models/adapters/adapter-resources.ts';
import {
  identifyBuiltinFamily,
  type MatchedModel,
} from '../../local-backend/models/adapters/model-families.ts';
import {
  createModelCatalogConfigurationRefresh,
  type ModelCatalogConfigurationRefresh,
} from '../../local-backend/models/catalogue/configuration-refresh.ts';
import {
  createModelCatalogRepository,
  type ModelCatalogRepository,
} from '../../local-backend/models/catalogue/model-catalog-repository.ts';
import {
  createModelCatalogService,
  type ModelCatalogService,
} from '../../local-backend/models/catalogue/model-catalog-service.ts';
import { createProductTemplateReader } from '../../local-backend/models/execution/fit-template-reader.ts';
import {
  createModelProductExecutionService,
  type ModelProductExecutionService,
} from '../../local-backend/models/execution/product-execution-service.ts';
import type { TemplateSources } from '../../local-backend/models/execution/product-template.ts';
import { createReviewedInstalls } from '../../local-backend/models/installs/reviewed-installs.ts';
import {
  createModelPackageService,
  type ModelPackageOptions,
  type ModelPackageService,
} from '../../local-backend/models/packages/package-service.ts';
import { createModelTaskPreparationRepository } from '../../local-backend/models/packages/preparation-records.ts';
import {
  createModelProductRegistryRepository,
  type ModelProductRegistryRepository,
} from '../../local-backend/models/products/registry-repository.ts';
import {
  createModelProductRegistryService,
  type ModelProductRegistryServiceOptions,
} from '../../local-backend/models/products/registry-service.ts';
import type { ModelIndex } from '../../local-backend/models/service/adapter-registration.ts';
import {
  createModelAdapterService,
  type ModelAdapterService,
  type ModelAdapterServiceOptions,
} from '../../local-backend/models/service/model-adapter-service.ts';
import { createModelCatalogReconciliation } from '../../local-backend/models/service/model-reconciliation.ts';
import {
  createModelSourceService,
  type ModelSourceService,
} from '../../local-backend/models/sources/model-source-service.ts';
import {
  type CosyVoiceService,
  createCosyVoiceService,
} from '../../local-backend/models/voices/cosyvoice-service.ts';
import { cosyVoiceRuntimesIn } from '../../local-backend/models/voices/find-runtime.ts';
import { openFoundPrograms } from '../../local-backend/models/voices/found-programs.ts';
import { rvcRuntimesIn } from '../../local-backend/models/voices/rvc-runtime.ts';
import { createRvcVoiceConversionService } from '../../local-backend/models/voices/rvc-service.ts';
import type { SpeechGenerationOptions } from '../../local-backend/models/voices/speech-settlement.ts';
import {
  createVoiceCatalogService,
  type VoiceCatalogService,
} from '../../local-backend/models/voices/voice-catalog-service.ts';
import { createModelWeightInspectionService } from '../../local-backend/models/weights/weight-inspection-service.ts';
import { createAdapterInvocation } from '../../local-backend/models/workers/invoke-adapter.ts';
import type { VoiceLibraryRepository } from '../../local-backend/repositories/voices/voice-library-repository.ts';
import { createApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import {
  discoverRuntimeCandidates,
  type RuntimeSearch,
} from '../../local-backend/runtime/interpreters/runtime-candidates.ts';
import { systemPythons } from '../../local-backend/runtime/interpreters/system-pythons.ts';
import { createRuntimeStateStore } from '../../local-backend/runtime/runtime-state-store.ts';
import type { DownloadSource } from '../../local-backend/services/downloads/downloads.ts';
import { createModelFileSource, sourcedFile } from '../../local-backend/services/downloads/model-files.ts';
import type { ProjectEventBus } from '../../local-backend/services/projects/project-event-bus.ts';
import type { ComfyKnowledge } from './comfy-services.ts';

/**
 * Only the catalogue, readModelFiles, prepareStartupRuntimes and comfyKnowledge are certain to be
 * there. The optional members are missing when the models could not be opened, so whoever uses one
 * has to check for it first.
 */
export interface ModelServices {
  /**
   * Present in both cases; after a failed start it is built from the failure's code alone.
   */
  readonly modelCatalogService: ModelCatalogService;
  readonly modelCatalogRepository?: ModelCatalogRepository;
  readonly productRegistryRepository?: ModelProductRegistryRepository;
  readonly modelAdapterService?: ModelAdapterService;
  readonly cosyVoiceService?: CosyVoiceService;
  readonly voiceCatalogService?: VoiceCatalogService;
  readonly modelConfigurationRefresh?: ModelCatalogConfigurationRefresh;
  readonly productExecutionService?: ModelProductExecutionService;
  readonly modelSourceService?: ModelSourceService;
  /**
   * Shares its product registry, index reader and managed root with the other services made in
   * openModelServices, so that they judge a product by the same facts.
   */
  readonly modelPackages?: ModelPackageService;
  /** What has been found in the folders of models. */
  readModelFiles(): Promise<ModelFileIndex>;
  /**
   * Works from the stored index and doesn't scan the folders; after a failed start it resolves at
   * once.
   */
  prepareStartupRuntimes(signal: AbortSignal): Promise<void>;
  /** For ComfyUI, which looks for the models at the same places. */
  readonly comfyKnowledge: Pick<ComfyKnowledge, 'executionProfile' | 'modelFolders'>;
  /** From where the missing files of products come. */
  readonly modelFileSource?: DownloadSource;
}

/**
 * What the models need from the rest of the server. Most members are narrowed with Pick, so a
 * caller has to provide just the methods that are named here.
 */
export interface ModelServiceOptions {
  readonly projectsRoot: string;
  readonly resourceRoot?: string | undefined;
  readonly eventBus: Pick<ProjectEventBus, 'publish'>;
  /** Where the results of local models go. */
  readonly outputs: Pick<ModelAdapterServiceOptions, 'projectRepository' | 'fileStorage'> &
    Pick<SpeechGenerationOptions, 'mediaProbe'>;
  /**
   * Goes unchanged to the voice catalogue, which gets the voices of workflows beside those of
   * CosyVoice and of the adapters.
   */
  readWorkflowVoices(modelId: string): Promise<unknown>;
  /** What the tools for sounds can work with. */
  audioToolModels(index: ModelFileIndex): Promise<unknown>;
  /** What can cut out subjects and split pictures. */
  imageOperations(): Promise<unknown>;
  /**
   * storedConversionRoots has to answer synchronously, because the list of found programs is put
   * together without waiting; conversionRoots is awaited by the RVC service.
   */
  readonly voiceLibrary: Pick<VoiceLibraryRepository, 'conversionRoots' | 'storedConversionRoots'>;
  /**
   * The same object goes to RVC, CosyVoice and the invocation of adapters. Separate ones would not
   * know of each other's work.
   */
  readonly inferenceActivity: LocalInferenceActivity;
  /**
   * Asked again at each inspection of a runtime, so a connection that has changed since the start
   * is seen. It may answer directly or with a promise.
   */
  readConnection(): ComfyConnection | Promise<ComfyConnection>;
  /** Whether there is one that can run models. */
  findOwnComfy(): Promise<boolean>;
  /** The workflows that products run on, and their review. */
  readonly templates: TemplateSources;
  readonly recentProductUses: ModelProductRegistryServiceOptions['recentProductUses'];
  readonly comfy: Pick<ModelPackageOptions, 'comfyState' | 'askComfy'>;
  readonly workflowCatalog: ModelPackageOptions['workflowCatalog'];
  readonly runtimePreparation: NonNullable<ModelPackageOptions['runtimePreparation']>;
}

/** A folder that can't be used costs the models, not the server. */
export function createModelServices(projectRoot: string, options: ModelServiceOptions): ModelServices {
  // Catches what is thrown while the services are being built. A promise that rejects later, in a
  // method of a finished service, doesn't come through here.
  try {
    return openModelServices(projectRoot, options);
  } catch (error) {
    // The code of the first failure is what callers of the catalogue get to see; the error itself
    // goes only to the log.
    const { code } = failureOf(error);
    console.error('[agent-bridge] the models of this machine can’t be read:', error);
    // Has the required members and no others, so the optional services read as undefined instead
    // of failing when they are called.
    return {
      modelCatalogService: unavailableService<ModelCatalogService>(code),
      // An empty index lets readers go on as if there were no models, instead of rejecting.
      readModelFiles: async () => [],
      prepareStartupRuntimes: async () => {},
      comfyKnowledge: { executionProfile: () => undefined, modelFolders: async () => ({ roots: [] }) },
    };
  }
}

/**
 * Builds in order of need: registry and repositories, the readers of the index, the refresh, the
 * voice services, and then the adapter service. Several callbacks name constants that are declared
 * further down. They may run only once those declarations have been reached, which is why nothing
 * is scheduled before the end.
 */
function openModelServices(projectRoot: string, options: ModelServiceOptions): ModelServices {
  const { projectsRoot, resourceRoot, eventBus, readConnection } = options;
  // Everything is published under one event and one name; the notice alone tells the cases apart,
  // such as { source: 'downloads' } after a download.
  const tellChange = (notice: object) =>
    eventBus.publish(MODEL_PRODUCT_CONFIGURATION_EVENT_ID, 'model.configuration.changed', notice);
  const layout = createApplicationResourceLayout(projectRoot, resourceRoot);
  // Resolved at each call and not kept, so users of this function follow a change of the settings.
  // A root that isn't ready counts as none.
  const managedRoot = () => {
    const root = resolveManagedRoot(configuredManagedRoot(projectsRoot));
    return isManagedRootReady(root) ? root : undefined;
  };
  // Undefined as long as there is no ready root. The registry gets the function, not its result,
  // and can therefore ask again later.
  const managedPython = () => {
    const root = managedRoot();
    return root && embeddedPython(root);
  };
  // One set of resources serves the registry, the reconciliation, the voices and the packages.
  const resources = createAdapterResources(layout);
  const adapterRegistry = createModelAdapterRegistry(projectRoot, resources, managedPython);
  // tellChange is handed over as it is, so whatever the repository reports becomes the published
  // notice.
  const productRegistryRepository = createModelProductRegistryRepository(projectRoot, {
    bundledFile: join(layout.configRoot, 'model-products.json'),
    onChanged: tellChange,
  });
  // Holds the promise and not a flag: callers that come while the migration still runs wait for
  // the same one.
  let migration: Promise<void> | undefined;
  const modelCatalogRepository = createModelCatalogRepository(projectRoot, {
    configRoot: layout.configRoot,
    defaultRoot: process.env.FABRIO_MODEL_FOLDER || undefined,
    // Only accepted adapters count, and they are looked up when asked for, so adapters accepted
    // later are included.
    declarations: () => adapterRegistry.adapters().accepted,
    // With || an empty setting also gives way to the environment variable; ?? would keep the empty
    // string.
    namedComfyRoot: () => readManagedRoot(projectsRoot) || process.env.QUILLION_COMFY_ROOT,
    discoverComfyRoot: managedRoot,
    watchChanges: false,
    // refresh is declared further down. The arrow function puts off the access; handing over
    // refresh.schedule itself would throw here, before the constant has its value.
    onConfigurationChanged: (source) => refresh.schedule(source),
    // Ties the key to the configuration of the products, so that a changed digest gives another
    // key.
    async indexConfigurationKey() {
      // Runs once per start. A failed migration counts as finished: it neither rejects here nor is
      // tried again, and the configuration is read as it stands.
      migration ??= productRegistryRepository.migrateLegacy().catch(() => {});
      await migration;
      // Read only after the wait above, or the digest could belong to the configuration from
      // before the migration.
      const { status, configurationDigest } = productRegistryRepository.current();
      return status === 'valid' ? configurationDigest : undefined;
    },
  });
  // Takes the configuration anew at each call, so changed roots apply at once. It doesn't wait for
  // a refresh, unlike the index that the adapter service gets.
  const readModels = () => modelCatalogRepository.readIndex(modelCatalogRepository.config());
  const productRegistry = createModelProductRegistryService(productRegistryRepository, {
    weightInspector: createModelWeightInspectionService(projectRoot),
    getModelIndex: readModels,
    recentProductUses: options.recentProductUses,
    readProductTemplate: createProductTemplateReader(options.templates),
    // Collects the facts when a product is inspected: root, connection and launch arguments are
    // all read again. Without a ready root the inspection gets an empty string.
    async runtimeInspector(request) {
      const evidence = await inspectModelProductRuntime({
        ...request,
        managedRoot: managedRoot() ?? '',
        connection: await readConnection(),
        launchArgs: readLaunchArgs(projectsRoot),
      });
      // Our own script in ComfyUI's Python wrote the facts about its kernels.
      return evidence as ModelRuntimeEvidence;
    },
  });
  // Gets the same registry and the same index reader as the rest, so a product is compiled against
  // the models it was judged by.
  const productExecutionService = createModelProductExecutionService({
    ...options.templates,
    productRegistry,
    getModelIndex: readModels,
  });
  // A function and not a list, because the user can change the roots while the server runs.
  const modelRoots = () => modelCatalogRepository.config().roots;
  // The one search for interpreters, used in three ways: to open the list of found Pythons, for
  // the reconciliation, and for the catalogue. Only the reconciliation passes isKnown; for the
  // others the key is left out altogether.
  const findInterpreters = (roots: readonly string[], isKnown?: RuntimeSearch['isKnown']) =>
    discoverRuntimeCandidates({
      ...(isKnown && { isKnown }),
      searchRoots: roots,
      managedRoot: managedRoot(),
      resourceRoot: layout.resourceRoot,
      runtimeExecutables: knownInterpreters(adapterRegistry, modelCatalogRepository, layout.toolRoot),
      neededPackages: adapterRegistry
        .families()
        .flatMap(({ runtimePreparation }) => runtimePreparation?.packages ?? []),
    });
  // The search in this callback goes without isKnown, since the list it would have to ask is the
  // one being opened here.
  const foundPythons = openOwnValues('own-found-pythons', layout.toolRoot, () =>
    findInterpreters(modelRoots()).candidates.map(({ executable }) => executable),
  );
  // The function stands below the return statement; as a declaration it is hoisted and can be
  // called here already.
  const comfyKnowledge = knowledgeOfModels();
  // Brings adapters, interpreters and ComfyUI's model paths in line with the configuration, and
  // then publishes the source of the change.
  const refresh = createModelCatalogConfigurationRefresh(
    modelCatalogRepository,
    createModelCatalogReconciliation({
      resources,
      registry: adapterRegistry,
      // Limits this search by the Pythons already on the list. The catalogue's own search further
      // down has no such check.
      runtimeCandidates: (roots) => findInterpreters(roots, foundPythons.has),
      // Has to be a function: the adapter service is made later and needs refresh itself, so
      // neither can be handed to the other as a finished value.
      service: () => modelAdapterService,
      // The given models spare modelFolders a second reading of the index. roots comes after the
      // spread, so the roots of this reconciliation replace the configured ones.
      syncComfyModelPaths: async (roots, models) =>
        syncComfyExtraModelPaths({
          ...(await comfyKnowledge.modelFolders(models)),
          roots,
          managedRoot: managedRoot(),
        }),
    }),
    (source) => tellChange({ source }),
  );
  // Who takes a folder of projects for his own has not read what lies in those of models.
  const foundPrograms = openFoundPrograms(layout.toolRoot, () => [
    ...cosyVoiceRuntimesIn(modelRoots()),
    ...rvcRuntimesIn([...modelRoots(), ...options.voiceLibrary.storedConversionRoots()]),
  ]);
  // Made before the CosyVoice service, which takes it as one of its options.
  const rvcVoiceService = createRvcVoiceConversionService({
    activity: options.inferenceActivity,
    workerRoot: layout.workerRoot,
    // The function gives the roots of the moment of the call; a list taken here would stay that of
    // the start.
    getModelRoots: async () => modelRoots(),
    getVoiceRoots: async () => (await options.voiceLibrary.conversionRoots()).roots,
    isKnown: foundPrograms.isKnown,
  });
  const { COSYVOICE_PORT } = process.env;
  const cosyVoiceService = createCosyVoiceService({
    ...(COSYVOICE_PORT && { origin: `http://127.0.0.1:${COSYVOICE_PORT}` }),
    ...options.outputs,
    activity: options.inferenceActivity,
    workerRoot: layout.workerRoot,
    settings: resources.cosyVoice,
    getModelRoots: async () => modelRoots(),
    isKnown: foundPrograms.isKnown,
    // A named program that is still unread is reported as unconfigured, while its other details
    // stay. The status stands after the spread, or the original one would win.
    async getRuntimeConfiguration() {
      const named = modelCatalogRepository.audioCloneConfiguration();
      return named.unread ? { ...named, status: 'unconfigured' } : named;
    },
    runtimeStates: createRuntimeStateStore({
      archiveDirectory: join(projectRoot, '.quillion', 'runtime-diagnostics'),
      now: Date.now,
    }),
    rvcVoiceService,
  });
  /** Of the program that would speak, or convert. */
  async function requireReadVoiceProgram(isConversion: boolean, read?: readonly unknown[]): Promise<void> {
    // Speech passes two checks: first the program that the configuration names, then the one the
    // service finds. For a conversion only the second applies.
    if (!isConversion) modelCatalogRepository.requireReadVoiceProgram(read);
    const program = await (isConversion
      ? rvcVoiceService.resolveRuntime()
      : cosyVoiceService.unreadProgram());
    // With no program, or one that was read before, there is nothing to ask, and no change is
    // announced either.
    if (!program?.isUnread) return;
    foundPrograms.requireRead(isConversion ? 'RVC' : 'CosyVoice', program, read);
    // Only now it tells what it can do.
    tellChange({ source: 'voice-programs' });
  }
  // The copy of the CosyVoice service gains requireRead, so the adapter service can ask for the
  // check without knowing where the programs were found.
  const modelAdapterService = createModelAdapterService({
    ...options.outputs,
    resources,
    registry: adapterRegistry,
    repository: modelCatalogRepository,
    nativeAudio: { ...cosyVoiceService, requireRead: requireReadVoiceProgram },
    // Waits for the refresh instead of using readModels, so a task starts from an index that has
    // been reconciled with the adapters.
    getModelIndex: async () => (await refresh.refresh()).models,
    invocation: createAdapterInvocation(layout, options.inferenceActivity),
  });
  // Must come after modelAdapterService has been made, because the reconciliation asks for it
  // through service().
  refresh.schedule();
  return {
    modelCatalogRepository,
    productRegistryRepository,
    modelAdapterService,
    cosyVoiceService,
    voiceCatalogService: createVoiceCatalogService({
      cosyVoice: cosyVoiceService,
      adapters: modelAdapterService,
      settings: resources.cosyVoice,
      voicePacks: resources.voicePacks,
      readWorkflowVoices: options.readWorkflowVoices,
    }),
    modelConfigurationRefresh: refresh,
    // async turns an error thrown while the configuration is read into a rejected promise, as the
    // interface promises.
    readModelFiles: async () => readModels(),
    // allowScan: false keeps the start from waiting for a walk through folders that may be large.
    // The reader is passed as a function, so the service decides when to read.
    async prepareStartupRuntimes(signal) {
      const readStored = () =>
        modelCatalogRepository.readIndex(modelCatalogRepository.config(), false, { allowScan: false });
      await modelAdapterService.prepareStartupSpeech(readStored, signal);
    },
    modelCatalogService: createModelCatalogService(modelCatalogRepository, adapterRegistry, {
      productRegistry,
      compileProduct: productExecutionService.compile,
      // The index is read first, and the tools for sounds then judge that one reading.
      audioToolModels: async () => options.audioToolModels(await readModels()),
      imageOperations: options.imageOperations,
      readPreparedIndex: refresh.refresh,
      // Searches without isKnown, so the catalogue can also list interpreters that are not yet on
      // the list of found ones.
      runtimeCandidates: () => findInterpreters(modelRoots()),
      modelDependencyRoots: cosyVoiceService.modelDependencyRoots,
      nativeAudioRuntime: cosyVoiceService.runtimeConfiguration,
    }),
    productExecutionService,
    modelFileSource: createModelFileSource({
      memory: totalmem(),
      // Undefined while there is no configuration; the source of files has to cope with that.
      readConfiguration: () => productRegistryRepository.current().configuration,
      readModels,
      // Chosen at the time of the download, so a root that was added since the start is
      // considered.
      folder: () => comfyModelFolder(modelCatalogRepository.config()),
      hasComfy: options.findOwnComfy,
      // The refresh comes before the notice. The other way round, a client that reads again on the
      // notice could still get the old index.
      async onArrived() {
        await refresh.refresh(true);
        tellChange({ source: 'downloads' });
      },
    }),
    modelSourceService: createModelSourceService(modelCatalogRepository, {
      // Looks through the files of all artifacts for one with both this repository and this path.
      // The same path in another repository doesn't match. The result is undefined if nothing
      // matches or there is no configuration.
      pinOf(repoId, path) {
        const artifacts = productRegistryRepository.current().configuration?.artifacts ?? [];
        return artifacts
          .flatMap(({ files }) => files.flatMap(sourcedFile))
          .find(({ source }) => source.repoId === repoId && source.path === path)?.pin;
      },
      reviewed: createReviewedInstalls({
        repository: modelCatalogRepository,
        adapters: modelAdapterService,
        folders: layout,
        configuredRoots: () => modelCatalogRepository.config().roots,
        managedRoot,
      }),
    }),
    modelPackages: createModelPackageService({
      dataRoot: projectRoot,
      productRegistry,
      managedRoot,
      getModelIndex: readModels,
      ...options.comfy,
      repository: createModelTaskPreparationRepository(projectRoot),
      workflowCatalog: options.workflowCatalog,
      runtimePreparation: options.runtimePreparation,
      voicePacks: resources.voicePacks,
    }),
    comfyKnowledge,
  };

  // Both methods read the current product configuration at each call, so ComfyUI's side sees
  // changes without being told.
  function knowledgeOfModels() {
    return {
      // Takes two steps: a product whose executionProfileId is "p" leads to the profile with the
      // id "p". An unknown product has no such id, and without a configuration the answer is
      // undefined.
      executionProfile(productId: unknown) {
        const { configuration } = productRegistryRepository.current();
        const product = configuration?.products.find(({ id }) => id === productId);
        return configuration?.executionProfiles.find(({ id }) => id === product?.executionProfileId);
      },
      // The index is read only if the caller has none at hand. A missing configuration gives an
      // empty list of artifacts.
      async modelFolders(models?: ModelIndex) {
        const { configuration } = productRegistryRepository.current();
        const customNodesRoot = join(layout.workerRoot, 'comfy-compat');
        return {
          // Not every installation brings nodes for ComfyUI.
          ...(existsSync(customNodesRoot) && { customNodesRoot }),
          roots: modelCatalogRepository.config().roots,
          models: models ?? (await readModels()),
          modelArtifacts: configuration?.artifacts ?? [],
          matchArtifactFile: matchArtifactFile as never,
          // Binds the families, read at each call, so the receiver needs to pass nothing but the
          // model.
          identifyBuiltinFamily: (model: unknown) =>
            identifyBuiltinFamily(resources.families(), model as MatchedModel),
        };
      },
    };
  }
}

/** A running ComfyUI sees at once what comes into its own folder; of another one it is told when it starts. */
function comfyModelFolder({ roots, defaultRoot }: Pick<ModelCatalogConfig, 'roots' | 'defaultRoot'>): string {
  // For a root /apps/ComfyUI/models it looks for /apps/ComfyUI/main.py. The first root with such a
  // neighbour wins; otherwise it is the folder comfyui in the default root, whether or not that
  // exists yet.
  return roots.find((root) => existsSync(join(dirname(root), 'main.py'))) ?? join(defaultRoot, 'comfyui');
}

/** What the user's adapters and the voice runtime are run with already. */
function knownInterpreters(
  { adapters }: Pick<ModelAdapterRegistry, 'adapters'>,
  { audioCloneConfiguration }: Pick<ModelCatalogRepository, 'audioCloneConfiguration'>,
  toolRoot: string,
): unknown[] {
  // Adapters that use another transport, or that are still unread, leave undefined in their place.
  // The list is therefore unknown[], and its receiver has to sort out the gaps.
  const commands = adapters().accepted.map(({ runtime, unread }) =>
    runtime.transport === 'stdio-json' && !unread ? runtime.command : undefined,
  );
  // Only the path is worked out here; whether a Python lies there is not checked.
  const fetched = pythonIn(modelPythonFolder(toolRoot));
  const { configuration, unread } = audioCloneConfiguration();
  // The Python of an unread voice configuration is held back, just like the commands of unread
  // adapters above.
  return [...commands, unread ? undefined : configuration?.python, fetched, ...systemPythons()];
}
