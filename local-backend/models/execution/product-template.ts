// Reads the workflow that a product's mode is tied to, and proves that it is the reviewed one.

import {
  bindComfyModelProductLora,
  inspectComfyModelProductLoraSlot,
  type LoraSlot,
  prepareComfyModelProductLoraSlot,
} from '../../../config/contracts/comfy/compiler/lora-slot.ts';
import {
  draftOf,
  type FilesByRole,
  isLink,
} from '../../../config/contracts/comfy/compiler/template-graph.ts';
import type { TemplateReview } from '../../../config/contracts/comfy/product-execution.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { callerText, failure, failureOf } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ResolvedLora } from '../../../config/contracts/models/lora-choices.ts';
import { type ControlValues, isControlValue } from '../../../config/contracts/models/model-controls.ts';
import type {
  CapabilityProfile,
  ExecutionProfile,
  ProductMode,
  TemplateBinding,
} from '../../../config/contracts/models/model-product.ts';
import type { ModelRuntimePolicy } from '../../../config/contracts/models/runtime/runtime-policy.ts';
import type { ConfigurationFitTemplate } from '../../../config/contracts/models/runtime/runtime-scene.ts';
import { selectModelProductTemplate } from '../../../config/contracts/models/template-binding.ts';
import {
  type FrozenComfyPolicy,
  isRunnable,
  type VerifiedSource,
  type WorkflowDetail,
} from '../../comfy/frozen-policy.ts';
import { sha256 } from '../../files/catalog-files.ts';

/**
 * Turns the workflow bound to a product's mode into a checked template, and can then describe that
 * template without running it. The first half selects the binding, loads the workflow with its
 * graph, compares the graph's digest with the one in the binding, and lets the frozen policy
 * verify it. The second half takes only the binding and the detail. It prepares the LoRA slot
 * where the binding asks for insertion, walks the model links back from the samplers, and reports
 * watched settings and a trial binding for each selected LoRA. It repeats none of the checks, so
 * it expects a detail that has a graph.
 */
export interface TemplateSources {
  readonly workflowCatalog: {
    detail(request: { id: string; includeGraph: boolean }): Promise<WorkflowDetail>;
  };
  readonly frozenPolicy: Pick<FrozenComfyPolicy, 'verifyProductTemplate'>;
}

export interface ProductTemplate {
  readonly binding: TemplateBinding;
  /** Null for the mode's own template. */
  readonly variantId: string | null;
  readonly detail: WorkflowDetail;
  readonly review: TemplateReview;
  readonly templateAuthority: VerifiedSource;
}

/** Of the compact text of a value, its members in their own order. */
export const digestOfJson = (value: unknown): string => sha256(JSON.stringify(value));

export async function readModelProductTemplate({
  execution,
  plan,
  workflowCatalog,
  frozenPolicy,
}: TemplateSources & {
  readonly execution: ExecutionProfile;
  readonly plan: { readonly modeId: string; readonly parameters: ControlValues };
}): Promise<ProductTemplate> {
  const { binding, variantId } = selectModelProductTemplate(execution, plan);
  const detail = await workflowCatalog.detail({ id: textOf(binding.workflowId), includeGraph: true });
  // Comes before the digest, so a workflow that cannot run is reported as unavailable and not as a
  // changed graph.
  if (!isRunnable(detail)) throw failure('MODEL_EXECUTION_TEMPLATE_UNAVAILABLE');
  // The order of members counts: {"a":1,"b":2} and {"b":2,"a":1} have different digests, so the
  // graph must keep its order between catalog and check. A missing graph is hashed as the text
  // null, because JSON.stringify gives no string for undefined.
  if (binding.graphSha256 !== digestOfJson(detail.graph ?? null)) {
    throw failure('MODEL_TEMPLATE_GRAPH_HASH_DRIFT');
  }
  const { sourceSha256, graphSha256, integerInputConstraints } = binding as unknown as TemplateReview;
  // Only these three fields of the binding go to the policy and into the result.
  const review = { sourceSha256, graphSha256, integerInputConstraints };
  const templateAuthority = frozenPolicy.verifyProductTemplate(detail, review);
  return { binding, variantId, detail, review, templateAuthority };
}

type FitTemplate = Extract<ConfigurationFitTemplate, { loraIds: readonly string[] }>;

interface FitRequest {
  readonly mode: ProductMode;
  readonly capability: CapabilityProfile;
  readonly selectedLoras: readonly Pick<ResolvedLora, 'id' | 'strengths'>[];
  readonly policy: ModelRuntimePolicy;
  readonly artifactFilesByRole?: FilesByRole;
}

/** What the workflow would do with the declared defaults, for a comparison with the author's advice. Nothing runs. */
export function projectConfigurationFitTemplate(
  { binding, detail }: Pick<ProductTemplate, 'binding' | 'detail'>,
  request: FitRequest,
): FitTemplate {
  const { mode, selectedLoras } = request;
  const slot = binding.loraSlot as LoraSlot | undefined;
  const template = detail.graph as ComfyPromptGraph;
  // The path has to be walked on the prepared graph. On the plain one, a slot node that
  // preparation inserts could not be found, and its LoRA would be reported as off the model path.
  const graph = slot?.insertion ? prepareComfyModelProductLoraSlot(draftOf(template), slot) : template;
  const { visited, attention } = modelPath(graph);
  return {
    modeId: mode.id,
    workflowId: binding.workflowId,
    graphSha256: binding.graphSha256,
    loraIds: selectedLoras.map(({ id }) => id),
    loraApplications: selectedLoras.map((lora) => applied(graph, slot, lora, visited)),
    observations: observationsOf(graph, binding, request),
    attention,
    scope: 'current-model-settings-defaults; explicit node JSON is preserved and is not assessed here',
  } as FitTemplate;
}

