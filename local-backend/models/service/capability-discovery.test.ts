/*
 * Checks where control discovery takes a model's abilities from, when it remembers them and how it
 * refuses. `setUp` gives each case a temporary model file, a validated manifest and a function in
 * place of the worker, which counts its calls and gives an answer that the test can swap. The
 * counts show whether an answer was remembered, and the `source` field tells whose declaration was
 * used.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { createApplicationResourceLayout } from '../../runtime/application-resources.ts';
import { validateAdapterManifest } from '../adapters/adapter-manifest.ts';
import { createAdapterResources } from '../adapters/adapter-resources.ts';
import type { InferenceResponse } from '../workers/inference-protocol.ts';
import { createControlDiscovery } from './capability-discovery.ts';

const APPLICATION = join(import.meta.dirname, '../../..');
const TOLD = { metadataOnly: true, capabilities: { promptMaxLength: 200 } };

function setUp(t: TestContext, capabilities?: object) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-describe-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const model = { id: 'painter', filePath: join(folder, 'painter.safetensors') };
  writeFileSync(model.filePath, 'weights');
  const resources = createAdapterResources(createApplicationResourceLayout(APPLICATION));
  const manifest = {
    $schema: 'fabrio.model-adapter.v1',
    id: 'painter',
    family: 'painters',
    kind: 'image',
    capabilities,
    formats: ['safetensors'],
    operations: ['generate'],
    match: { filePatterns: ['painter*'] },
    runtime: { transport: 'stdio-json', command: '/usr/bin/python3', args: [] },
  };
  const adapter = validateAdapterManifest(manifest, resources.workerRoot);
  let answer: JsonObject = TOLD;
  let asked = 0;
  // The answer is spread after `ok: true`, so a case can turn it into a failure by giving its own
  // `ok`.
  const discover = createControlDiscovery(resources, async () => {
    asked += 1;
    return { ok: true, ...answer } as unknown as InferenceResponse;
  });
  return {
    folder,
    asked: () => asked,
    describe: (options = {}) => discover(model, adapter, options),
    answerWith(next: JsonObject) {
      answer = next;
    },
  };
}

test('a worker tells once what its model can do, until a file beside the model changes', async (t) => {
  const { describe, asked, folder } = setUp(t);
  assert.deepEqual((await describe({ discoverMissing: false })).declaration, undefined);
  // Both calls start before either has an answer. They must share one question and receive the
  // very same object, hence the count of 1.
  const [one, other] = await Promise.all([describe(), describe()]);
  assert.deepEqual([one.declaration, one.source], [TOLD.capabilities, 'runtime-metadata']);
  assert.equal(other, one);
  assert.equal(asked(), 1);
  writeFileSync(join(folder, 'config.json'), '{}');
  await describe();
  assert.equal(asked(), 2);
});

test('what the manifest declares serves while the worker tells nothing, unless it leaves that to the worker', async (t) => {
  const silent = { ok: true, capabilities: TOLD.capabilities };
  const declared = setUp(t, { promptMaxLength: 100 });
  declared.answerWith(silent);
  // Falling back to the manifest isn't remembered: the second call asks the worker again, so one
  // that starts to tell later is heard.
  for (const asked of [1, 2]) {
    const { declaration, source } = await declared.describe();
    assert.deepEqual([declaration, source], [{ promptMaxLength: 100 }, 'adapter-manifest']);
    assert.equal(declared.asked(), asked);
  }
  const left = setUp(t, { discovery: 'metadata' });
  // With `discovery: 'metadata'` the manifest offers nothing to fall back on. An answer without
  // `metadataOnly`, a failed one and one with a negative length are each refused, and the worker's
  // own code is passed along.
  const refusals: [JsonObject, { message: string; code?: string }][] = [
    [silent, { message: 'MEDIA_CAPABILITY_DISCOVERY_UNCONFIRMED' }],
    [
      { ok: false, code: 'TORCH_MISSING:cuda' },
      { message: 'MEDIA_CAPABILITY_DISCOVERY_UNCONFIRMED', code: 'TORCH_MISSING:cuda' },
    ],
    [{ ...TOLD, capabilities: { promptMaxLength: -1 } }, { message: 'MEDIA_CONTROL_CAPABILITIES_INVALID' }],
  ];
  for (const [answer, refusal] of refusals) {
    left.answerWith(answer);
    // Rejects even though `discoverMissing` is false: a manifest that leaves its abilities to the
    // worker has the worker asked regardless.
    await assert.rejects(left.describe({ discoverMissing: false }), refusal);
  }
});
