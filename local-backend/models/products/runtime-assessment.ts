// Gathers what is known of the machine and hands it to the assessment of a product. Whatever can't be found out stays an
// open point of the answer: an assessment never fails for it.

import { callerText, failureOf } from '../../../config/contracts/failure.ts';
import { equalJson, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ControlValues } from '../../../config/contracts/models/model-controls.ts';
import type {
  ExecutionProfile,
  ModelArtifact,
  ModelProductConfiguration,
  ProductMode,
} from '../../../config/contracts/models/model-product.ts';
import {
  artifactFileMatcher,
  type IndexedModel,
  type ModelProduct,
  projectModelProducts,
} from '../../../config/contracts/models/product-projection.ts';
import {
  evaluateModelRuntime,
  type ModelRuntimeAssessment,
} from '../../../config/contracts/models/runtime/product-runtime.ts';
import type {
  ConfigurationFitTemplate,
  ModelRuntimeAlternative,
  ModelRuntimeEvidence,
} from '../../../config/contracts/models/runtime/runtime-scene.ts';
import { type AssessedProduct, assessmentContext } from './assessment-context.ts';
import type { KnownWeights } from './known-weights.ts';

/**
 * Collects evidence about the machine and passes it, with a product's runtime policy, to the
 * evaluator that forms the answer. A backend other than ComfyUI leaves early with a fixed issue.
 * Otherwise the product and its configured alternatives take the same candidate form, their files
 * are inspected in one call, and the storage evidence is cut back to each candidate's artifacts.
 * Alternatives are evaluated first, because their results go into the context of the product's own
 * evaluation. A missing or failing inspector or template reader turns into an issue text instead
 * of an exception.
 */
export interface RuntimeFile {
  readonly artifactId: string;
  readonly role: string;
  /** Empty when no one file matched. */
  readonly path: string;
}

/**
 * Asked once per assessment, with the files of all candidates together. A rejection is allowed:
 * `gathered` turns it into an issue.
 */
export type RuntimeInspector = (request: {
  readonly files: readonly RuntimeFile[];
  readonly loaders: readonly string[];
}) => Promise<ModelRuntimeEvidence>;

/** Compares a mode's reviewed workflow with what the model's author recommends. */
export type ProductTemplateReader = (
  request: AssessedProduct & {
    readonly mode: ProductMode;
    readonly parameters: ControlValues;
    readonly loraIds: readonly string[];
    readonly models: readonly IndexedModel[];
  },
) => Promise<ConfigurationFitTemplate>;

/**
 * `execution` is left out because the assessment derives it from the product's profile, narrowed
 * to `artifacts`.
 */
export interface AssessmentRequest extends Omit<AssessedProduct, 'execution'> {
  readonly models: readonly IndexedModel[];
  readonly loraIds: readonly string[];
  readonly selection?: { readonly modeId: string; readonly parameters?: ControlValues };
}

/**
 * Each source may be absent. Without `weights` no artifact counts as verified; the other two leave
 * an issue text behind.
 */
export interface AssessmentSources {
  readonly runtimeInspector?: RuntimeInspector;
  readonly readProductTemplate?: ProductTemplateReader;
  readonly weights?: KnownWeights;
}

/**
 * `execution` is already narrowed to `artifacts` here, so its requirements never speak of a weight
 * that the candidate doesn't use.
 */
interface Candidate {
  readonly product: ModelProduct;
  readonly execution: ExecutionProfile;
  readonly artifacts: readonly ModelArtifact[];
  readonly files: readonly RuntimeFile[];
}

const NATIVE_BACKEND = '此产品使用独立原生后端，不能用 Comfy Python 代替其硬件证据。';
const NO_INSPECTOR = '运行时检查宿主不可用。';
const NO_READER = '原工作流读取宿主未装配';
const OWN_LORAS = '此生成方式有独立 LoRA 默认值，当前产品级检查未指定该方式';

