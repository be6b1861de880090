// The one way to the models of this machine: their files with what runs them, the products made of them, and the settings
// of both. Nothing it answers was verified by running a model.
import type { ModelCatalogConfig } from '../../../config/contracts/models/catalog-config.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { retainModelCatalogRoots } from '../../../config/contracts/models/catalog-roots.ts';
import type {
  ListedModel,
  ModelCatalogChange,
  ModelCatalogQuery,
  ModelCatalogView,
  ModelCompatibility,
  ModelTextFile,
  NodePickerCatalog,
} from '../../../config/contracts/models/catalog-view.ts';
import type { ModelTextReading } from '../../../config/contracts/models/model-requests.ts';
import type { ModelProductRegistryCatalog } from '../../../config/contracts/models/registry/registry-catalog.ts';
import type { ModelProductConfigureReceipt } from '../../../config/contracts/models/registry/registry-snapshot.ts';
import type { ModelAdapterRegistry } from '../adapters/adapter-registry.ts';
import type { ModelProductRegistryService } from '../products/registry-service.ts';
import type { ModelCatalogRepository } from './model-catalog-repository.ts';
import { dependencyMarks } from './package-dependencies.ts';
import { readPackageText, requireTextRequest } from './package-text.ts';

/**
 * Config and models come from one reading and travel together, so the folders a view shows belong
 * to the models it lists.
 */
export interface PreparedModelIndex {
  readonly config: ModelCatalogConfig;
  readonly models: readonly ModelCatalogEntry[];
  /** Why a model could not be made ready, by its id. */
  readonly failures?: ReadonlyMap<string, string>;
  /**
   * Handed through by configure as it is, and left out of that answer when undefined.
   */
  readonly comfyModelPathsSync?: unknown;
}

/**
 * All of these are optional. Without a reader of images, audio tools or model folders an answer
 * lacks that part; without the registry, compileProduct or runtimeCandidates, the calls that
 * depend on them throw.
 */
export interface ModelCatalogServiceOptions {
  /** Keeps the index in step with what depends on it. */
  readPreparedIndex?(force?: boolean, retryModelId?: string): Promise<PreparedModelIndex>;
  readonly productRegistry?: ModelProductRegistryService;
  /** Where the speech runtime keeps models of its own. */
  modelDependencyRoots?(): readonly string[] | Promise<readonly string[]>;
  nativeAudioRuntime?(): unknown;
  imageOperations?(): unknown;
  audioToolModels?(): unknown;
  compileProduct?(selection: unknown): unknown;
  runtimeCandidates?(): unknown;
}

/**
 * A product id, a model id or indexOnly narrows the answer. The product id wins when both ids are
 * set. Setting retryRuntime alone narrows nothing, and it has an effect only together with
 * modelId.
 */
export interface CatalogScope {
  readonly productId?: string;
  readonly modelId?: string;
  /** Tries again to make the named model ready. */
  readonly retryRuntime?: boolean;
  readonly indexOnly?: boolean;
}

export type ModelCatalogService = ReturnType<typeof createModelCatalogService>;

const HEAD = { authority: 'local-filesystem', runtimeVerified: false } as const;
const UNRECOGNIZED: ModelCompatibility = {
  status: 'unrecognized',
  runtimeVerified: false,
  recommendedSkillId: 'model-adapter-builder',
};

