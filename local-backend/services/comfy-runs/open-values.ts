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
import { isAnyModelFile } from '../../../config/contracts/comfy/open-model-file.ts';
import type { RuntimeModelBinding } from '../../../config/contracts/comfy/product-execution.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { isNonEmptyText } from '../../../config/contracts/json-values.ts';
import { resolveGenerationSeed } from '../../../config/contracts/models/media-controls.ts';

/** Takes the first file that ComfyUI offers, as its own editor does for a fresh loader. */
export function chooseModelFiles(prompt: ComfyPromptGraph, schema: NodeCatalogue): RuntimeModelBinding[] {
  return Object.entries(prompt).flatMap(([nodeId, { class_type, inputs }]) => {
    return Object.entries(inputs).flatMap(([parameter, configuredName]) => {
      if (!isAnyModelFile(configuredName)) return [];
      const runtimeName = comfyInputChoices(comfyInputField(schema, class_type, parameter))?.find(
        isNonEmptyText,
      );
      if (!runtimeName) return [];
      inputs[parameter] = runtimeName;
      return [{ nodeId, parameter, configuredName, runtimeName }];
    });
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
