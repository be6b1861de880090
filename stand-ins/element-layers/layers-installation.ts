// An installation and its ComfyUI in one folder, with the models that cut pictures out and take them apart as products, and small
// programs in their place.
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { copyShippedConfiguration } from '../shipped-configuration.ts';

const DIGEST = 'a'.repeat(64);
const MODELS = {
  'visual-grounding': 'transformers-visual-grounding',
  'object-selection': 'transformers-object-selection',
  'alpha-matting': 'transformers-alpha-matting',
};
const CAPABILITIES = {
  id: 'picture-tools',
  controls: [],
  parameterPresets: [],
  modes: [
    {
      id: 'tool',
      label: 'Tool',
      operation: 'edit',
      inputs: [],
      controls: [],
      outputs: [{ kind: 'image', role: 'result' }],
    },
  ],
};

export function installElementLayers() {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-layers-'));
  const worker = join(root, 'workers', 'image-processing');
  const python = join(root, 'python_embeded');
  for (const folder of [worker, python]) mkdirSync(folder, { recursive: true });
  symlinkSync('/usr/bin/python3', join(python, 'python.exe'));
  for (const program of ['element_layers.py', 'object_matte.py', 'see_through.py']) {
    cpSync(join(import.meta.dirname, program), join(worker, program));
  }
  const products = Object.entries(MODELS).map(([id, adapterId]) => {
    const folder = join(root, 'ComfyUI', 'models', id);
    mkdirSync(folder, { recursive: true });
    const files = ['weights.safetensors', 'config.json', 'preprocessor.json'];
    for (const file of files) writeFileSync(join(folder, file), id);
    const processorFiles = files.slice(1).map((name) => ({ name, sha256: DIGEST }));
    return {
      product: {
        id,
        label: id,
        nodeKind: 'image',
        primaryArtifactId: id,
        executionProfileId: id,
        capabilityProfileId: CAPABILITIES.id,
        componentSetId: 'none',
        defaultLoras: [],
      },
      artifact: {
        id,
        role: 'model',
        files: [{ relativePath: `${id}/weights.safetensors`, sha256: DIGEST }],
      },
      execution: {
        id,
        backend: 'local',
        adapterId,
        adapterConfiguration: { processorFiles, maximumNewTokens: 512, maximumVisualPixels: 1_000_000 },
      },
    };
  });
  const configuration = {
    schemaVersion: 2,
    revision: 1,
    loras: [],
    aliases: [],
    capabilityProfiles: [CAPABILITIES],
    componentSets: [{ id: 'none', components: [] }],
    products: products.map(({ product }) => product),
    artifacts: products.map(({ artifact }) => artifact),
    executionProfiles: products.map(({ execution }) => execution),
  };
  const config = copyShippedConfiguration(root);
  writeFileSync(join(config, 'model-products.json'), JSON.stringify(configuration));
  return {
    managedRoot: root,
    workerRoot: join(root, 'workers'),
    env: { QUILLION_RESOURCE_ROOT: root, QUILLION_COMFY_ROOT: root },
    /** As the registry answers it. */
    registry: { status: 'valid', configuration },
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