export function createModelCatalogService(
  repository: ModelCatalogRepository,
  adapterRegistry: Pick<ModelAdapterRegistry, 'forCatalog'>,
  options: ModelCatalogServiceOptions = {},
) {
  const { productRegistry } = options;
  const readIndex = options.readPreparedIndex ?? readStoredIndex;

  async function readStoredIndex(force = false): Promise<PreparedModelIndex> {
    const models = await repository.readIndex(repository.config(), force);
    return { config: repository.config(), models };
  }

  function registry(): ModelProductRegistryService {
    if (!productRegistry) throw new Error('MODEL_PRODUCT_REGISTRY_UNAVAILABLE');
    return productRegistry;
  }

  /** With the voice runtime that would be found where none is configured. */
  async function readConfiguration(config = repository.config()): Promise<ModelCatalogConfig> {
    const { nativeAudioRuntime } = options;
    // The runtime is asked only while the voice settings are unconfigured. What it finds is added
    // beside the stored status, which stays "unconfigured", so a reader has to look at both
    // fields.
    if (config.audioClone.status !== 'unconfigured' || !nativeAudioRuntime) return config;
    try {
      const effectiveConfiguration = (await nativeAudioRuntime()) as never;
      return { ...config, audioClone: { ...config.audioClone, effectiveConfiguration } };
    } catch {
      return config;
    }
  }

  // Joins the models with their adapters and dependency marks. Runtime roots and product settings
  // are optional knowledge: if reading one of them fails, its marks are missing but the list still
  // comes.
  async function decorated({ models, failures }: PreparedModelIndex): Promise<readonly ListedModel[]> {
    const [runtimeRoots, snapshot] = await Promise.all([
      orNothing(async () => options.modelDependencyRoots?.()),
      orNothing(async () => productRegistry?.configuration()),
    ]);
    // Settings in any other state declare no parts, so no model is marked on their word.
    const configuration = snapshot?.status === 'valid' ? snapshot.configuration : undefined;
    const markOf = dependencyMarks(models, runtimeRoots ?? [], configuration);
    return withCompatibility(models, failures, markOf);
  }

  function withCompatibility(
    models: readonly ModelCatalogEntry[],
    failures: ReadonlyMap<string, string> | undefined,
    markOf: (model: ModelCatalogEntry) => Partial<ModelCompatibility> = () => ({}),
    listed: readonly ModelCatalogEntry[] = models,
  ): readonly ListedModel[] {
    // Bindings are made from all models even when only a few are listed, because an adapter may
    // need files beside the one asked for. With 40 models and one named, the adapters see 40 and
    // the answer holds 1.
    const bindings = adapterRegistry.forCatalog(models);
    return listed.map((model) => {
      const known: ModelCompatibility = bindings.inspect(model) ?? UNRECOGNIZED;
      // A failure noted earlier is dropped once the adapter reports the runtime as configured;
      // otherwise a model that is ready would still show an issue.
      const failure = known.status === 'runtime-configured' ? undefined : failures?.get(model.id);
      // Later spreads win. Dependency marks are added only where no adapter claims the model, so a
      // file that an adapter can use is not shown as a mere part.
      const compatibility = {
        ...known,
        ...(failure !== undefined && { runtimeConfigurationIssue: failure }),
        ...(!known.adapterId && !known.adapterIds && markOf(model)),
      };
      return retainModelCatalogRoots(model, { ...model, compatibility });
    });
  }

  // An undefined category keeps all models. Callers filter after the index is read, since adapters
  // and marks need the models of the other categories too.
  const ofCategory = <Model extends ModelCatalogEntry>(
    models: readonly Model[],
    category: string | undefined,
  ) => (category === undefined ? models : models.filter((model) => model.category === category));

  async function getCatalog(
    category?: string,
    force = false,
    scope: CatalogScope = {},
  ): Promise<ModelCatalogView> {
    // Answered before the index is touched, so audio tools can be shown without reading the model
    // folders.
    if (category === 'audio-tools') {
      const [config, audioTools] = await Promise.all([readConfiguration(), options.audioToolModels?.()]);
      return { ...HEAD, config, models: [], audioTools };
    }
    // Empty ids are falsy and don't narrow, so a scope of empty strings gives the full catalogue.
    if (scope.productId || scope.modelId || scope.indexOnly) return scopedCatalog(category, force, scope);
    const index = await readIndex(force);
    // The registry gets the whole decorated list and only the models field is filtered: a request
    // for "vae" still receives products whose weights are of another category.
    const models = await decorated(index);
    return {
      ...HEAD,
      config: await readConfiguration(index.config),
      models: ofCategory(models, category),
      ...(productRegistry && { productRegistry: await productRegistry.catalog(models, force) }),
      ...(category === 'image' &&
        options.imageOperations && { imageOperations: await options.imageOperations() }),
    };
  }

  async function scopedCatalog(
    category: string | undefined,
    force: boolean,
    { productId, modelId, retryRuntime }: CatalogScope,
  ): Promise<ModelCatalogView> {
    // The retry id is passed only on request; a plain look at one model doesn't start another
    // attempt to make it ready.
    const { config, models, failures } = await readIndex(force, retryRuntime ? modelId : undefined);
    if (productId) {
      const products = productRegistry && {
        productRegistry: await productRegistry.catalog(models, force, productId),
      };
      return { ...HEAD, config, models: [], ...products };
    }
    const listed = ofCategory(models, category);
    // With indexOnly the entries go out as the index holds them, without compatibility, which
    // spares the work of the adapters.
    if (!modelId) return { ...HEAD, config, models: listed };
    const named = listed.filter(({ id }) => id === modelId);
    // Passing undefined selects the default marker, so a single named model carries adapter state
    // and failures but no dependency marks. An unknown id gives an empty list, not an error.
    return { ...HEAD, config, models: withCompatibility(models, failures, undefined, named) };
  }

  return Object.freeze({
    readConfiguration,
    getCatalog,

    /** The catalogue as a request asks for it. */
    async view(query: ModelCatalogQuery = {}): Promise<ModelCatalogView | NodePickerCatalog> {
      // An empty category in a request means no category. Passed on as "", it would match no
      // model.
      const category = query.category || undefined;
      // The order decides between combined fields: the picker view comes before both ids, and a
      // product id before a model id. Flags count only as the string "1"; "true" is taken as
      // unset.
      if (query.view === 'node-picker') return nodePickerCatalog(category, getCatalog);
      if (query.productId) return getCatalog(category, false, { productId: query.productId });
      if (query.modelId) {
        return getCatalog(category, false, {
          modelId: query.modelId,
          retryRuntime: query.retryRuntime === '1',
        });
      }
      return getCatalog(category, false, { indexOnly: query.indexOnly === '1' });
    },

    async readText(asked: ModelTextReading): Promise<ModelTextFile> {
      // Checked first, so a malformed request is refused before the index is read.
      const request = requireTextRequest(asked);
      const config = repository.config();
      return readPackageText(request, await repository.readIndex(config), config.roots);
    },

    async configure(change: ModelCatalogChange) {
      const { roots, audioClone } = change;
      // An empty change counts as a change of roots and leaves the verdict on undefined to the
      // repository. Given {audioClone} alone this is false and the roots stay untouched; given {}
      // it is true.
      const changesRoots = roots !== undefined || audioClone === undefined;
      // A call that fails for one of the two must not have changed the other.
      if (changesRoots) repository.checkRoots(roots);
      if (audioClone !== undefined) await repository.configureAudioClone(audioClone);
      if (changesRoots) await repository.setRoots(roots);
      // Only given roots force a new reading; a change of the voice settings alone can use the
      // index as it stands.
      const index = await readIndex(roots !== undefined);
      const models = await decorated(index);
      const { config, comfyModelPathsSync } = index;
      return {
        ok: true,
        config,
        models,
        ...(productRegistry && { productRegistry: await productRegistry.catalog(models) }),
        ...(comfyModelPathsSync !== undefined && { comfyModelPathsSync }),
      };
    },

    // Being async turns the throw of a missing registry into a rejected promise, so callers handle
    // one kind of failure.
    productConfiguration: async () => registry().configuration(),

    /** A receipt counts whether or not the catalogue can be read after it. */
    async configureProducts(payload: unknown): Promise<
      ModelProductConfigureReceipt & {
        modelCatalog?: { models: readonly ListedModel[]; productRegistry: ModelProductRegistryCatalog };
      }
    > {
      const receipt = await registry().configure(payload);
      // A refused change goes back as it is, without a catalogue.
      if (!receipt.ok) return receipt;
      const modelCatalog = await orNothing(async () => {
        const models = await decorated(await readIndex());
        return { models, productRegistry: await registry().catalog(models) };
      });
      // Another change may be stored between the receipt and this reading. If the digests differ,
      // the catalogue describes other settings than the receipt, so the receipt goes out alone.
      const isCurrent = modelCatalog?.productRegistry.configurationDigest === receipt.configurationDigest;
      return modelCatalog && isCurrent ? { ...receipt, modelCatalog } : receipt;
    },

    inspectProduct: async (payload: unknown) => registry().inspect(payload),

    async compileProduct(selection: unknown): Promise<unknown> {
      if (!options.compileProduct) throw new Error('MODEL_EXECUTION_AUTHORITY_UNAVAILABLE');
      return options.compileProduct(selection);
    },

    async runtimeCandidates(): Promise<unknown> {
      if (!options.runtimeCandidates) throw new Error('MODEL_RUNTIME_AUTHORITY_UNAVAILABLE');
      return options.runtimeCandidates();
    },
  });
}

