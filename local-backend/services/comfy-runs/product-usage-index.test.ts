// Menus offer a product with the settings that last worked. A crash at any point must not make them tell something else.
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import { latestProductUses } from '../../../config/contracts/models/model-product-usage.ts';
import { exampleRegistry } from '../../../config/contracts/models/registry/example-registry.ts';
import { createComfyRunRepository } from './run-repository.ts';

/**
 * The repository gets a folder of its own, as the test also writes broken files into it.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-uses-'));
after(() => rmSync(folder, { recursive: true, force: true }));
const registry = exampleRegistry() as unknown as ModelProductConfiguration;
const projectId = 'film';
const FILE = {
  nodeId: '9',
  kind: 'images',
  filename: '',
  subfolder: '',
  type: 'output',
  mediaType: 'image',
} as const;

/**
 * The digit sets the id, the times and the strength: run(2) was created at 2 with a strength of
 * 0.2. So the strength in an answer tells which run it came from. The changes come last and
 * replace any of this.
 */
function run(digit: number, changes: object = {}): ComfyRunReceipt {
  const runId = `00000000-0000-4000-8000-00000000000${digit}`;
  const snapshot = {
    productId: 'painter',
    primaryArtifactId: 'painter-weight',
    executionProfileId: 'graph',
    loras: [{ id: 'ink-style', artifactId: 'ink', strengths: { strength: digit / 10 } }],
  };
  return {
    schemaVersion: 1,
    runId,
    projectId,
    status: 'running',
    outputs: [],
    createdAt: digit,
    updatedAt: digit,
    productExecutionSnapshot: snapshot,
    ...changes,
  };
}
const success = (completedAt: number) => ({
  status: 'succeeded' as const,
  completedAt,
  outputs: [{ ...FILE, filename: 'fox.png' }],
});

test('the last use of a product is known at once, and after a crash', async () => {
  const runs = createComfyRunRepository(folder);
  // Shortens the answer to whether all runs could be read, and for each use its strength and
  // whether it is proven to be the latest.
  const last = async () => {
    const { uses, complete } = await runs.recentProductUses(registry);
    return [complete, uses.map(({ loras, provenLatest }) => [loras[0]?.strengths.strength, provenLatest])];
  };
  assert.deepEqual(await last(), [true, []]);
  const ended = (digit: number, at: number) =>
    runs.update(projectId, run(digit).runId, (stored) => ({ ...stored, ...success(at) }));
  for (const digit of [1, 2]) await runs.create(projectId, run(digit));
  await ended(1, 100);
  await ended(2, 200);
  // Both runs used the same product, so one use is left, that of the run which ended later.
  assert.deepEqual(await last(), [true, [[0.2, true]]]);

  const index = join(folder, '.quillion', 'comfy-runs', '.product-usage-index.json');
  // Only the first "index" is replaced, which gives ".product-usage-pending.json" beside the
  // index.
  const pending = index.replace('index', 'pending');
  const before = readFileSync(index, 'utf8');
  // The run had succeeded before, so this update changes nothing about its use. The index must
  // stay the same to the byte, and no announcement may be left over.
  await runs.update(projectId, run(2).runId, (stored) => ({ ...stored, materializedOutputs: [] }));
  assert.equal(readFileSync(index, 'utf8'), before, 'what is settled later is no new use');
  assert.ok(!existsSync(pending));

  // A process that died after it had announced a use: the index may be old, the runs themselves tell.
  const announced = { ...JSON.parse(before).references[0], runId: run(3).runId, completedAt: 300 };
  // Announces that run 3 ended at 300, although the run isn't even stored yet.
  writeFileSync(pending, JSON.stringify({ schemaVersion: 1, references: [announced] }));
  await runs.create(projectId, run(3));
  // Run 3 is stored but still running, so the use of run 2 is given. It isn't called the latest
  // while the announcement is open.
  assert.deepEqual(await last(), [true, [[0.2, undefined]]]);
  await ended(3, 300);
  // Now that the announced run has really ended, its strength of 0.3 is the proven one.
  assert.deepEqual(await last(), [true, [[0.3, true]]]);

  // A file that can't be parsed makes the answer incomplete, but doesn't take away the use that is
  // known.
  writeFileSync(join(folder, '.quillion', 'comfy-runs', projectId, `${run(4).runId}.json`), '{');
  assert.deepEqual(await last(), [false, [[0.3, true]]]);
  runs.dispose();
});