/**
 * Lists the value that each watched input would get, with its origin. An artifact binding is
 * looked at first, then the default of a bound control, then the literal in the graph.
 */
function observationsOf(
  graph: ComfyPromptGraph,
  binding: TemplateBinding,
  { mode, capability, policy, artifactFilesByRole = {} }: FitRequest,
) {
  // Without recipes there are no expectations, so nothing is watched and the list stays empty.
  const expectations = (policy.configurationFit?.recipes ?? []).flatMap((recipe) => recipe.expectations);
  const isWatched = (classType: string, parameter: string) =>
    expectations.some((each) => each.classType === classType && each.parameter === parameter);
  const controls = [...capability.controls, ...mode.controls];
  const targetsAt = (lists: readonly unknown[], node_id: string, class_type: string, parameter: string) =>
    lists
      .flatMap(listOf)
      .map(objectOf)
      .filter(
        (target) =>
          target.node_id === node_id && target.class_type === class_type && target.parameter === parameter,
      );
  return Object.entries(graph).flatMap(([nodeId, { class_type: classType, inputs }]) =>
    Object.entries(inputs).flatMap(([parameter, literal]) => {
      if (!isWatched(classType, parameter)) return [];
      // Gives a list of one or none, which flatMap then joins. A value that is not a control value
      // leaves no observation.
      const told = (value: unknown, origin: string) =>
        isControlValue(value) ? [{ nodeId, classType, parameter, value, origin }] : [];
      const files = targetsAt([binding.artifactBindings], nodeId, classType, parameter);
      // An artifact binding settles the input even when no file name is known for it. Then nothing
      // is reported, and the literal in the graph is not used instead. Two artifact bindings for
      // one input also report nothing.
      if (files.length > 0) {
        const { role, fileIndex = 0 } = files[0]!;
        const file = files.length === 1 ? artifactFilesByRole[textOf(role)]?.[Number(fileIndex)] : undefined;
        return typeof file === 'string' ? told(file, 'artifact') : [];
      }
      const bound = targetsAt(
        [binding.parameterBindings, binding.additionalParameterBindings],
        ...([nodeId, classType, parameter] as const),
      );
      // Needs exactly one binding. With two, or with an id that no control has, the literal is
      // reported. Controls of the capability come first in the list, so they win over a control of
      // the mode with the same id.
      const control = bound.length === 1 && controls.find(({ id }) => id === bound[0]?.controlId);
      // Compared with undefined, so a default of 0 or false still counts as configuration.
      return control && control.default !== undefined
        ? told(control.default, 'configuration')
        : told(literal, 'workflow');
    }),
  );
}

/** The nodes that a sampler's model passes through, and the kinds of attention among them. */
function modelPath(graph: ComfyPromptGraph) {
  // Doubles as the guard against loops: a node is entered once, so the walk ends even if model
  // links form a circle.
  const visited = new Set<string>();
  const sparse: { classType: string; method?: string }[] = [];
  const dense: { classType: string; attention?: string }[] = [];
  // The walk starts from the model inputs of samplers and guiders. If a sampler's model is ["4",
  // 0], node 4 takes its model from ["1", 0] and node 1 has none, the result is the nodes 4 and 1.
  // The sampler itself is not included.
  const ahead = Object.values(graph)
    .filter(({ class_type: type }) => /sampler|guider/i.test(type))
    .map(({ inputs }) => inputs.model);
  while (ahead.length > 0) {
    const link = ahead.shift();
    // Drops literals, missing inputs and links to nodes that the graph does not have.
    // Object.hasOwn keeps an id such as "constructor" from matching an inherited member.
    if (!isLink(link) || visited.has(link[0]) || !Object.hasOwn(graph, link[0])) continue;
    visited.add(link[0]);
    const { class_type: classType, inputs } = graph[link[0]]!;
    // Sparse is tested first, so a class whose name holds both "sparse" and "attention" is listed
    // only here.
    if (/sparse|solattn/i.test(classType)) sparse.push({ classType, method: inputs.method as string });
    else if (/attention/i.test(classType)) dense.push({ classType, attention: inputs.attention as string });
    // Only an input named model is followed. A node without one ends its branch.
    ahead.push(inputs.model);
  }
  return { visited, attention: { sparse, dense } };
}

/**
 * Tries one LoRA on the slot and turns the outcome into a row. A failure becomes the row's issue,
 * so one LoRA that does not fit leaves the rows of the others intact.
 */
function applied(
  graph: ComfyPromptGraph,
  slot: LoraSlot | undefined,
  { id, strengths }: Pick<ResolvedLora, 'id' | 'strengths'>,
  onPath: ReadonlySet<string>,
) {
  const row = {
    id,
    strengths: strengths as Record<string, number>,
    bindingVerified: false,
    onModelPath: false,
  };
  try {
    if (!slot) throw failure('MODEL_TEMPLATE_LORA_NOT_SUPPORTED');
    const { prototype } = inspectComfyModelProductLoraSlot(graph, slot);
    // The trial graph holds nothing but the slot's node, built from the inspected prototype.
    const copy = draftOf({ [slot.node_id]: prototype });
    // Binds the file name that the prototype already has, so the trial concerns the slot and the
    // strengths and not the chosen LoRA's own file.
    bindComfyModelProductLora(copy, slot, { strengths }, textOf(prototype.inputs[slot.fileParameter]));
    return { ...row, bindingVerified: true, onModelPath: onPath.has(slot.node_id) };
  } catch (error) {
    return { ...row, issue: callerText(failureOf(error)).slice(0, 240) };
  }
}
