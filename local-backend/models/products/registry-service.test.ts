/*
 * Runs the registry service against a real repository and a real weight inspector in a temporary
 * folder, with tiny model files written on the spot. registryOf builds the three and returns
 * place, which writes a file and adds it to the same index array that the service reads. The tests
 * then go from listing to inspection, to the gate before a run, to the runtime question, and end
 * with the requests that are refused. Only the runtime host is replaced by plain functions.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { exampleRegistry } from '../../../config/contracts/models/registry/example-registry.ts';
import type { ModelRuntimeEvidence } from '../../../config/contracts/models/runtime/runtime-scene.ts';
import { createModelWeightInspectionService } from '../weights/weight-inspection-service.ts';
import { createModelProductRegistryRepository } from './registry-repository.ts';
import {
  createModelProductRegistryService,
  type ModelProductRegistryServiceOptions,
} from './registry-service.ts';

/**
 * One tensor of two F16 values: two bytes each, hence the data offsets 0 to 4.
 */
const HEADER = JSON.stringify({ up: { dtype: 'F16', shape: [2], data_offsets: [0, 4] } });
/**
 * The length prefix of 8 bytes, the header of 55 and the data of 4 make 67. The header is plain
 * ASCII, so its character count is its byte count.
 */
const SIZE = 8 + HEADER.length + 4;

function registryOf(
  t: TestContext,
  registry = exampleRegistry(),
  options: ModelProductRegistryServiceOptions = {},
) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-registry-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const bundledFile = join(root, 'model-products.json');
  writeFileSync(bundledFile, JSON.stringify(registry));
  const folder = join(root, 'models');
  mkdirSync(folder);
  const index: ModelCatalogEntry[] = [];
  const service = createModelProductRegistryService(
    createModelProductRegistryRepository(root, { bundledFile }),
    {
      weightInspector: createModelWeightInspectionService(root),
      // Hands out the live array, so files placed after the service was made are seen as well. The
      // options spread after it can replace it.
      getModelIndex: async () => index,
      ...options,
    },
  );
  const place = (...names: string[]) => {
    for (const name of names) {
      const length = Buffer.alloc(8);
      // The safetensors format starts with the header's length as a little-endian 64-bit number.
      length.writeBigUInt64LE(BigInt(HEADER.length));
      const filePath = join(folder, `${name}.safetensors`);
      writeFileSync(filePath, Buffer.concat([length, Buffer.from(HEADER), Buffer.alloc(4)]));
      const entry = { id: `local:${name}`, name: `${name}.safetensors`, relativePath: `${name}.safetensors` };
      index.push({ ...entry, root: folder, filePath, fileSizeBytes: SIZE } as ModelCatalogEntry);
    }
  };
  return { service, index, place };
}

/** The example, whose primary weight declares its structure. */
function declaredRegistry(bytes = SIZE) {
  const registry = exampleRegistry();
  const inspection = { format: 'safetensors', tensorCount: 1 };
  // Matches the header above, which describes a single tensor.
  registry.artifacts[0]!.files = [{ relativePath: 'painter-weight.safetensors', bytes, inspection }];
  return registry;
}

test('menus see each product with its weights, and what is proven of them', async (t) => {
  const { service, index, place } = registryOf(t, declaredRegistry());
  place('painter-weight', 'encoder');
  const before = await service.catalog(index);
  assert.deepEqual(
    before.products.map(({ id, status }) => [id, status]),
    [
      ['painter', 'indexed'],
      ['retired', 'disabled'],
    ],
  );
  // Its file was never placed.
  assert.equal(before.loras[0]?.availability.status, 'missing');
  // Asks the catalogue afresh each time. Listing inspects nothing itself, so the status changes
  // only after the inspect call between the two proofs.
  const proof = async () =>
    (await service.catalog(index, false, 'painter')).products[0]?.weightInspection?.files[0];
  assert.equal((await proof())?.status, 'not-inspected');
  assert.equal((await service.inspect({ productId: 'painter', verifyContent: true })).status, 'matched');
  assert.equal((await proof())?.status, 'matched');
});

