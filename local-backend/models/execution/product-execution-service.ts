// The one place where a chosen model product becomes a graph that may run. It reads, and changes nothing: what decided the
// result is written down in a snapshot, whose digest names the execution.

import { randomBytes } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import {
  type CompiledComfyProduct,
  type CompileRequest,
  compileComfyModelProduct,
} from '../../../config/contracts/comfy/compiler/compile-product.ts';
import type { ProductExecution } from '../../../config/contracts/comfy/product-execution.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import {
  byControl,
  type ModelProductExecutionPlan,
  resolveModelProductExecutionPlan,
} from '../../../config/contracts/models/execution-plan.ts';
import { resolveGenerationSeed } from '../../../config/contracts/models/media-controls.ts';
import type { ControlValues, ModelControl } from '../../../config/contracts/models/model-controls.ts';
import type {
  CapabilityProfile,
  ExecutionProfile,
  ModelArtifact,
  ModelProductConfiguration,
  TemplateBinding,
} from '../../../config/contracts/models/model-product.ts';
import { controlsOfMode } from '../../../config/contracts/models/parameter-intent.ts';
import {
  type EffectiveParameter,
  proveModelParameterConsumption,
} from '../../../config/contracts/models/parameter-proofs.ts';
import {
  artifactAvailability,
  type IndexedModel,
  resolveModelProductComponents,
} from '../../../config/contracts/models/product-projection.ts';
import {
  modelPerformanceTuningCandidates,
  resolveModelPerformanceTuning,
} from '../../../config/contracts/models/runtime/product-runtime.ts';
import {
  modelProductTemplateArtifactDependencies,
  selectModelProductTemplate,
} from '../../../config/contracts/models/template-binding.ts';
import type { ModelProductRegistryService } from '../products/registry-service.ts';
import type { Compilation, CompiledExecution, ProductExecutionSnapshot } from './compilation.ts';
import { preparePayload } from './payload-preparation.ts';
import {
  digestOfJson,
  type ProductTemplate,
  readModelProductTemplate,
  type TemplateSources,
} from './product-template.ts';
import { type ResolvedArtifact, resolveArtifact, unavailable } from './resolve-artifact.ts';

/**
 * The registry must offer `configuration`; its other methods are optional, and each use below
 * copes with their absence or refuses the run.
 */
export interface ProductExecutionOptions extends TemplateSources {
  readonly productRegistry: Pick<ModelProductRegistryService, 'configuration'> &
    Partial<ModelProductRegistryService>;
  getModelIndex(): Promise<readonly IndexedModel[]>;
  readonly adapters?: ReadonlyMap<string, (request: CompileRequest) => CompiledComfyProduct>;
}

/**
 * Present once a seed was drawn. The digest leads back to the execution as it was before the draw.
 */
interface SeedFacts extends JsonObject {
  readonly seedResolution: JsonObject;
  readonly intentExecutionDigest: string;
}

/**
 * The configuration with its digests and what the selection picked from it, taken from one
 * registry snapshot so that later steps don't mix two states.
 */
interface Chosen {
  readonly configuration: ModelProductConfiguration;
  readonly configurationDigest: string;
  readonly sourceDigest: string;
  readonly selection: JsonObject;
  readonly profile: CapabilityProfile;
  readonly execution: ExecutionProfile;
  readonly label: string;
}

const COMFY_TEMPLATE = 'comfy-template';
const DEFAULT_ADAPTERS = new Map([[COMFY_TEMPLATE, compileComfyModelProduct]]);
/**
 * Six bytes make 48 bits, which a number holds exactly.
 */
const RANDOM_BYTES = 6;

export type ModelProductExecutionService = ReturnType<typeof createModelProductExecutionService>;

/**
 * Binds the registry, the model index and the adapters, and offers two ways in: `compile` for a
 * look at the execution, and `preparePayload` for a request that is to run. Both go through
 * `compilation`.
 */
