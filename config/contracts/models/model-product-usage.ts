// Which product was last used with success, and with which LoRAs. Only a run that made something counts, and only while the
// registry can still do the same: a use that it can't is dropped, never mended.
import type { ComfyRunOutput, ComfyRunReceipt } from '../comfy/comfy-run.ts';
import type { AppliedLora, ProductExecution } from '../comfy/product-execution.ts';
import { type ComfyPromptGraph, classOf, isComfyConnection } from '../comfy/prompt-graph.ts';
import { isPositiveWhole, isSameText, type JsonObject, listOf, objectOf, textOf } from '../json-values.ts';
import { loraFits } from './lora-choices.ts';
import { type ControlValues, controlValue } from './model-controls.ts';
import type {
  ConfiguredProduct,
  ModelArtifact,
  ModelProductConfiguration,
  TemplateBinding,
} from './model-product.ts';
import type { ModelProductUse } from './registry/registry-catalog.ts';

/** Reviewed graphs by the id of their workflow, for runs from before products were written down. */
export type TemplateGraphs = Readonly<Record<string, ComfyPromptGraph>>;

/** What a run says of its product. */
type UsedProduct = Pick<ProductExecution, 'productId' | 'primaryArtifactId' | 'executionProfileId' | 'loras'>;

/** As much of a run as tells a use. */
export type UsedRun = Pick<
  ComfyRunReceipt,
  'runId' | 'projectId' | 'status' | 'completedAt' | 'workflowId' | 'sourceSha256' | 'executionSnapshot'
> & {
  readonly outputs: readonly Pick<ComfyRunOutput, 'filename'>[];
  /**
   * Missing on older runs; `successfulProductUse` then reads the product off the executed graph.
   */
  readonly productExecutionSnapshot?: UsedProduct;
};

/**
 * Bounds both a recorded list and the walk through a graph. With 64 LoRAs a run still counts, with
 * 65 it doesn't.
 */
const MAX_LORAS = 64;

/** Nothing for a run that is no use of a product. */
export function successfulProductUse(
  configuration: ModelProductConfiguration,
  run: UsedRun,
  templates: TemplateGraphs = {},
): ModelProductUse | undefined {
  const { status, completedAt, outputs, runId, projectId, productExecutionSnapshot } = run;
  const isDone = status === 'succeeded' && isPositiveWhole(completedAt);
  // One output with a name is enough, even if others have none.
  if (!isDone || !outputs.some(({ filename }) => filename)) return undefined;
  const used = productExecutionSnapshot ?? productOfGraph(configuration, run, templates);
  if (!used?.loras || used.loras.length > MAX_LORAS) return undefined;
  const product = configuration.products.find(({ id }) => id === used.productId);
  // The id alone isn't enough: a product that kept its id but now has other weights or another
  // execution profile can't repeat this run.
  const isCurrent =
    product?.primaryArtifactId === used.primaryArtifactId &&
    product?.executionProfileId === used.executionProfileId;
  if (!product || !isCurrent) return undefined;
  // Both sources meet here, so LoRAs read off a graph pass the same checks as recorded ones. One
  // that fails, or an id that occurs twice, drops the whole use, since a shorter list would tell
  // of a run that didn't happen. An empty list passes.
  const loras = used.loras.map((applied) => appliedLora(configuration, product, applied));
  const ids = new Set(loras.map((lora) => lora?.id));
  if (!loras.every((lora) => lora !== undefined) || ids.size !== loras.length) return undefined;
  return {
    productId: product.id,
    loras,
    completedAt,
    runId,
    projectId,
  };
}

/** Of each product the one that ended last. */
export function latestProductUses(
  configuration: ModelProductConfiguration,
  runs: readonly UsedRun[],
  templates: TemplateGraphs = {},
): ModelProductUse[] {
  const latest = new Map<string, ModelProductUse>();
  for (const run of runs) {
    const use = successfulProductUse(configuration, run, templates);
    const known = use && latest.get(use.productId);
    // On equal times the use met first stays. With ends at 5, 9 and 9 the second run is kept.
    // Replacing an entry keeps its place in the map, so the result follows the order in which
    // products first appear, not the time.
    if (use && !(known && known.completedAt >= use.completedAt)) latest.set(use.productId, use);
  }
  return [...latest.values()];
}

