import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createWorkflowCatalogRepository } from '../../services/catalog/workflows/workflow-catalog.ts';
import { createWorkflowCatalogService } from '../../services/catalog/workflows/workflow-service.ts';
import { createModelPackagePreparation } from './package-preparation.ts';
import { createModelTaskPreparationRepository } from './preparation-records.ts';

const connection = ['CLIP'];
const objectInfo = {
  DiffusersLoader: { input: { required: { model_path: [[]] } } },
  CLIPTextEncode: { input: { required: { clip: connection } } },
  EmptyLatentImage: { input: { required: {} } },
  KSampler: { input: { required: {} } },
  VAEDecode: { input: { required: {} } },
  SaveImage: { input: { required: {} } },
};

test('a package that was moved is found at its new place once it is prepared again', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'preparation-'));
  t.after(() => rmSync(root, { recursive: true }));
  const bundledRoot = join(root, 'bundled');
  const [before, after] = ['old', 'new'].map((disk) => join(root, disk, 'painter')) as [string, string];
  for (const folder of [bundledRoot, join(before, 'text_encoder'), join(root, 'new')]) {
    mkdirSync(folder, { recursive: true });
  }
  const index = { _class_name: 'PaintPipeline', text_encoder: ['transformers', 'Encoder'] };
  writeFileSync(join(before, 'model_index.json'), JSON.stringify(index));
  const packages = createModelPackagePreparation({
    repository: createModelTaskPreparationRepository(root),
    workflowCatalog: createWorkflowCatalogService(createWorkflowCatalogRepository(root, { bundledRoot })),
  });
  const { workflowId } = await packages.prepare({ packageRoot: before, objectInfo });
  assert.equal((await packages.prepare({ packageRoot: before, objectInfo })).reused, true);

  renameSync(before, after);
  const moved = await packages.prepare({ packageRoot: after, objectInfo });
  assert.deepEqual([moved.packageRoot, moved.workflowId], [after, workflowId]);
  assert.equal((await packages.preflight({ packageName: 'painter' })).status, 'workflow-prepared');
});