export function createModelProductExecutionService(options: ProductExecutionOptions) {
  const { productRegistry, getModelIndex, adapters = DEFAULT_ADAPTERS } = options;

  async function choose(given: unknown): Promise<Chosen> {
    const snapshot = await productRegistry.configuration();
    if (snapshot.status !== 'valid') throw failure('MODEL_EXECUTION_CONFIGURATION_UNAVAILABLE');
    const { configuration, configurationDigest, sourceDigest } = snapshot;
    let selection = objectOf(given);
    const { expectedConfigurationDigest: expected, productId, modeId } = selection;
    // Compared when the caller names a digest; without one, the current configuration is taken.
    if (expected !== undefined && expected !== configurationDigest) {
      throw failure('MODEL_EXECUTION_CONFIGURATION_CHANGED');
    }
    const product = configuration.products.find(({ id }) => id === productId);
    const profile = configuration.capabilityProfiles.find(({ id }) => id === product?.capabilityProfileId);
    const mode = profile?.modes.find(({ id }) => id === modeId);
    // Last used LoRAs step in when the selection is silent and the mode has no defaults. An empty
    // list is a choice too and stays empty.
    if (selection.loras === undefined && product && !mode?.defaultLoras) {
      const loras = await productRegistry.lastUsedLoras?.(product.id);
      if (loras) selection = { ...selection, loras };
    }
    const execution = configuration.executionProfiles.find(({ id }) => id === product?.executionProfileId);
    // Lookups that found nothing aren't refused here. `compilation` resolves the plan from the
    // same selection before it touches the profile or the execution.
    return {
      configuration,
      configurationDigest,
      sourceDigest,
      selection,
      profile: profile!,
      execution: execution!,
      label: product?.label ?? '',
    };
  }

  /** Settings that only change the speed, when the machine is known to bear them. */
  async function performanceDefaults(
    chosen: Chosen,
    plan: ModelProductExecutionPlan,
  ): Promise<ControlValues> {
    const { runtimePolicy: policy } = chosen.execution;
    // Without an automatic tuning there is nothing to decide, and the costlier inspection is
    // skipped.
    if (!policy?.tuning?.some(({ automatic }) => automatic)) return {};
    const { binding } = selectModelProductTemplate(chosen.execution, plan);
    const explicit = objectOf(chosen.selection.parameters);
    const request = { policy, controls: controlsOfMode(chosen.profile, plan.modeId), explicit, binding };
    // Inspecting is also skipped when the explicit parameters and the binding leave no candidate,
    // or when the registry can't inspect.
    if (modelPerformanceTuningCandidates(request).length === 0 || !productRegistry.inspect) return {};
    // A failed inspection counts as no assessment: tuning concerns speed and mustn't stop a run.
    const inspection = await productRegistry
      .inspect({
        productId: plan.productId,
        modeId: plan.modeId,
        parameters: plan.parameters,
        loraIds: plan.loras.map(({ id }) => id),
        runtimeCheck: true,
      })
      .catch(() => undefined);
    // The configuration may have changed while the inspection ran. An assessment of another digest
    // says nothing about this plan and is dropped.
    const isCurrent = inspection?.configurationDigest === chosen.configurationDigest;
    const assessment = isCurrent ? inspection.runtimeAssessment : undefined;
    return resolveModelPerformanceTuning({ ...request, ...(assessment && { assessment }) });
  }

  // Chooses, plans, reads template and files, then builds. The returned object keeps all of that,
  // so that `withSeeds` can build again without asking the registry or the disk.
  async function compilation(given: unknown): Promise<Compilation> {
    const chosen = await choose(given);
    const { configuration, selection, execution } = chosen;
    // The first plan is needed to find the template and to inspect the machine. When that yields
    // tuned values, the plan is resolved anew with them as defaults.
    let plan = resolveModelProductExecutionPlan(configuration, selection);
    const tuned = await performanceDefaults(chosen, plan);
    if (Object.keys(tuned).length > 0) {
      plan = resolveModelProductExecutionPlan(configuration, selection, { performanceDefaults: tuned });
    }
    const compile = adapters.get(plan.adapterId);
    if (!compile) throw failure('MODEL_EXECUTION_ADAPTER_UNAVAILABLE');
    const template = await readModelProductTemplate({ ...options, execution, plan });
    const files = await filesFor(chosen, plan, template.binding);
    // Both builds share template, files and adapter; they differ in the plan and the seed facts.
    const build = (built: ModelProductExecutionPlan, seeds?: SeedFacts) =>
      execute({ chosen, plan: built, template, files, compile, ...(seeds && { seeds }) });
    const compiled = build(plan);
    return {
      compiled,
      // Returns the first result itself when no seed is open. Otherwise each call draws anew, so
      // two calls may give different digests.
      withSeeds() {
        const controls = controlsOfMode(chosen.profile, plan.modeId);
        const drawn = drawSeeds(controls, plan.parameters);
        if (!drawn) return compiled;
        const given = Object.fromEntries(byControl(controls, objectOf(selection.parameters)));
        // Drawn values are spread last, so they win over what the selection gave under the same
        // id.
        const parameters = { ...given, ...drawn.values };
        // The same tuned defaults go in again; without them the seeded plan could differ from the
        // first in more than its seeds.
        const seeded = resolveModelProductExecutionPlan(
          configuration,
          { ...selection, parameters },
          { performanceDefaults: tuned },
        );
        // The drawn seed was passed in like a selected parameter. Keeping the first plan's origins
        // prevents it from being recorded as one.
        return build(
          { ...seeded, parameterOrigins: plan.parameterOrigins },
          { seedResolution: drawn.record, intentExecutionDigest: compiled.executionDigest },
        );
      },
    };
  }

  // Collects the artifacts the plan and the template need, refuses missing or ambiguous ones,
  // resolves them to files and has the registry verify the weights.
  async function filesFor(
    { configuration }: Chosen,
    plan: ModelProductExecutionPlan,
    binding: TemplateBinding,
  ): Promise<ExecutionFiles> {
    const index = await getModelIndex();
    const components = resolveModelProductComponents(configuration, plan.componentSetId, index);
    // The primary artifact comes first. This order carries over to the snapshot and to the list of
    // what is missing.
    const required = [
      { role: 'primary', artifactId: plan.primaryArtifactId },
      ...components,
      ...modelProductTemplateArtifactDependencies(binding),
    ];
    const artifactOf = (id: string) => configuration.artifacts.find((artifact) => artifact.id === id)!;
    // Lookups return the configuration's own objects, so the Set drops repeats: an artifact that
    // fills two roles is inspected once.
    const inspected = [
      ...new Set([...required, ...plan.loras].map(({ artifactId }) => artifactOf(artifactId))),
    ];
    // Without a projection by the registry, the plain index is used.
    const models = productRegistry.projectVerifiedModels?.(inspected, index) ?? index;
    requireAvailable(required, artifactOf, models);
    // Files are later keyed by role, where a second entry would silently replace the first. The
    // roles primary, vae, vae give 2 distinct names for 3 entries and are refused.
    if (new Set(required.map(({ role }) => role)).size !== required.length) {
      throw failure('MODEL_EXECUTION_COMPONENT_ROLE_AMBIGUOUS');
    }
    const resolve = async (artifactId: string): Promise<ResolvedArtifact> => {
      const resolved = resolveArtifact(artifactOf(artifactId), models);
      return { ...resolved, files: await Promise.all(resolved.files.map(withRealPath)) };
    };
    const artifacts = await Promise.all(
      required.map(async ({ role, artifactId }) => ({ role, ...(await resolve(artifactId)) })),
    );
    const loras = await Promise.all(plan.loras.map(({ artifactId }) => resolve(artifactId)));
    const needsInspection = inspected.some(({ files }) => files.some(({ inspection }) => inspection));
    // An artifact that asks for inspection can't run when nobody can carry it out.
    if (needsInspection && !productRegistry.verifyArtifacts) {
      throw failure('MODEL_WEIGHT_INSPECTION_AUTHORITY_UNAVAILABLE');
    }
    // A registry that can verify is asked even when no file demands an inspection; otherwise the
    // list is empty.
    const weightInspections = (await productRegistry.verifyArtifacts?.(inspected, models)) ?? [];
    // `execute` passes one file name per LoRA to the adapter, so further shards would be lost and
    // an empty list would have no name.
    if (loras.some(({ files }) => files.length !== 1))
      throw failure('MODEL_EXECUTION_LORA_SHARDS_UNSUPPORTED');
    return { artifacts, loras, weightInspections };
  }

  // Frozen, so that the two entry points can't be replaced on the shared service.
  return Object.freeze({
    /** As it stands, without a seed drawn. */
    compile: async (selection: unknown) => (await compilation(selection)).compiled,
    // Hands over `compilation` itself, since the preparation needs both the result without drawn
    // seeds and `withSeeds`.
    preparePayload: (raw: JsonObject, given?: { materializeSeeds?: boolean }) =>
      preparePayload(compilation, raw, given),
  });
}

