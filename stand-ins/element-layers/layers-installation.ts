// A ComfyUI folder and a registry of products with the models that cut pictures out and take them apart, and small programs in
// their place.
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const DIGEST = 'a'.repeat(64);
const MODELS = {
  'visual-grounding': 'transformers-visual-grounding',
  'object-selection': 'transformers-object-selection',
  'alpha-matting': 'transformers-alpha-matting',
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
      product: { id, executionProfileId: id, primaryArtifactId: id },
      artifact: { id, files: [{ relativePath: `${id}/weights.safetensors`, sha256: DIGEST }] },
      execution: {
        ...{ id, adapterId },
        adapterConfiguration: { processorFiles, maximumNewTokens: 512, maximumVisualPixels: 1_000_000 },
      },
    };
  });
  return {
    managedRoot: root,
    workerRoot: join(root, 'workers'),
    /** As the registry answers it. */
    registry: {
      status: 'valid',
      configuration: {
        products: products.map(({ product }) => product),
        artifacts: products.map(({ artifact }) => artifact),
        executionProfiles: products.map(({ execution }) => execution),
      },
    },
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}
