/*
 * What a workflow leaves open: the model files, since a shipped one can't know the machine that it will run on, and the seed
 * of a picture that nobody asked to see again.
 */
import {
  type ComfyInputIssue,
  comfyInputChoices,
  comfyInputField,
  type NodeCatalogue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import type { WorkflowRule } from '../../../config/contracts/comfy/frozen-manifest.ts';
import {
  isAnyModelFile,
  makesPictures,
  openModelInputs,
} from '../../../config/contracts/comfy/open-model-file.ts';
import type { RuntimeModelBinding } from '../../../config/contracts/comfy/product-execution.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { isFiniteNumber, isNonEmptyText, objectOf } from '../../../config/contracts/json-values.ts';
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
const MAX_SEED = 2 ** 32 - 1;

/** Of a node: a number that nobody means, and that is another one each time. */
export const isSeedInput = (schema: NodeCatalogue, type: string, name: string): boolean =>
  SEEDS.includes(name) || objectOf(comfyInputField(schema, type, name)?.[1]).control_after_generate === true;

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

/**
 * Whoever has the same made again wants to see another one: ComfyUI's own page, too, goes on to new seeds after each run.
 * One that somebody has chosen stays.
 */
export function drawOtherSeeds(
  prompt: ComfyPromptGraph,
  schema: NodeCatalogue,
  chosen: readonly Pick<ComfyInputValue, 'node_id' | 'parameter'>[],
): void {
  for (const [id, { class_type, inputs }] of Object.entries(prompt)) {
    for (const [name, value] of Object.entries(inputs)) {
      const options = objectOf(comfyInputField(schema, class_type, name)?.[1]);
      const isChosen = chosen.some(({ node_id, parameter }) => node_id === id && parameter === name);
      if (!isSeedInput(schema, class_type, name) || isChosen || typeof value !== 'number') continue;
      const maximum = Math.min(isFiniteNumber(options.max) ? options.max : MAX_SEED, MAX_SEED);
      if (maximum >= 1) inputs[name] = resolveGenerationSeed(0, { maximum }, Math.random);
    }
  }
}