/**
 * What `filesFor` found for one plan. Both builds of a compilation use the same object.
 */
interface ExecutionFiles {
  readonly artifacts: readonly (ResolvedArtifact & { readonly role: string })[];
  /** In the order of the plan's LoRAs. */
  readonly loras: readonly ResolvedArtifact[];
  readonly weightInspections: readonly unknown[];
}

/**
 * Real paths enter the snapshot, so a link that leads to another place changes the digest. When
 * the path can't be resolved, the file stays as it was, without `realPath`.
 */
async function withRealPath<File extends { readonly filePath?: string }>(file: File) {
  const real = file.filePath && (await realpath(file.filePath).catch(() => undefined));
  return real ? { ...file, realPath: real } : file;
}

/** Says everything that is missing at once. */
function requireAvailable(
  required: readonly { role: string; artifactId: string; candidateArtifactIds?: readonly string[] }[],
  artifactOf: (id: string) => ModelArtifact,
  models: readonly IndexedModel[],
): void {
  // Names a file by its relative path, else by its suffix, else by its model id.
  const filesOf = (id: string) =>
    artifactOf(id).files.map((file) => file.relativePath ?? file.pathSuffix ?? file.modelId);
  // Where a component lists candidates, their files are named as well, so that the message shows
  // what else would do.
  const missing = required.flatMap(({ role, artifactId, candidateArtifactIds }) => {
    const { status } = artifactAvailability(artifactOf(artifactId), models);
    if (status === 'indexed') return [];
    const candidates = candidateArtifactIds?.map((id) => ({ artifactId: id, files: filesOf(id) }));
    return [{ role, artifactId, status, files: filesOf(artifactId), ...(candidates && { candidates }) }];
  });
  // The first missing artifact gives the error its id and status; the details carry the whole
  // list.
  const [first] = missing;
  if (first) throw unavailable(first.artifactId, first.status, { unavailableArtifacts: missing });
}

