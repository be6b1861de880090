// The registry of model products for those who read it: menus and settings, the inspection of weights, and the gate that a
// product passes before it runs. It starts no runtime and loads no model.
import { failure } from '../../../config/contracts/failure.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { retainModelCatalogRoots } from '../../../config/contracts/models/catalog-roots.ts';
import { loraFits } from '../../../config/contracts/models/lora-choices.ts';
import type {
  ConfiguredProduct,
  ModelArtifact,
  ModelProductConfiguration,
} from '../../../config/contracts/models/model-product.ts';
import {
  artifactAvailability,
  type IndexedModel,
  type ModelProduct,
  projectModelProducts,
} from '../../../config/contracts/models/product-projection.ts';
import type {
  ListedLora,
  ListedProduct,
  ModelProductInspection,
  ModelProductInspectRequest,
  ModelProductRegistryCatalog,
  ModelProductUse,
} from '../../../config/contracts/models/registry/registry-catalog.ts';
import {
  modelProductTemplateArtifactDependencies,
  modelProductTemplateBindings,
  selectModelProductInspectionTemplate,
} from '../../../config/contracts/models/template-binding.ts';
import {
  type ArtifactWeightInspection,
  joinedWeightStatus,
  type WeightFileInspection,
} from '../../../config/contracts/models/weights/weight-inspection.ts';
import type { ModelWeightInspectionService } from '../weights/weight-inspection-service.ts';
import { INSPECT_REQUEST_INVALID, requireInspectRequest } from './inspect-request.ts';
import {
  declaredInspectionRequirements,
  knownWeights,
  requiresInspection,
  withProvenContent,
} from './known-weights.ts';
import type { ModelProductRegistryRepository } from './registry-repository.ts';
import {
  assessProductRuntime,
  type ProductTemplateReader,
  type RuntimeInspector,
  requiredArtifacts,
} from './runtime-assessment.ts';

export interface ProductUses {
  readonly uses: readonly ModelProductUse[];
  /** Whether all runs were looked through. */
  readonly complete: boolean;
}

/**
 * Each part is optional. Without a weightInspector the catalogue still lists products, inspect
 * refuses, and verifyArtifacts refuses only once an artifact requires inspection.
 */
export interface ModelProductRegistryServiceOptions {
  readonly weightInspector?: ModelWeightInspectionService;
  recentProductUses?(configuration: ModelProductConfiguration, force: boolean): Promise<ProductUses>;
  readonly runtimeInspector?: RuntimeInspector;
  readonly readProductTemplate?: ProductTemplateReader;
  /** The model files of this machine. */
  getModelIndex?(): Promise<readonly ModelCatalogEntry[]>;
}

export type ModelProductRegistryService = ReturnType<typeof createModelProductRegistryService>;

type ProductRequest = Extract<ModelProductInspectRequest, { productId: string }>;

const NO_AUTHORITY = 'MODEL_WEIGHT_INSPECTION_AUTHORITY_UNAVAILABLE';
/**
 * With no source of runs the history counts as complete and empty, so the catalogue doesn't report
 * a gap.
 */
const NO_USES: ProductUses = { uses: [], complete: true };

