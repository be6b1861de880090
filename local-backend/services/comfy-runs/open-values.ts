/*
 * What a shipped workflow leaves open, since it can't know the machine that it will run on: the model files that are there,
 * and the seed of a picture that nobody asked to see again.
 */
import {
  type ComfyInputIssue,
  comfyInputChoices,
  comfyInputField,
  type NodeCatalogue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { WorkflowRule } from '../../../config/contracts/comfy/frozen-manifest.ts';
import {
  isAnyModelFile,
  makesPictures,
  openModelInputs,
} from '../../../config/contracts/comfy/open-model-file.ts';
import type { RuntimeModelBinding } from '../../../config/contracts/comfy/product-execution.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { isNonEmptyText } from '../../../config/contracts/json-values.ts';
import { resolveGenerationSeed } from '../../../config/contracts/models/media-controls.ts';

/** Where nobody has chosen: the first file that ComfyUI offers and that is for pictures. */
export function chooseModelFiles(prompt: ComfyPromptGraph, schema: NodeCatalogue): RuntimeModelBinding[] {
  return openModelInputs(prompt).flatMap(({ node_id: nodeId, parameter, class_type, value }) => {
    const offered = comfyInputChoices(comfyInputField(schema, class_type, parameter)) ?? [];
    const runtimeName = offered.filter(isNonEmptyText).find(makesPictures);
    if (!runtimeName) return [];
    prompt[nodeId]!.inputs[parameter] = runtimeName;
    return [{ nodeId, parameter, configuredName: value as string, runtimeName }];
  });
}

/** Where ComfyUI offers no file at all, the folder is what misses one. */
export const namingMissingFile = (issue: ComfyInputIssue): ComfyInputIssue =>
  isAnyModelFile(issue.value) ? { ...issue, code: 'model_file_missing', model: issue.value } : issue;

const SEEDS = ['seed', 'noise_seed'];

/** A seed of 0 asks for another picture each time. A workflow that nobody has reviewed names its seeds as ComfyUI does. */
export function drawSeed(prompt: ComfyPromptGraph, rule: WorkflowRule | undefined): void {
  const { seed } = rule?.semanticSlots ?? {};
  const places = seed
    ? [seed]
    : Object.keys(rule ? {} : prompt).flatMap((node_id) =>
        SEEDS.map((parameter) => ({ node_id, parameter })),
      );
  for (const { node_id, parameter } of places) {
    const inputs = prompt[node_id]?.inputs;
    if (inputs?.[parameter] === 0) inputs[parameter] = resolveGenerationSeed(0, {}, Math.random);
  }
}
