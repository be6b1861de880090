// An installation with one product that ComfyUI runs: its registry, its reviewed workflow, and weights of a few bytes.
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import {
  exampleBinding,
  exampleStoryboard,
  exampleTemplate,
} from '../config/contracts/comfy/compiler/example-template.ts';
import type { ComfyPromptGraph } from '../config/contracts/comfy/prompt-graph.ts';
import type { TemplateBinding } from '../config/contracts/models/model-product.ts';
import { exampleRegistry } from '../config/contracts/models/registry/example-registry.ts';
import { copyShippedConfiguration } from '../stand-ins/shipped-configuration.ts';

/**
 * Builds a resource root in a temporary folder from the shipped configuration and workflows, then
 * adds workflow files and a registry that names them by their hashes. `installProduct` extends the
 * example registry in memory, binds one template to each of the two modes, lets the caller change
 * the result, and writes the registry last. The weights stay out until `placeWeights` is called
 * with a folder of models. `spoilTemplate` edits a template after its hashes were taken, so the
 * file no longer agrees with the registry.
 */
const APPLICATION = resolve(import.meta.dirname, '..');
/**
 * Describes one tensor of two F16 values: 2 values of 2 bytes are 4 bytes, hence the offsets 0 to
 * 4.
 */
const HEADER = JSON.stringify({ up: { dtype: 'F16', shape: [2], data_offsets: [0, 4] } });
/**
 * The length field of 8 bytes, the header and 4 bytes of data. Characters can be counted as bytes
 * because the header is plain ASCII.
 */
export const WEIGHT_SIZE = 8 + HEADER.length + 4;

/** A real weight file of a few dozen bytes, larger by what is added. */
export function placeWeight(file: string, more = 0): void {
  const length = Buffer.alloc(8);
  length.writeBigUInt64LE(BigInt(HEADER.length));
  mkdirSync(dirname(file), { recursive: true });
  // The file has `WEIGHT_SIZE + more` bytes. The added ones are zeros at the end, and the header
  // still speaks of 4.
  writeFileSync(file, Buffer.concat([length, Buffer.from(HEADER), Buffer.alloc(4 + more)]));
}

const digest = (text: string) => createHash('sha256').update(text).digest('hex');

export type ReviewWorkflow = (file: string, template: ComfyPromptGraph) => TemplateBinding;

export interface ProductInstallation {
  /** For `QUILLION_RESOURCE_ROOT`. */
  readonly root: string;
  readonly template: string;
  /** Puts the weights into a folder of models. */
  placeWeights(models: string): void;
  remove(): void;
}

/** The product is called "painter", and its modes "text-to-image" and "storyboard". */
export function installProduct({
  graph = exampleTemplate(),
  binding = {},
  change = () => {},
}: {
  graph?: ComfyPromptGraph;
  binding?: TemplateBinding;
  /** `review` writes a workflow of ComfyUI, and answers what a template says of it. */
  change?: (registry: ReturnType<typeof exampleRegistry>, review: ReviewWorkflow) => void;
} = {}): ProductInstallation {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-products-'));
  const config = copyShippedConfiguration(root);
  cpSync(join(APPLICATION, 'workflows'), join(root, 'workflows'), { recursive: true });
  const review: ReviewWorkflow = (file, template) => {
    const text = JSON.stringify(template, null, 2);
    writeFileSync(join(root, 'workflows', file), text);
    // The first hash covers the indented text exactly as it lies on disk, the second the compact
    // JSON. Other white space in the file would change only the first, another order of keys both.
    const identity = { sourceSha256: digest(text), graphSha256: digest(JSON.stringify(template)) };
    return { workflowId: `bundled:${file}`, ...identity };
  };
  const bound = (file: string, template: ComfyPromptGraph, changes: TemplateBinding) => {
    const known = exampleBinding(changes);
    // The answer of `review` is spread after the known binding, so its workflow id and hashes win
    // over those of the example.
    return {
      ...known,
      ...review(file, template),
      parameterBindings: [
        ...(known.parameterBindings as object[]),
        { controlId: 'seed', node_id: '6', class_type: 'KSampler', parameter: 'seed' },
      ],
    };
  };
  const registry = exampleRegistry();
  const [profile] = registry.capabilityProfiles as { controls: object[] }[];
  profile!.controls.push({
    id: 'height',
    label: 'height',
    type: 'integer',
    minimum: 256,
    maximum: 2048,
    default: 576,
  });
  // `bound` ties the control `seed` to the sampler node by this id, so the two must be renamed
  // together. The maximum is 4294967295, the largest number of 32 bits.
  profile!.controls.push({
    id: 'seed',
    nodeField: 'noiseSeed',
    label: 'seed',
    type: 'integer',
    minimum: 0,
    maximum: 2 ** 32 - 1,
    default: 0,
    randomizeOnZero: true,
  });
  const [first] = (profile as unknown as { modes: object[] }).modes;
  // What is not named here is taken over from the first mode.
  (profile as unknown as { modes: object[] }).modes.push({
    ...first,
    id: 'storyboard',
    label: 'Storyboard',
    operation: 'edit',
    mediaActionId: 'image.storyboard-grid',
    inputs: [{ id: 'source', kind: 'image', role: 'source', minimum: 1, maximum: 1 }],
  });
  const board = exampleStoryboard();
  const source = { inputId: 'source', node_id: 'source', class_type: 'LoadImage', parameter: 'image' };
  // Replaces the template bindings of the first execution profile as a whole. The keys are the ids
  // of the modes, so a mode added above needs its entry here.
  Object.assign(registry.executionProfiles[0]!, {
    templateBindings: {
      'text-to-image': bound('painter.json', graph, binding),
      storyboard: bound('storyboard.json', board.graph, {
        ...board.binding,
        sourceBindings: [{ ...source, uploadKind: 'image' }],
      }),
    },
  });
  // Runs after the binding and before the writing. Who calls `review` again for a file already
  // bound must put its answer into the registry, which otherwise keeps the hashes of the earlier
  // text.
  change(registry, review);
  writeFileSync(join(config, 'model-products.json'), JSON.stringify(registry));
  return {
    root,
    template: join(root, 'workflows', 'painter.json'),
    placeWeights(models) {
      for (const name of ['painter-weight', 'encoder', 'ink'])
        placeWeight(join(models, `${name}.safetensors`));
    },
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}

/** One character of the reviewed workflow differs. */
export const spoilTemplate = ({ template }: ProductInstallation): void =>
  writeFileSync(template, readFileSync(template, 'utf8').replace('"steps": 20', '"steps": 21'));