/**
 * Takes a function and not a promise, so that an error thrown before the first await is caught as
 * well. Callers can't tell a failure from a real undefined.
 */
async function orNothing<Result>(read: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await read();
  } catch {
    return undefined;
  }
}

async function nodePickerCatalog(
  category: string | undefined,
  getCatalog: (category?: string) => Promise<ModelCatalogView>,
): Promise<NodePickerCatalog> {
  if (category === 'audio-tools') return { models: [], audioTools: (await getCatalog(category)).audioTools };
  if (category === 'image')
    return { models: [], imageOperations: (await getCatalog(category)).imageOperations };
  // Called without the category, so for a category such as "lora" the picker still gets all
  // models, each with its own category to sort by.
  const { models, productRegistry, config } = await getCatalog();
  const { status, effectiveConfiguration } = config.audioClone;
  return {
    // That this machine can speak, and not where its programs lie.
    ...((status === 'valid' || effectiveConfiguration) && { config: { audioClone: { status: 'valid' } } }),
    models: models.map(
      ({ id, name, category: kind, relativePath, precisionHints, compatibility = UNRECOGNIZED }) => {
        // The root is a folder on this machine and is taken out; the mark that the file is a
        // dependency stays. Root and filePath are left behind too, as only the listed fields are
        // copied.
        const { dependencyRoot: _, ...shown } = compatibility;
        return { id, name, category: kind, relativePath, precisionHints, compatibility: shown };
      },
    ),
    ...(productRegistry && { productRegistry: pickedProducts(productRegistry) }),
  };
}

function pickedProducts({
  status,
  revision,
  configurationDigest,
  products,
  loras,
}: ModelProductRegistryCatalog) {
  return {
    status,
    ...(revision !== undefined && { revision }),
    ...(configurationDigest !== undefined && { configurationDigest }),
    products: products.map(({ lastUsedLoras: _, ...product }) => product),
    loras,
  };
}