/**
 * Returns undefined when nothing is open, which tells `withSeeds` to keep the first result.
 */
function drawSeeds(controls: readonly ModelControl[], parameters: ControlValues) {
  // Dividing 48 random bits by 2 ** 48 gives a value from 0 up to, but not including, 1.
  const random = () => randomBytes(RANDOM_BYTES).readUIntBE(0, RANDOM_BYTES) / 2 ** (8 * RANDOM_BYTES);
  // A seed is open when its control randomizes on zero and its value is exactly 0. A seed of 42
  // stays as it is.
  const open = controls.filter(({ id, randomizeOnZero }) => randomizeOnZero && parameters[id] === 0);
  if (open.length === 0) return undefined;
  const drawn = open.map(({ id, minimum, maximum, step }): [string, number] => {
    // Bounds that the control doesn't declare are left out instead of being passed as undefined.
    const range = { ...(minimum !== undefined && { minimum }), ...(maximum !== undefined && { maximum }) };
    return [id, resolveGenerationSeed(0, { ...range, ...(step !== undefined && { step }) }, random)];
  });
  // The values go into the plan, the record into the snapshot. A draw of 123 for `seed` is
  // recorded as { seed: { requested: 0, effective: 123 } }.
  return {
    values: Object.fromEntries(drawn),
    record: Object.fromEntries(drawn.map(([id, effective]) => [id, { requested: 0, effective }])),
  };
}

