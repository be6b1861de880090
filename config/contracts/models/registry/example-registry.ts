// A registry for tests and measurements: an image product of three weights, with one LoRA, and one that ships disabled.

import type { JsonObject } from '../../json-values.ts';
import type { Collection } from './check.ts';

/**
 * The lists hold plain writable JSON objects instead of the read-only records of the checks, so a
 * test can put in values that break a rule.
 */
type ExampleRegistry = Record<Collection, JsonObject[]> & {
  schemaVersion: number;
  revision: number;
  disabledProductIds: string[];
};

/**
 * The changes are spread last, so they add the type and bounds and may also replace the label,
 * which otherwise repeats the id.
 */
const control = (id: string, changes: JsonObject): JsonObject => ({ id, label: id, ...changes });

/**
 * The one file is named after the id, so `ink` gives `ink.safetensors`. The changes go into the
 * file entry and not into the artifact, which is why the encoders get their componentKind by a
 * spread around this call.
 */
const weight = (id: string, role: string, changes: JsonObject = {}): JsonObject => ({
  id,
  role,
  files: [{ relativePath: `${id}.safetensors`, ...changes }],
});

/**
 * Each product has a primary weight of its own, since two products with the same one are refused.
 * The profile and set ids are shared and must match the records that the registry below declares.
 */
const product = (name: string): JsonObject => ({
  id: name,
  label: `Product ${name}`,
  nodeKind: 'image',
  primaryArtifactId: `${name}-weight`,
  capabilityProfileId: 'pictures',
  executionProfileId: 'graph',
  componentSetId: 'parts',
  defaultLoras: [],
});

/**
 * The check of products looks for an entry like this for each weight of an exchangeable component,
 * here the encoder and its smaller alternative.
 */
const requirement = (artifactId: string): JsonObject => ({
  artifactId,
  format: 'fp8',
  operations: ['scaled_mm_fp8'],
  loaders: ['CheckpointLoaderSimple'],
  backends: ['nvidia-cuda', 'amd-rocm', 'cpu'],
});

/** All of its texts are plain data, so a test changes whatever it asks about. */
export function exampleRegistry(names: readonly string[] = ['painter', 'retired']): ExampleRegistry {
  // Everything is built anew on each call, so a change made by one test does not reach the next.
  // The encoders stand last in the list of requirements because only its last 32 entries are kept:
  // 40 names give 42 entries, the first 10 fall away and both encoders remain. At least one name
  // is needed, or the alias has no productId and fails its check.
  return {
    schemaVersion: 2,
    revision: 3,
    artifacts: [
      ...names.map((name) => weight(`${name}-weight`, 'model')),
      { ...weight('encoder', 'text-encoder'), componentKind: 'text' },
      { ...weight('encoder-small', 'text-encoder'), componentKind: 'text' },
      weight('ink', 'lora'),
    ],
    capabilityProfiles: [
      {
        id: 'pictures',
        modes: [
          {
            id: 'text-to-image',
            label: 'From a text',
            operation: 'generate',
            inputs: [{ id: 'reference', kind: 'image', role: 'reference', minimum: 0, maximum: 4 }],
            outputs: [{ kind: 'image', role: 'result' }],
            controls: [control('steps', { type: 'integer', minimum: 1, maximum: 50, default: 20 })],
          },
        ],
        controls: [
          control('prompt', { type: 'string', nodeField: 'prompt', required: true }),
          control('width', { type: 'integer', minimum: 256, maximum: 2048, step: 64, default: 1024 }),
        ],
        parameterPresets: [
          { id: 'size', label: 'Size', options: [{ id: 'small', label: 'S', parameters: { width: 512 } }] },
        ],
      },
    ],
    componentSets: [
      {
        id: 'parts',
        components: [
          { role: 'text-encoder', artifactId: 'encoder', alternativeArtifactIds: ['encoder-small'] },
        ],
      },
    ],
    executionProfiles: [
      {
        id: 'graph',
        backend: 'comfyui',
        adapterId: 'comfy-template',
        runtimePolicy: {
          schemaVersion: 1,
          requirements: [...names.map((name) => `${name}-weight`), 'encoder', 'encoder-small']
            .slice(-32)
            .map(requirement),
          sources: [{ url: 'https://example.org/card', sourceKind: 'model-card', versionScope: '1.0' }],
        },
        templateBindings: {
          'text-to-image': {
            workflowId: 'bundled:text-to-image',
            artifactBindings: [{ role: 'text-encoder', artifactId: 'encoder' }],
            consumedParameters: ['prompt', 'width', 'steps'],
          },
        },
      },
    ],
    loras: [
      {
        id: 'ink-style',
        label: 'Ink',
        artifactId: 'ink',
        compatibility: { productIds: names.slice(0, 1) },
        strengthControls: [control('strength', { type: 'number', minimum: 0, maximum: 2, default: 1 })],
      },
    ],
    products: names.map(product),
    aliases: [{ id: 'painter-old', productId: names[0], primaryArtifactId: `${names[0]}-weight` }],
    disabledProductIds: names.includes('retired') ? ['retired'] : [],
  };
}