export async function assessProductRuntime(
  request: AssessmentRequest,
  { runtimeInspector, readProductTemplate, weights }: AssessmentSources,
): Promise<ModelRuntimeAssessment> {
  const { configuration, product, artifacts, models } = request;
  const execution = narrowed(product.executionProfile, artifacts);
  const assessed = { ...request, execution };
  // Templates are read only where the policy has a `configurationFit`; without one the context
  // carries no such member at all.
  const fit = execution.runtimePolicy?.configurationFit;
  const context = {
    ...assessmentContext(assessed),
    ...(fit && { configurationFitTemplates: await fitTemplates(assessed, readProductTemplate) }),
  };
  // The context is complete by now, so a native backend still gets its template comparisons. Only
  // the file inspection and the alternatives are skipped.
  if (execution.backend !== 'comfyui') {
    return evaluateModelRuntime(execution.runtimePolicy, { storage: [], issues: [NATIVE_BACKEND] }, context);
  }
  const own: Candidate = { product, execution, artifacts, files: runtimeFiles(product, artifacts, models) };
  const others = alternativesOf(execution, configuration, models);
  const all = [own, ...others];
  const evidence = await gathered(all, runtimeInspector);
  // The weights of all candidates are checked, and the resulting ids go into the evidence of each
  // one. The set drops repeats by object identity, not by id.
  const verifiedArtifacts = [...new Set(all.flatMap((each) => each.artifacts))]
    .filter((artifact) => weights?.isVerified(artifact))
    .map(({ id }) => id);
  // Storage is the only part cut down to the candidate. Issues and whatever else the inspector
  // reported stay shared, so an issue of the one inspection reaches every evaluation.
  const evidenceFor = (candidate: Candidate): ModelRuntimeEvidence => ({
    ...evidence,
    storage: (evidence.storage ?? []).filter(({ artifactId }) =>
      candidate.artifacts.some(({ id }) => id === artifactId),
    ),
    verifiedArtifacts,
  });
  const alternatives = others.flatMap((other) => alternativeFacts(other, evidenceFor(other)));
  return evaluateModelRuntime(execution.runtimePolicy, evidenceFor(own), { ...context, alternatives });
}

/** Only the requirements of these weights. A policy that says nothing about any of them says nothing here. */
function narrowed(execution: ExecutionProfile, artifacts: readonly ModelArtifact[]): ExecutionProfile {
  // `others` is the profile without its policy. With requirements for A and B and only A among the
  // artifacts, one requirement stays; with only C, the whole policy goes, and the evaluator is
  // given undefined.
  const { runtimePolicy, ...others } = execution;
  if (!runtimePolicy) return execution;
  const requirements = runtimePolicy.requirements.filter(({ artifactId }) =>
    artifacts.some(({ id }) => id === artifactId),
  );
  return requirements.length ? { ...execution, runtimePolicy: { ...runtimePolicy, requirements } } : others;
}

async function gathered(
  candidates: readonly Candidate[],
  inspector: RuntimeInspector | undefined,
): Promise<ModelRuntimeEvidence> {
  if (!inspector) return { storage: [], issues: [NO_INSPECTOR] };
  // A file that several candidates share is sent once. The key joins artifact and path as JSON, so
  // no pair can run into another; for equal keys the last candidate's entry holds, role included.
  const files = new Map(
    candidates
      .flatMap((each) => each.files)
      .map((file) => [JSON.stringify([file.artifactId, file.path]), file]),
  );
  const requirements = candidates.flatMap(({ execution }) => execution.runtimePolicy?.requirements ?? []);
  const loaders = [...new Set(requirements.flatMap((rule) => rule.loaders ?? []))];
  // The `await` must stay inside the `try`, or a rejected inspection would escape the `catch`. A
  // failure leaves empty storage and an issue of at most 300 characters.
  try {
    return await inspector({ files: [...files.values()], loaders });
  } catch (error) {
    return { storage: [], issues: [callerText(failureOf(error)).slice(0, 300)] };
  }
}

function runtimeFiles(
  product: ModelProduct,
  artifacts: readonly ModelArtifact[],
  models: readonly IndexedModel[],
): RuntimeFile[] {
  const match = artifactFileMatcher(models);
  // The primary id wins over a dependency with the same id. Whatever is neither of the two counts
  // as a LoRA.
  const roleOf = (artifactId: string) =>
    artifactId === product.primaryArtifactId
      ? 'primary'
      : (product.dependencies.find((part) => part.artifactId === artifactId)?.role ?? 'lora');
  return artifacts.flatMap(({ id, files }) =>
    files.map((file) => {
      // Only a single match gives a path. With two matches `another` is set and the path becomes
      // empty, just as with none, so an ambiguous file is never picked by chance.
      const [model, another] = match(file);
      return { artifactId: id, role: roleOf(id), path: (!another && model?.filePath) || '' };
    }),
  );
}

