// Folders of models made ready as workflows, with what a ComfyUI on this machine once told of its nodes.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startPackageNodes } from './test-package-nodes.ts';
import { startTestServer } from './test-server.ts';

test('a folder of a model becomes a workflow once, and is told stale when its files change', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-packages-'));
  const packageRoot = join(home, 'Small Painter');
  mkdirSync(join(packageRoot, 'text_encoder'), { recursive: true });
  writeFileSync(join(packageRoot, 'text_encoder', 'model.safetensors'), 'weights');
  // The smallest index that will do: one component, whose name is also that of the folder with its
  // weights.
  const index = { _class_name: 'StableDiffusionPipeline', text_encoder: ['transformers', 'CLIPTextModel'] };
  writeFileSync(join(packageRoot, 'model_index.json'), JSON.stringify(index));
  // Handed over as a function, so a later assignment changes what the ComfyUI offers without
  // starting it again.
  let folders = ['another'];
  const comfy = await startPackageNodes(() => folders);
  const { origin } = comfy;
  const server = await startTestServer();
  t.after(() => {
    server.remove();
    comfy.close();
    rmSync(home, { recursive: true, force: true });
  });
  const packageName = 'Small Painter';
  const path = '/api/models/preparations';
  const prepare = () => server.ask(`${path}/prepare`, { packageRoot });
  const preflight = () => server.ask(`${path}/preflight`, { packageName });

  assert.equal((await preflight()).status, 'not-prepared');
  const early = await prepare();
  // Without a captured schema there is nothing to build against. That is answered as a state with
  // a reason, not as an error.
  assert.deepEqual([early.status, early.reason], ['needs-dependency', 'comfy_schema_unavailable']);

  const capture = () => server.ask('/api/models/comfy-schema/capture', { origin });
  assert.equal((await capture()).nodeCount, 6);
  // The schema is there now, but the folders that it offers do not include this one, so no
  // workflow can name it yet.
  const mismatch = await prepare();
  assert.equal(mismatch.error, 'model_workflow_schema_mismatch', JSON.stringify(mismatch));
  assert.equal((await preflight()).reason, 'comfy_schema_unavailable');

  folders = [packageName];
  // The server goes by what it last captured, so the new list of folders has no effect before this
  // call.
  await capture();
  const made = await prepare();
  assert.deepEqual([made.status, made.dynamicChoicesVerified], ['workflow-prepared', true]);
  assert.equal(made.schema.origin, origin);
  const workflow = await server.ask(
    `/api/comfyui/workflows/${encodeURIComponent(made.workflowId)}?include_graph=true`,
  );
  assert.equal(workflow.graph['1'].inputs.model_path, packageName);

  const again = await prepare();
  // The same time of preparation shows that the first result was handed out again and not made
  // anew.
  assert.deepEqual([again.reused, again.preparedAt], [true, made.preparedAt]);
  assert.equal((await preflight()).sourceSha256, workflow.source_sha256);

  // No existing file is touched. A new one in the folder is already enough to make the workflow
  // stale.
  writeFileSync(join(packageRoot, 'text_encoder', 'config.json'), '{}');
  assert.equal((await preflight()).status, 'stale');
  assert.equal((await server.ask(`${path}/remove`, { packageName })).removed, true);
  assert.deepEqual((await server.ask(path)).packages, []);
});