export function createModelProductRegistryService(
  repository: ModelProductRegistryRepository,
  options: ModelProductRegistryServiceOptions = {},
) {
  const { weightInspector, recentProductUses, getModelIndex } = options;

  // Adds the content hashes that the inspector can vouch for. Entries are copied, not changed, and
  // each copy is passed through retainModelCatalogRoots together with its original.
  function projectVerifiedModels<Model extends IndexedModel>(
    artifacts: readonly ModelArtifact[],
    models: readonly Model[],
  ): readonly Model[] {
    if (!weightInspector) return models;
    return withProvenContent(artifacts, models, weightInspector, (model, contentSha256) =>
      retainModelCatalogRoots(model, { ...model, contentSha256 }),
    );
  }

  async function usesOf(
    configuration: ModelProductConfiguration | undefined,
    force: boolean,
  ): Promise<{ complete: boolean; lastOf(productId: string): ModelProductUse | undefined }> {
    const { uses, complete } =
      configuration && recentProductUses ? await recentProductUses(configuration, force) : NO_USES;
    return {
      complete,
      lastOf(productId) {
        // Takes the first match, so the source has to list the newest use of a product first.
        const use = uses.find((each) => each.productId === productId);
        // If some runs weren't looked through, a newer one could exist, so the use counts only
        // when it is itself marked provenLatest.
        return complete || use?.provenLatest ? use : undefined;
      },
    };
  }

  async function catalog(
    index: readonly IndexedModel[],
    force = false,
    productId?: string,
  ): Promise<ModelProductRegistryCatalog> {
    // These three are taken out so that metadata, which is spread into the answer, doesn't carry
    // the whole configuration to menus.
    const { configuration, overrides, bundledConfiguration, ...metadata } = await repository.read(force);
    // Happens only when there has been no good read yet. A stale registry still has a
    // configuration and is listed.
    if (!configuration) return { ...metadata, products: [], loras: [] };
    const models = projectVerifiedModels(configuration.artifacts, index);
    // Narrows the products only; the LoRAs are listed in full either way.
    const wanted = configuration.products.filter(({ id }) => productId === undefined || id === productId);
    const { complete, lastOf } = await usesOf(configuration, force);
    const weights = weightInspector && knownWeights(weightInspector, models);
    const artifacts = new Map(configuration.artifacts.map((artifact) => [artifact.id, artifact]));
    const products = projectModelProducts({ ...configuration, products: wanted }, models);
    return {
      ...metadata,
      products: products.map((product): ListedProduct => {
        const lastUsedLoras = lastOf(product.id);
        return {
          ...product,
          ...(lastUsedLoras && { lastUsedLoras }),
          loraHistoryComplete: complete,
          ...(weights && {
            weightInspection: weights.inspectionOf(allArtifacts(product, artifacts), 'catalog-all-modes'),
          }),
        };
      }),
      loras: configuration.loras.map((lora): ListedLora => {
        // Relies on the configuration holding an artifact for each LoRA.
        const artifact = artifacts.get(lora.artifactId)!;
        return {
          ...lora,
          availability: artifactAvailability(artifact, models),
          ...(weights && { weightInspection: weights.inspectionOf([artifact]) }),
          runtimeVerified: false,
        };
      }),
    };
  }

  // Checks go from cheap to costly: the request, the needed services, the registry, the product
  // and artifact, and only then the model index. An artifact alone gets a single inspection; a
  // product gets either a runtime assessment or an inspection of all its required weights.
  async function inspect(value: unknown): Promise<ModelProductInspection> {
    const request = requireInspectRequest(value);
    if (!weightInspector || !getModelIndex) throw new Error(NO_AUTHORITY);
    const { status, configuration, configurationDigest } = await repository.read();
    // Stricter than the catalogue: a stale registry is refused here.
    if (status !== 'valid') throw new Error('MODEL_EXECUTION_CONFIGURATION_UNAVAILABLE');
    const { productId, verifyContent, force } = request;
    const declared = configuration.products.find(({ id }) => id === productId);
    if (productId !== undefined && !declared) throw new Error('MODEL_PRODUCT_UNAVAILABLE');
    // A product stands for its primary artifact; otherwise the request names the artifact itself.
    const artifactId = declared?.primaryArtifactId ?? request.artifactId;
    const artifact = configuration.artifacts.find(({ id }) => id === artifactId);
    if (!artifact) throw new Error('MODEL_WEIGHT_ARTIFACT_UNKNOWN');
    const models = await getModelIndex();
    // With neither flag given this is verifyContent false, force false and metadataOnly true, so
    // content is read in full only on request.
    const depth = {
      verifyContent: verifyContent === true,
      force: force === true,
      metadataOnly: !verifyContent,
    };
    // Tests the field on request itself, because that narrows its type to a product request for
    // the code below.
    if (request.productId === undefined) {
      return {
        configurationDigest,
        inspectionRequirements: declaredInspectionRequirements([artifact]),
        ...(await weightInspector.inspectArtifact(artifact, models, depth)),
      };
    }
    const { product, artifacts, loraIds } = inspectedParts(request, declared!, configuration, models);
    const { modeId, parameters } = request;
    // Shared by both answers below, so they name the same product, mode and requirements.
    const head = {
      productId: request.productId,
      artifactId: artifact.id,
      configurationDigest,
      ...(modeId !== undefined && { modeId }),
      inspectionRequirements: declaredInspectionRequirements(
        artifacts,
        modeId === undefined ? 'product-common' : 'selected-mode',
      ),
    };
    // Inspects no weights: the assessment gets what is already known of them, and the status says
    // not-inspected.
    if (request.runtimeCheck) {
      const selection = modeId === undefined ? undefined : { modeId, ...(parameters && { parameters }) };
      const runtimeAssessment = await assessProductRuntime(
        {
          configuration,
          configurationDigest,
          product,
          artifacts,
          models,
          loraIds,
          ...(selection && { selection }),
        },
        { ...options, weights: knownWeights(weightInspector, models) },
      );
      return { ...head, status: 'not-inspected', files: [], runtimeAssessment, runtimeVerified: false };
    }
    const files: (WeightFileInspection & { artifactId: string })[] = [];
    // One artifact after another, and only those that declare something to inspect.
    for (const each of artifacts.filter(requiresInspection)) {
      const inspection = await weightInspector.inspectArtifact(each, models, depth);
      files.push(...inspection.files.map((file) => ({ artifactId: each.id, ...file })));
    }
    // With no files there is nothing to join, and the answer is unconfigured instead of a match.
    const joined = files.length ? joinedWeightStatus(files) : 'unconfigured';
    return { ...head, status: joined, files, runtimeVerified: false };
  }

  /** Refuses to run a product whose weights aren't what is declared. */
  async function verifyArtifacts(
    artifacts: readonly ModelArtifact[],
    models: readonly IndexedModel[],
  ): Promise<ArtifactWeightInspection[]> {
    const inspections: ArtifactWeightInspection[] = [];
    // Artifacts without a requirement are skipped and have no entry in the result, so its
    // positions don't line up with the input.
    for (const artifact of artifacts.filter(requiresInspection)) {
      // Inside the loop on purpose: a product that requires no inspection can run without an
      // inspector.
      if (!weightInspector) throw new Error(NO_AUTHORITY);
      const inspection = await weightInspector.inspectArtifact(artifact, models, { forExecution: true });
      const faults = inspection.files.flatMap((file, index) => {
        // Pairs by position, so the inspection must return its files in the order in which the
        // artifact declares them.
        const declared = artifact.files[index]!;
        if (passes(file, declared.inspection !== undefined)) return [];
        const name = declared.relativePath ?? declared.runtimeName ?? declared.modelId ?? artifact.id;
        return [`${name} (${file.issues.join(', ') || file.status})`];
      });
      // Stops at the first artifact with faults, but names all faulty files of that artifact in
      // one message, such as "painter-weight.safetensors (file_size_mismatch)".
      if (faults.length) {
        const code = 'MODEL_WEIGHT_INSPECTION_REJECTED';
        const error = failure(code, { artifactId: artifact.id, text: `${code}: ${faults.join('; ')}` });
        // Puts the artifact and the full inspection on the error itself, so a caller can show the
        // details without parsing the text.
        throw Object.assign(error, { artifactId: artifact.id, inspection });
      }
      inspections.push(inspection);
    }
    return inspections;
  }

  return Object.freeze({
    catalog,
    inspect,
    verifyArtifacts,
    projectVerifiedModels,
    // Undefined means that no use could be vouched for, which isn't the same as a use with an
    // empty list.
    async lastUsedLoras(productId: string): Promise<ModelProductUse['loras'] | undefined> {
      const { configuration } = await repository.read();
      return (await usesOf(configuration, false)).lastOf(productId)?.loras;
    },
    configuration: () => repository.read(),
    configure: (request: unknown) => repository.configure(request),
  });
}