function appliedLora(
  { loras }: ModelProductConfiguration,
  product: ConfiguredProduct,
  { id, artifactId, enabled, strengths = {} }: AppliedLora,
): ModelProductUse['loras'][number] | undefined {
  // The artifact has to agree too: under the same id the registry may by now hold other weights.
  const lora = loras.find((each) => each.id === id && each.artifactId === artifactId);
  if (
    !lora ||
    enabled === false ||
    !loraFits(lora, { productId: product.id, executionProfileId: product.executionProfileId })
  )
    return undefined;
  const { strengthControls: controls } = lora;
  const isStrength = ([name, value]: [string, unknown]) => {
    const control = controls.find((each) => each.id === name);
    try {
      // Names without a control fail here. `controlValue` throws on a value outside the control's
      // range or grid, which the catch turns into a plain no. Only finite numbers count as
      // strengths, even where a control would take a text.
      return control !== undefined && Number.isFinite(value) && controlValue(control, value) === value;
    } catch {
      return false;
    }
  };
  // The other half of the test: each control needs a value of its own. A LoRA with two controls
  // and one stored strength is refused, and no default is filled in; a LoRA without controls
  // passes with no strengths.
  const isWhole = controls.every((control) => Object.hasOwn(strengths, control.id));
  if (!isWhole || !Object.entries(strengths).every(isStrength)) return undefined;
  return { id: lora.id, strengths: strengths as ControlValues };
}

/** Reads an old run's product off its graph: only when exactly one fits. */
function productOfGraph(
  configuration: ModelProductConfiguration,
  { executionSnapshot: graph, workflowId, sourceSha256 }: UsedRun,
  templates: TemplateGraphs,
): UsedProduct | undefined {
  if (!graph || workflowId === undefined) return undefined;
  const candidates: UsedProduct[] = [];
  for (const product of configuration.products) {
    const profile = configuration.executionProfiles.find(({ id }) => id === product.executionProfileId);
    for (const binding of Object.values(profile?.templateBindings ?? {})) {
      // The id of a workflow isn't enough, as its content may have changed since; the digest has
      // to be the run's as well.
      if (binding.workflowId !== workflowId || binding.sourceSha256 !== sourceSha256) continue;
      // Own keys only, so that an id such as "constructor" doesn't find something inherited by the
      // object.
      const template = Object.hasOwn(templates, workflowId) ? templates[workflowId] : undefined;
      const loras = lorasOfGraph(configuration, product, binding, graph, template);
      const { id: productId, primaryArtifactId, executionProfileId } = product;
      const candidate = { productId, primaryArtifactId, executionProfileId, loras };
      // Several modes of one product may share a workflow and give the same candidate, which then
      // counts once. Two products that both fit remain two candidates, and the run is left out as
      // ambiguous.
      if (loras && !candidates.some((known) => isSameText(known, candidate))) candidates.push(candidate);
    }
  }
  return candidates.length === 1 ? candidates[0] : undefined;
}