test('a use that the registry can’t repeat is none', () => {
  const { loras, ...snapshot } = run(1).productExecutionSnapshot as { loras: object[] };
  const [lora] = loras;
  // Counts the uses found for one successful run with these styles: 1 if it can be repeated, 0 if
  // not.
  const used = (...applied: object[]) =>
    latestProductUses(registry, [
      run(1, { ...success(5), productExecutionSnapshot: { ...snapshot, loras: applied } }),
    ]).length;
  assert.equal(used(lora!), 1);
  // A run without any style is a use as well.
  assert.equal(used(), 1);
  // Each change spoils one thing in an otherwise good style: switched off, not known, its strength
  // missing, another value for it, or one strength too many.
  for (const wrong of [
    { enabled: false },
    { id: 'unknown' },
    { strengths: {} },
    { strengths: { strength: 3 } },
    { strengths: { strength: 1, other: 1 } },
  ]) {
    assert.equal(used({ ...lora, ...wrong }), 0, JSON.stringify(wrong));
  }
  // The same style twice is refused, though each alone would pass.
  assert.equal(used(lora!, lora!), 0);
  // Success alone isn't enough: here the output lacks the file name that success() gives it.
  assert.deepEqual(latestProductUses(registry, [run(1, { ...success(5), outputs: [FILE] })]), []);
});

test('the product of an old run is read off its graph', () => {
  // Tells where in the graph the product's settings stand: the weight in "name" of node 1, and
  // styles in nodes of class Lora, with their strength in "amount".
  const binding = {
    workflowId: 'bundled:fox',
    sourceSha256: 'a',
    artifactBindings: [{ role: 'primary', node_id: '1', class_type: 'Loader', parameter: 'name' }],
    parameterBindings: [{ controlId: 'steps', node_id: '9', class_type: 'Sampler' }],
    loraSlot: {
      class_type: 'Lora',
      fileParameter: 'file',
      streams: [{ input: 'model', output: 0 }],
      strengthBindings: [{ controlId: 'strength', parameter: 'amount' }],
    },
  };
  const old = {
    ...registry,
    executionProfiles: [{ ...registry.executionProfiles[0]!, templateBindings: { picture: binding } }],
  } as ModelProductConfiguration;
  // The same node is needed twice: in the graph that ran and, with its value as reviewed, in the
  // workflow to compare it with.
  const shift = (shift: number, from: string) => ({
    class_type: 'Shift',
    inputs: { shift, model: [from, 0] },
  });
  // The model goes from 1 through 2 and 3 to 9. Node 2 is the style, put in between the loader and
  // node 3.
  const graph = (amount: number) => ({
    1: { class_type: 'Loader', inputs: { name: 'painter-weight.safetensors' } },
    2: { class_type: 'Lora', inputs: { file: 'ink.safetensors', amount: 0.5, model: ['1', 0] } },
    3: shift(amount, '2'),
    9: { class_type: 'Sampler', inputs: { model: ['3', 0] } },
  });
  // Without a snapshot of the product, only the graph, the workflow's id and its hash are left to
  // go by. In the reviewed workflow node 3 follows the loader directly; that it follows the style
  // here must not count as a difference.
  const uses = (amount: number) =>
    latestProductUses(
      old,
      [
        run(1, {
          ...success(5),
          productExecutionSnapshot: undefined,
          executionSnapshot: graph(amount),
          workflowId: 'bundled:fox',
          sourceSha256: 'a',
        }),
      ],
      { 'bundled:fox': { 3: shift(1, '1') } },
    );
  // The file name in node 1 leads to the painter, and the amount of 0.5 in node 2 comes back as
  // the strength of the style.
  assert.deepEqual(
    uses(1).map(({ productId, loras }) => [productId, loras]),
    [['painter', [{ id: 'ink-style', strengths: { strength: 0.5 } }]]],
  );
  // With a shift of 2 where the workflow has 1, the product's settings alone wouldn't give this
  // run again, so it is no use.
  assert.deepEqual(uses(2), [], 'a node that the reviewed workflow has set otherwise');
});
