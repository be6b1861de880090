// The models that Fabrio knows from the start, as the tables beside the application describe them.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import type { IndexedModel } from '../../../config/contracts/models/product-projection.ts';
import { createFrozenComfyPolicy } from '../../comfy/frozen-policy.ts';
import { createModelProductExecutionService } from '../../models/execution/product-execution-service.ts';
import { createModelProductRegistryRepository } from '../../models/products/registry-repository.ts';
import { createWorkflowCatalogRepository } from '../catalog/workflows/workflow-catalog.ts';
import { createWorkflowCatalogService } from '../catalog/workflows/workflow-service.ts';

/**
 * Three folders up from `comfy-runs` is the root, where `config` and `workflows` lie.
 */
const APPLICATION = resolve(import.meta.dirname, '../../..');

test('every way in which a shipped product works becomes a graph that loads its files', async (t) => {
  // The registry and the workflow catalogue get an empty folder of their own, so what a user has
  // added cannot change the outcome.
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-shipped-'));
  const bundledFile = join(APPLICATION, 'config/model-products.json');
  const registry = createModelProductRegistryRepository(folder, { bundledFile });
  t.after(() => {
    // Closed first, so that the registry no longer uses the folder when it is removed.
    registry.close();
    rmSync(folder, { recursive: true });
  });
  const { status, configuration, diagnostics } = await registry.read();
  assert.equal(status, 'valid', JSON.stringify(diagnostics));
  const { capabilityProfiles } = configuration!;
  // Models of the picture tools are run by programs of ours.
  const products = configuration!.products.filter(({ nodeKind }) => nodeKind !== 'picture-tool');
  const ofTools = configuration!.products.filter((product) => !products.includes(product));
  // The main artifacts of the tool products go as well, or their files would be listed below as if
  // a graph had to load them.
  const artifacts = configuration!.artifacts.filter(
    ({ id }) => !ofTools.some(({ primaryArtifactId }) => primaryArtifactId === id),
  );
  const files = artifacts.flatMap((artifact) => artifact.files);
  // A content that has to be proven first would keep everybody from starting.
  assert.deepEqual(
    files.filter(({ sha256 }) => sha256 !== undefined),
    [],
  );
  // Made from the tables and not from a disk, so each declared file counts as present and the test
  // needs no model. A size is given only where one is declared.
  const index = files.map(({ relativePath, bytes }): IndexedModel => {
    const name = relativePath!;
    return { id: name, name, relativePath: name, ...(bytes && { fileSizeBytes: bytes }) };
  });
  const workflows = createWorkflowCatalogRepository(folder, { bundledRoot: join(APPLICATION, 'workflows') });
  const execution = createModelProductExecutionService({
    productRegistry: { configuration: () => registry.read(), verifyArtifacts: async () => [] },
    getModelIndex: async () => index,
    workflowCatalog: createWorkflowCatalogService(workflows),
    frozenPolicy: createFrozenComfyPolicy(APPLICATION),
  });
  const kinds = new Set<string>();
  for (const { id: productId, nodeKind, capabilityProfileId } of products) {
    kinds.add(nodeKind);
    const { modes, controls } = capabilityProfiles.find(({ id }) => id === capabilityProfileId)!;
    for (const { id: modeId, inputs } of modes) {
      // The least that a mode accepts: a prompt where the profile has such a control, and as many
      // sources as each input demands. A minimum of 2 gives `source-0` and `source-1`; without a
      // minimum there are none.
      const selection = {
        productId,
        modeId,
        parameters: controls.some(({ id }) => id === 'prompt') ? { prompt: 'a fox in the snow' } : {},
        inputs: inputs.flatMap(({ id: inputId, kind, role, minimum = 0 }) =>
          Array.from({ length: minimum }, (_, place) => ({
            inputId,
            kind,
            role,
            sourceNodeId: `source-${place}`,
          })),
        ),
      };
      // A failure names the product and the mode, since one test goes through all of them.
      const { workflowGraph, modelFiles, executionSnapshot } = await execution
        .compile(selection)
        .catch((error) => assert.fail(`${productId}, ${modeId}: ${error.code ?? error}`));
      const needed = executionSnapshot.artifacts!.flatMap((each) =>
        each.files!.map((file) => file.runtimeName),
      );
      // Sorted, because the order does not matter; a file missing, left over or listed twice still
      // fails.
      assert.deepEqual(modelFiles.toSorted(), needed.toSorted(), `${productId}, ${modeId}`);
      // A graph could load the right files and still lose the text, so the prompt has to turn up
      // in it.
      if (selection.parameters.prompt) {
        assert.match(JSON.stringify(workflowGraph), /a fox in the snow/, `${productId}, ${modeId}`);
      }
    }
  }
  // Keeps the loop from passing on too few products: each of these kinds must have occurred, and
  // no other.
  assert.deepEqual([...kinds].toSorted(), ['3d', 'audio', 'image', 'video']);
});
