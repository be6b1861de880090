/*
 * Exercises the frozen policy against real manifest files in a temporary folder. `open` writes a
 * manifest and builds a policy from it; every call overwrites the same file, but a policy made
 * earlier keeps its rules, since it reads the file only when it is created. The fixtures set a
 * workflow that the manifest lists beside one that it doesn't, and small node listings take the
 * place of what ComfyUI would answer. The last test deletes the manifest, so whatever needs the
 * file has to call `open` again.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { messageFor } from '../../config/contracts/messages/message-for.ts';
import { sha256 } from '../files/catalog-files.ts';
import { createFrozenComfyPolicy } from './frozen-policy.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-policy-'));
after(() => rmSync(folder, { recursive: true }));
const manifestFile = join(folder, 'frozen-comfyui.json');
const shipped = {
  schemaVersion: 1,
  providerKind: 'comfyui-frozen',
  origin: 'http://127.0.0.1:18188',
  allowOnlineUpdate: false,
  allowArbitraryInstall: false,
  workflows: {
    'bundled:picture': {
      sha256: 'a'.repeat(64),
      requiredNodeTypes: ['KSampler'],
      semanticSlots: {
        prompt: { node_id: '2', parameter: 'text' },
        seed: { node_id: '5', parameter: 'seed' },
      },
      integerInputConstraints: { '5.steps': { min: 1, max: 100 } },
    },
  },
};
const open = (manifest: object = shipped) => {
  writeFileSync(manifestFile, JSON.stringify(manifest));
  return createFrozenComfyPolicy(folder, { manifestFile });
};
/**
 * Node 5 is the one that the manifest limits. The type of node 6 isn't among the manifest's
 * required types, so the outcome shows whether the types came from the rule or from the graph.
 */
const graph = { 5: { class_type: 'KSampler', inputs: {} }, 6: { class_type: 'LoraLoader', inputs: {} } };
const runnable = { agent_enabled: true, format: 'api', executable: true, graph };
const bundled = { ...runnable, id: 'bundled:picture', source_sha256: 'a'.repeat(64) };
const own = { ...runnable, id: 'mine', source: 'user', source_sha256: 'B'.repeat(64) };
const nodes = (steps: unknown[]) => ({ KSampler: { input: { required: { steps } } }, LoraLoader: {} });
/**
 * The same limits as in the manifest, so that no change is reported.
 */
const limits = nodes(['INT', { min: 1, max: 100 }]);

test('a shipped workflow runs as it was reviewed, and a user runs his own', () => {
  const policy = open();
  assert.deepEqual(policy.verifyWorkflow(bundled, limits).requiredNodeTypes, ['KSampler']);
  // Reviewed were 1 to 100, offered are 1 to 50: `min` agrees, `max` differs, and `step` is not
  // compared because the manifest sets none.
  const { inputConstraintChanges } = policy.verifyWorkflow(bundled, nodes(['INT', { min: 1, max: 50 }]));
  assert.deepEqual(inputConstraintChanges, [{ nodeId: '5', parameter: 'steps', keys: ['max'] }]);
  assert.equal(policy.verifyWorkflow(own, limits).authority, 'catalog-user-enabled');
  // Wrapped in functions, so that each call runs inside `assert.throws`. The id "toString" is a
  // name that plain objects inherit: a lookup that didn't ask for own keys would find a rule there
  // and fail with the hash error instead.
  const refused: [work: () => unknown, error: string][] = [
    [() => policy.verifyWorkflow(bundled, nodes(['FLOAT'])), 'comfy_frozen_input_constraint_drift'],
    [() => policy.verifyWorkflow({ ...bundled, source_sha256: 'x' }, limits), 'comfy_workflow_hash_drift'],
    [() => policy.verifyWorkflow({ ...own, agent_enabled: false }, limits), 'comfy_workflow_not_frozen'],
    [
      () => policy.verifyWorkflow({ ...own, id: 'toString', source: 'x' }, limits),
      'comfy_workflow_not_frozen',
    ],
    [() => policy.verifyWorkflow(own, { KSampler: {} }), 'comfy_frozen_node_type_missing'],
  ];
  for (const [work, message] of refused) assert.throws(work, { message });
  assert.throws(
    () => policy.verifyWorkflow(own, {}),
    (error) => /Install them first: KSampler, LoraLoader$/.test(messageFor(error, 'en')),
  );
  // `seed` has a slot but no value, `mood` a value but no slot: both are dropped.
  assert.deepEqual(policy.bindSemanticValues('bundled:picture', { prompt: 'a fox', seed: null, mood: 1 }), [
    { node_id: '2', parameter: 'text', value: 'a fox' },
  ]);
  assert.deepEqual(policy.bindSemanticValues('mine', { prompt: 'a fox' }), []);
});

test('a product may run the template that was reviewed for it', () => {
  const policy = open();
  const review = { sourceSha256: own.source_sha256, graphSha256: sha256(JSON.stringify(graph)) };
  const product = { ...own, source: 'catalog' };
  const withoutLora = { 5: graph[5] };
  // LoraLoader is not offered here, so the check passes only if the needed types are read from the
  // compiled graph. The review's digest still belongs to the whole catalogue graph.
  const { KSampler } = limits;
  const compiled = policy.verifyCompiledWorkflow(product, { KSampler }, withoutLora, review);
  assert.deepEqual(compiled.requiredNodeTypes, ['KSampler']);
  assert.equal(policy.verifyProductTemplate(product, review).authority, 'registered-product-configuration');
  const ofBundled = { ...review, sourceSha256: bundled.source_sha256 };
  assert.equal(policy.verifyProductTemplate(bundled, ofBundled).authority, 'bundled-frozen');
  assert.throws(() => policy.verifyProductTemplate({ ...product, graph: {} }, review), {
    message: 'comfy_product_template_review_invalid',
  });
});

test('rules that would open ComfyUI are none', () => {
  // `JSON.stringify` drops a key that is undefined, so the second change makes a manifest without
  // `workflows`.
  for (const change of [{ allowOnlineUpdate: true }, { workflows: undefined }, { providerKind: 'x' }]) {
    assert.throws(() => open({ ...shipped, ...change }), { message: 'comfy_frozen_manifest_invalid' });
  }
  assert.throws(() => open({ ...shipped, origin: 'http://10.0.0.1' }), /comfy_origin_non_loopback_forbidden/);
  rmSync(manifestFile);
  const { manifest, descriptor } = createFrozenComfyPolicy(folder, { manifestFile });
  assert.deepEqual([manifest.workflows, descriptor.updates], [{}, 'forbidden']);
});