/**
 * Any issue fails the file, whatever its status. An unconfigured file passes only if no inspection
 * was declared for it, and an unverified one only if its structure matched.
 */
function passes(file: WeightFileInspection, hasRule: boolean): boolean {
  if (file.issues.length) return false;
  return (
    file.status === 'matched' ||
    (file.status === 'unconfigured' && !hasRule) ||
    (file.status === 'unverified' && file.structureVerification === 'matched')
  );
}

/** The weights that the product needs, then those that any of its workflows loads. */
function allArtifacts(product: ModelProduct, artifacts: ReadonlyMap<string, ModelArtifact>): ModelArtifact[] {
  const { primaryArtifactId, dependencies, executionProfile } = product;
  const loaded = modelProductTemplateBindings(executionProfile).flatMap(
    modelProductTemplateArtifactDependencies,
  );
  // The primary weight comes first. The Set keeps first positions, so primary P, dependency D and
  // a workflow that loads D again give P, D.
  const ids = [primaryArtifactId, ...[...dependencies, ...loaded].map(({ artifactId }) => artifactId)];
  return [...new Set(ids)].map((id) => artifacts.get(id)!);
}

function inspectedParts(
  { modeId, parameters, loraIds: chosenLoras }: ProductRequest,
  declared: ConfiguredProduct,
  configuration: ModelProductConfiguration,
  models: readonly IndexedModel[],
): { product: ModelProduct; artifacts: ModelArtifact[]; loraIds: readonly string[] } {
  // Projects this one product alone; the rest of the configuration stays whole, since its parts
  // are looked up there.
  const product = projectModelProducts({ ...configuration, products: [declared] }, models)[0]!;
  const { capabilityProfile: capability, executionProfile: execution } = product;
  const mode = capability.modes.find(({ id }) => id === modeId);
  // Without a modeId the request is about what the product needs in general, and no template is
  // chosen.
  if (modeId !== undefined && !mode) throw new Error(INSPECT_REQUEST_INVALID);
  const template =
    modeId === undefined
      ? undefined
      : selectModelProductInspectionTemplate(execution, capability, {
          modeId,
          ...(parameters && { parameters }),
        });
  // The caller's choice wins, then the mode's defaults, then the product's. An empty list is a
  // choice too and means no LoRA, because ?? passes over only null and undefined.
  const loraIds = chosenLoras ?? mode?.defaultLoras ?? product.defaultLoras;
  const ids = [
    ...modelProductTemplateArtifactDependencies(template?.binding).map(({ artifactId }) => artifactId),
    ...loraIds.map((id) => loraArtifactId(id, declared, configuration)),
  ];
  // Looked up as the configuration's own objects, because the Set below compares by identity and
  // drops an artifact named twice only if it is the same object.
  const loaded = ids.map((id) => configuration.artifacts.find((artifact) => artifact.id === id)!);
  return {
    product,
    artifacts: [...new Set([...requiredArtifacts(product, configuration), ...loaded])],
    loraIds,
  };
}

function loraArtifactId(
  id: string,
  product: ConfiguredProduct,
  { loras }: ModelProductConfiguration,
): string {
  const lora = loras.find((each) => each.id === id);
  // An unknown LoRA and one that doesn't fit the product or its execution profile get the same
  // code.
  if (!lora || !loraFits(lora, { productId: product.id, executionProfileId: product.executionProfileId }))
    throw new Error('MODEL_LORA_INCOMPATIBLE');
  return lora.artifactId;
}