/**
 * Input of one build; `seeds` is there only for a build with drawn seeds.
 */
interface Execution {
  readonly chosen: Chosen;
  readonly plan: ModelProductExecutionPlan;
  readonly template: ProductTemplate;
  readonly files: ExecutionFiles;
  readonly compile: (request: CompileRequest) => CompiledComfyProduct;
  readonly seeds?: SeedFacts;
}

/** The members of the snapshot stand in a fixed order: its digest depends on it. */
function execute({ chosen, plan, template, files, compile, seeds }: Execution): CompiledExecution {
  const { binding, variantId, detail, review, templateAuthority } = template;
  const { profile, execution, selection } = chosen;
  // The adapter sees runtime names alone, by role and in LoRA order; paths and inspections go into
  // the snapshot.
  const compiled = compile({
    plan,
    binding,
    detail: detail as CompileRequest['detail'],
    filesByRole: Object.fromEntries(
      files.artifacts.map(({ role, files: own }) => [role, own.map(({ runtimeName }) => runtimeName)]),
    ),
    loraFiles: files.loras.map(({ files: [file] }) => file!.runtimeName),
    clipContext: selection.clipContext,
  });
  // The plan was resolved from this profile's configuration, so its mode is expected to be found.
  const mode = profile.modes.find(({ id }) => id === plan.modeId)!;
  const { storyboardGrid, cameraConditioning } = compiled;
  const { runtimePolicy, runtimeSelection } = execution;
  const pinned = runtimePolicy?.disablePinnedMemoryOnWindowsRocm;
  // The plan is spread first, so members such as `loras` replace its own. LoRA files are matched
  // by index, which relies on `filesFor` keeping the plan's order.
  const snapshot = {
    ...plan,
    loras: plan.loras.map((lora, index) => ({ ...lora, files: files.loras[index]!.files })),
    ...seeds,
    productLabel: chosen.label,
    declaredInputSlots: mode.inputs.map(({ id, kind, role, minimum, maximum }) => ({
      id,
      kind,
      role,
      minimum,
      maximum,
    })),
    imageRegionMask: compiled.imageRegionMask,
    videoRegionMask: compiled.videoRegionMask,
    clipComposition: compiled.clipComposition,
    storyboardExecution: storyboardGrid,
    cameraConditioning,
    templateVariantId: variantId ?? undefined,
    effectiveParameters: effectiveParameters(plan, binding, compiled),
    templateAuthority: templateAuthority.authority,
    templateReview: review,
    configurationDigest: chosen.configurationDigest,
    configurationSourceDigest: chosen.sourceDigest,
    compilerVersion: compiled.compilerVersion,
    sourceSha256: compiled.sourceSha256,
    artifacts: files.artifacts,
    weightInspections: files.weightInspections,
    runtimeSelection,
    reviewedProfileId: runtimePolicy?.reviewedProfileId,
    disablePinnedMemoryOnWindowsRocm: typeof pinned === 'boolean' ? pinned : undefined,
    graphSha256: digestOfJson(compiled.workflowGraph),
    bindingSha256: digestOfJson(binding),
  } satisfies ProductExecution;
  // As it is digested and stored: members without a value are left out.
  const executionSnapshot = JSON.parse(JSON.stringify(snapshot)) as ProductExecutionSnapshot;
  // The digest is taken from the parsed copy, so it can be computed again from the stored
  // snapshot. Compiling runs nothing, hence `runtimeVerified` is false.
  const result: CompiledExecution = {
    ...compiled,
    executionSnapshot,
    executionDigest: digestOfJson(executionSnapshot),
    runtimeVerified: false,
    modelFiles: loadedFiles(files, compiled),
  };
  // Comes last because the proof needs the finished snapshot and graph; when it throws, no
  // execution is returned.
  requireConsumption(chosen, plan, binding, result);
  return result;
}