/** Follows the model from the sampler back to its weights; nothing when it doesn't come from there alone. */
function lorasOfGraph(
  configuration: ModelProductConfiguration,
  product: ConfiguredProduct,
  binding: TemplateBinding,
  graph: ComfyPromptGraph,
  template: ComfyPromptGraph | undefined,
): AppliedLora[] | undefined {
  // The class is compared as well as the id, because an id alone could by now belong to a
  // different kind of node.
  const nodeOf = ({ node_id, class_type }: JsonObject) => {
    const id = textOf(node_id);
    const node = Object.hasOwn(graph, id) ? graph[id] : undefined;
    return node && classOf(node) === class_type ? node : undefined;
  };
  const artifactOf = (id: string) => configuration.artifacts.find((artifact) => artifact.id === id);
  const loader = objectOf(binding.artifactBindings?.find(({ role }) => role === 'primary'));
  // The loader must name the very file that the registry gives for the primary artifact, at
  // `fileIndex` or else the first. Otherwise the run used other weights.
  const weights = runtimeNameOf(artifactOf(product.primaryArtifactId), Number(loader.fileIndex ?? 0));
  const loaded = objectOf(nodeOf(loader)?.inputs)[textOf(loader.parameter)];
  if (!weights || slashed(loaded) !== weights) return undefined;
  // The sampler has no binding of its own here; it is found as the node that takes the `steps`
  // control.
  const steps = listOf(binding.parameterBindings)
    .map(objectOf)
    .find(({ controlId }) => controlId === 'steps');
  const sampler = steps && nodeOf(steps);
  const slot = objectOf(binding.loraSlot);
  // Just one stream, and that the model's, can be followed. A slot with none or with a second one
  // gives no answer.
  const [stream, ...others] = listOf(slot.streams).map(objectOf);
  if (!sampler || stream?.input !== 'model' || others.length > 0) return undefined;

  const loras: AppliedLora[] = [];
  const seen = new Set<string>();
  let input: unknown = objectOf(sampler.inputs).model;
  // Walks against the flow, from the sampler's input up to the loader. A node met twice would mean
  // a loop, so `seen` ends the walk there. At 64 LoRAs the loop stops too, and the check after it
  // decides whether the loader was reached.
  while (isComfyConnection(input) && String(input[0]) !== loader.node_id && loras.length < MAX_LORAS) {
    const id = String(input[0]);
    const node = Object.hasOwn(graph, id) ? graph[id] : undefined;
    if (!node || seen.has(id) || input[1] !== stream.output) return undefined;
    seen.add(id);
    const inputs = objectOf(node.inputs);
    if (classOf(node) === slot.class_type) {
      const file = slashed(inputs[textOf(slot.fileParameter)]);
      // The graph holds just a file name, so the LoRA is found by the files of those that fit this
      // product. Two LoRAs with the same file can't be told apart, and then nothing is returned.
      const [lora, ...more] = configuration.loras.filter(
        (each) =>
          loraFits(each, { productId: product.id, executionProfileId: product.executionProfileId }) &&
          artifactOf(each.artifactId)?.files.some(
            (_, at) => runtimeNameOf(artifactOf(each.artifactId), at) === file,
          ),
      );
      if (!lora || more.length > 0) return undefined;
      const strengths = listOf(slot.strengthBindings)
        .map(objectOf)
        .map(({ controlId, parameter }) => [controlId, inputs[textOf(parameter)]]);
      // Put in front because the walk runs backwards. For loader → A → B → sampler it meets B
      // first, then A, and the list ends as A, B. The strengths are taken as they stand;
      // `appliedLora` tests them later.
      loras.unshift({
        id: lora.id,
        artifactId: lora.artifactId,
        strengths: Object.fromEntries(strengths),
      });
    } else if (!isReviewed(template && Object.hasOwn(template, id) ? template[id] : undefined, node)) {
      return undefined;
    }
    input = inputs.model;
  }
  // The walk also ends at an input that is no connection, so reaching the loader has to be
  // confirmed, at its first output.
  return isComfyConnection(input) && String(input[0]) === loader.node_id && input[1] === 0
    ? loras
    : undefined;
}

/** A node of the workflow itself that stands between the weights and the sampler, unchanged. */
function isReviewed(reviewed: unknown, node: unknown): boolean {
  // The `model` input is left out of the comparison: a LoRA put in before this node changes that
  // link but not the node's settings. All other inputs have to agree.
  const { model, ...settings } = objectOf(objectOf(reviewed).inputs);
  const { model: _, ...own } = objectOf(objectOf(node).inputs);
  return classOf(reviewed) === classOf(node) && isComfyConnection(model) && isSameText(settings, own);
}

function runtimeNameOf(artifact: ModelArtifact | undefined, index: number): string {
  const { runtimeName, relativePath } = artifact?.files[index] ?? {};
  return slashed(runtimeName ?? relativePath);
}

/**
 * Lets a path written on Windows equal the registry's: "style\a.safetensors" and
 * "style/a.safetensors" compare as the same file.
 */
const slashed = (path: unknown): string => textOf(path).replaceAll('\\', '/');
