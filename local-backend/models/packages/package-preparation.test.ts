/*
 * Prepares packages against real repositories in a temporary folder and follows them through a
 * move and a removal. Both tests keep the workflow id of an earlier preparation and expect it
 * again from a later one, so the records must outlast the change between. Each test has its own
 * folder, which goes when the test ends.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createWorkflowCatalogRepository } from '../../services/catalog/workflows/workflow-catalog.ts';
import { createWorkflowCatalogService } from '../../services/catalog/workflows/workflow-service.ts';
import { createModelPackagePreparation } from './package-preparation.ts';
import { createModelTaskPreparationRepository } from './preparation-records.ts';

/**
 * An input that takes a connection: its first place holds the name of a type, where model_path
 * below holds a list of choices.
 */
const connection = ['CLIP'];
/**
 * Describes nodes in the form in which ComfyUI reports them. The choices for model_path are empty,
 * so these tests prepare packages that the loader doesn't list.
 */
const objectInfo = {
  DiffusersLoader: { input: { required: { model_path: [[]] } } },
  CLIPTextEncode: { input: { required: { clip: connection } } },
  EmptyLatentImage: { input: { required: {} } },
  KSampler: { input: { required: {} } },
  VAEDecode: { input: { required: {} } },
  SaveImage: { input: { required: {} } },
};

/**
 * Just enough for a diffusers package: a class and one component. No file of the component is
 * written.
 */
const index = { _class_name: 'PaintPipeline', text_encoder: ['transformers', 'Encoder'] };

/**
 * The catalogue gets an empty bundled folder, so the workflows in it come only from the test.
 */
function preparationIn(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'preparation-'));
  t.after(() => rmSync(root, { recursive: true }));
  const bundledRoot = join(root, 'bundled');
  mkdirSync(bundledRoot);
  const packages = createModelPackagePreparation({
    repository: createModelTaskPreparationRepository(root),
    workflowCatalog: createWorkflowCatalogService(createWorkflowCatalogRepository(root, { bundledRoot })),
  });
  // Several names make nested folders: "old", "painter" gives old/painter, and the package is
  // known by the last one.
  const addPackage = (...names: string[]) => {
    const folder = join(root, ...names);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'model_index.json'), JSON.stringify(index));
    return folder;
  };
  return { root, packages, addPackage };
}

test('a package that was moved is found at its new place once it is prepared again', async (t) => {
  const { root, packages, addPackage } = preparationIn(t);
  const [before, after] = [addPackage('old', 'painter'), join(root, 'painter')];
  const { workflowId } = await packages.prepare({ packageRoot: before, objectInfo });
  // Nothing changed in between, so the second preparation must find the first one's work.
  assert.equal((await packages.prepare({ packageRoot: before, objectInfo })).reused, true);

  renameSync(before, after);
  // The new path ends in the same folder name, "painter", and the content is the same. Only the
  // root differs.
  const moved = await packages.prepare({ packageRoot: after, objectInfo });
  assert.deepEqual([moved.packageRoot, moved.workflowId], [after, workflowId]);
  // Asked by name alone, so the answer depends on the record pointing to the new place. The old
  // one no longer exists.
  assert.equal((await packages.preflight({ packageName: 'painter' })).status, 'workflow-prepared');
});

test('a package that was taken off the list can be prepared again, also beside another of its name', async (t) => {
  const { packages, addPackage } = preparationIn(t);
  // Prepared first and kept on the list, so the second package is removed and prepared again
  // beside it. Neither name has a Latin letter.
  await packages.prepare({ packageRoot: addPackage('水彩'), objectInfo });
  const packageRoot = addPackage('油画');
  const { workflowId } = await packages.prepare({ packageRoot, objectInfo });
  await packages.remove('油画');
  // The id is compared with the one that this package had before its removal.
  assert.equal((await packages.prepare({ packageRoot, objectInfo })).workflowId, workflowId);
});