/** What a product can't do without: its primary weight, and what fills each of its parts. */
export function requiredArtifacts(
  { primaryArtifactId, dependencies }: ModelProduct,
  { artifacts }: ModelProductConfiguration,
): ModelArtifact[] {
  // The set lists an artifact once even if several parts name it, with the primary first. The
  // assertion below relies on each id being among the configuration's artifacts; an unknown one
  // would put undefined in the list.
  const ids = new Set([primaryArtifactId, ...dependencies.map(({ artifactId }) => artifactId)]);
  return [...ids].map((id) => artifacts.find((artifact) => artifact.id === id)!);
}

function alternativesOf(
  { runtimePolicy }: ExecutionProfile,
  configuration: ModelProductConfiguration,
  models: readonly IndexedModel[],
): Candidate[] {
  const ids = (runtimePolicy?.alternatives ?? []).map(({ productId }) => productId);
  // Only the named products are projected. The result still follows the order of the policy, since
  // the ids are walked below and not the products.
  const products = configuration.products.filter(({ id }) => ids.includes(id));
  const projected = projectModelProducts({ ...configuration, products }, models);
  return ids.flatMap((id) => {
    const product = projected.find((each) => each.id === id);
    // An alternative that the configuration doesn't hold, or that is disabled, drops out without
    // an issue.
    if (!product || product.status === 'disabled') return [];
    const artifacts = requiredArtifacts(product, configuration);
    const execution = narrowed(product.executionProfile, artifacts);
    return [{ product, execution, artifacts, files: runtimeFiles(product, artifacts, models) }];
  });
}

/** Nothing for a product whose weights aren't all there. */
function alternativeFacts(
  { product, execution }: Candidate,
  evidence: ModelRuntimeEvidence,
): ModelRuntimeAlternative[] {
  const storage = evidence.storage ?? [];
  // The length is tested separately because `every` is true for an empty list, which is what a
  // failed inspection leaves.
  if (!storage.length || !storage.every(({ resolved }) => resolved)) return [];
  const {
    status,
    acceleration,
    checks,
    evidence: shown,
  } = evaluateModelRuntime(execution.runtimePolicy, evidence);
  const primary = shown.quantizationPaths.find(({ artifactId }) => artifactId === product.primaryArtifactId);
  const formats = checks.filter(({ id }) => id.startsWith('format-'));
  const supported = formats.filter((check) => check.status === 'supported');
  // Both file numbers are equal because unresolved storage has returned above. Three storage
  // entries and two format checks, one of them supported, read as 3/3 and 1/2.
  const counts = `文件 ${storage.length}/${storage.length} 已解析，声明格式环境 ${supported.length}/${formats.length} 已核。`;
  return [
    {
      productId: product.id,
      label: product.label,
      status,
      acceleration,
      primaryAcceleration: primary?.route ?? 'unknown',
      configured: true,
      reason: `${product.id}：原配置的同任务候选；${counts}硬件条件 ${status}；权重身份/节点注册另核，在原入口选择，不宣称已测速度。`,
    },
  ];
}

async function fitTemplates(
  assessed: AssessmentRequest & AssessedProduct,
  read: ProductTemplateReader | undefined,
): Promise<ConfigurationFitTemplate[]> {
  const { selection, loraIds, product } = assessed;
  const { controls, modes } = product.capabilityProfile;
  // A selection with an unknown mode id leaves no mode, and so an empty list of templates.
  const checked = selection ? modes.filter(({ id }) => id === selection.modeId) : modes;
  return Promise.all(
    checked.map(async (mode): Promise<ConfigurationFitTemplate> => {
      const { id: modeId, defaultLoras } = mode;
      if (!read) return { modeId, issue: NO_READER };
      // Without a selection, `loraIds` can't be laid to one mode. A mode whose own defaults differ
      // from them gets an issue instead of a comparison with the wrong LoRAs.
      if (!selection && defaultLoras && !equalJson(defaultLoras, loraIds))
        return { modeId, issue: OWN_LORAS };
      // Later entries win: the mode's defaults replace the product's, and the selection replaces
      // both. Defaults of 20 and then 8 for one control give 8, or 12 if the selection says 12.
      // Controls without a default are left out.
      const defaults: JsonObject = Object.fromEntries(
        [...controls, ...mode.controls]
          .filter((control) => control.default !== undefined)
          .map((control) => [control.id, control.default]),
      );
      const parameters = { ...defaults, ...selection?.parameters } as ControlValues;
      try {
        // Awaited here so that a failure becomes the issue of this mode alone; otherwise it would
        // reject the whole `Promise.all`.
        return await read({ ...assessed, mode, parameters });
      } catch (error) {
        return { modeId, issue: callerText(failureOf(error)).slice(0, 240) };
      }
    }),
  );
}