test('a product runs only on the weights that it declares', async (t) => {
  // Declares 5 bytes where the file has 67, so the size alone is enough for a refusal.
  const { service, index, place } = registryOf(t, declaredRegistry(5));
  place('painter-weight');
  const { configuration } = await service.configuration();
  await assert.rejects(service.verifyArtifacts(configuration!.artifacts, index), {
    code: 'MODEL_WEIGHT_INSPECTION_REJECTED',
    message: 'MODEL_WEIGHT_INSPECTION_REJECTED: painter-weight.safetensors (file_size_mismatch)',
  });
  // Leaves out the one artifact that declares an inspection. The rest pass although none of their
  // files was placed, and the empty result shows that nothing was inspected.
  const others = configuration!.artifacts.slice(1);
  assert.deepEqual(await service.verifyArtifacts(others, index), []);
});

test('a question about the machine is answered, whatever is missing', async (t) => {
  const ask = async (options: ModelProductRegistryServiceOptions, registry = exampleRegistry()) => {
    const { service, place } = registryOf(t, registry, options);
    place('painter-weight', 'encoder');
    const answer = await service.inspect({ productId: 'painter', runtimeCheck: true });
    return answer.runtimeAssessment!;
  };
  const nobody = await ask({});
  assert.deepEqual([nobody.status, nobody.reasons[0]], ['unknown', '运行时检查宿主不可用。']);
  // A host that fails doesn't make the question fail; its message becomes the first reason.
  const failing = await ask({ runtimeInspector: async () => Promise.reject(new Error('no python')) });
  assert.equal(failing.reasons[0], 'no python');

  const asked: string[] = [];
  const evidence: ModelRuntimeEvidence = {
    backend: 'nvidia-cuda',
    available: true,
    architecture: 'sm_89',
    configurationChecked: true,
    kitchen: { eager: { available: true, capabilities: ['scaled_mm_fp8'] } },
  };
  const supported = await ask({
    runtimeInspector: async ({ files, loaders }) => {
      // Records what the host is asked for: the roles of the files first, then the loaders, which
      // the last comparison relies on.
      asked.push(...files.map(({ role }) => role), ...loaders);
      return evidence;
    },
  });
  assert.deepEqual([supported.status, supported.acceleration], ['supported', 'fallback']);
  assert.deepEqual(asked, ['primary', 'text-encoder', 'CheckpointLoaderSimple']);

  // Its requirements are about other weights: that is no fault of the question.
  const registry = exampleRegistry();
  const policy = registry.executionProfiles[0]!.runtimePolicy as { requirements: { artifactId: string }[] };
  // Only requirements on an artifact outside this question remain, and the component set is
  // emptied too. The answer has to be unknown rather than a rejection.
  policy.requirements = policy.requirements.filter(({ artifactId }) => artifactId === 'retired-weight');
  registry.componentSets[0]!.components = [];
  assert.equal((await ask({}, registry)).status, 'unknown');
});

test('a question that could mean two things is refused', async (t) => {
  const { service, place } = registryOf(t);
  place('painter-weight', 'encoder');
  // In turn: no subject, two subjects, parameters without a mode, two kinds of check at once, an
  // unknown mode, an unknown product, an unknown artifact, and a LoRA that doesn't fit. The
  // disabled product in the last case is still found; it is the LoRA that is refused.
  const cases: [code: string, request: object][] = [
    ['MODEL_WEIGHT_INSPECTION_REQUEST_INVALID', {}],
    ['MODEL_WEIGHT_INSPECTION_REQUEST_INVALID', { productId: 'painter', artifactId: 'ink' }],
    ['MODEL_WEIGHT_INSPECTION_REQUEST_INVALID', { productId: 'painter', parameters: {} }],
    [
      'MODEL_WEIGHT_INSPECTION_REQUEST_INVALID',
      { productId: 'painter', runtimeCheck: true, verifyContent: true },
    ],
    ['MODEL_WEIGHT_INSPECTION_REQUEST_INVALID', { productId: 'painter', modeId: 'nothing' }],
    ['MODEL_PRODUCT_UNAVAILABLE', { productId: 'nobody' }],
    ['MODEL_WEIGHT_ARTIFACT_UNKNOWN', { artifactId: 'nothing' }],
    ['MODEL_LORA_INCOMPATIBLE', { productId: 'retired', loraIds: ['ink-style'] }],
  ];
  for (const [message, request] of cases) await assert.rejects(service.inspect(request), { message });
  // The plain question is accepted, so the refusals above come from what was added or left out.
  assert.equal((await service.inspect({ productId: 'painter' })).status, 'unconfigured');
});