/**
 * Lists, for each bound parameter, the value that stands in the compiled graph rather than the one
 * the plan asked for, together with where it came from.
 */
function effectiveParameters(
  { parameters, parameterOrigins, derived }: ModelProductExecutionPlan,
  binding: TemplateBinding,
  { workflowGraph, storyboardGrid }: CompiledComfyProduct,
) {
  const cells = storyboardGrid?.cellNodes ?? [];
  const targets = [...listOf(binding.parameterBindings), ...listOf(binding.additionalParameterBindings)];
  return targets.map(objectOf).flatMap((target) => {
    const controlId = String(target.controlId);
    const parameter = String(target.parameter);
    const nodeId = String(target.node_id);
    // The plan's origin wins, then `derived`; a control that neither knows is put down to the
    // template.
    const row = (node_id: string, place: object = {}): EffectiveParameter & JsonObject => ({
      controlId,
      node_id,
      parameter,
      value: workflowGraph[node_id]?.inputs[parameter],
      origin:
        (Object.hasOwn(parameters, controlId) && parameterOrigins[controlId]) ||
        (Object.hasOwn(derived, controlId) ? 'derived' : 'template'),
      ...place,
    });
    // The first cell tells whether a node is repeated. In a storyboard of four cells such a node
    // yields four entries, each with its row and column; other nodes yield one.
    const isRepeated = cells[0] && Object.hasOwn(cells[0].prototypeNodeIds, nodeId);
    return isRepeated
      ? cells.map(({ prototypeNodeIds, row: line, column }) =>
          row(prototypeNodeIds[nodeId] ?? nodeId, { row: line, column }),
        )
      : [row(nodeId)];
  });
}

function loadedFiles(
  { artifacts, loras }: ExecutionFiles,
  { workflowGraph }: CompiledComfyProduct,
): string[] {
  // Gathers every input value of the graph. A name counts as loaded when it stands there as a
  // value itself, not nested in a list or object.
  const used = new Set(Object.values(workflowGraph).flatMap(({ inputs }) => Object.values(inputs)));
  const names = [...artifacts, ...loras].flatMap(({ files }) => files.map(({ runtimeName }) => runtimeName));
  // Repeats are dropped and the order is kept, artifacts before LoRAs.
  return [...new Set(names)].filter((name) => used.has(name));
}

/** A declaration that a value is used is no proof that it is. */
function requireConsumption(
  { profile, execution }: Chosen,
  { adapterId, productId, modeId, parameters }: ModelProductExecutionPlan,
  binding: TemplateBinding,
  compiled: CompiledExecution,
): void {
  // Only parameters that the binding claims to consume are put to the proof. With `steps` and
  // `seed` in the plan and `steps` claimed, `steps` alone is checked.
  const claimed = listOf(binding.consumedParameters).filter(isNonEmptyText);
  const proven = Object.fromEntries(Object.entries(parameters).filter(([id]) => claimed.includes(id)));
  // Other adapters are exempt, and so is a plan without a claimed parameter.
  if (adapterId !== COMFY_TEMPLATE || Object.keys(proven).length === 0) return;
  proveModelParameterConsumption(
    { capabilityProfile: profile, executionProfile: execution },
    { productId, modeId, parameters: proven },
    compiled,
  );
}
