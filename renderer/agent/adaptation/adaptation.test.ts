/*
 * Checks what the workspace accepts as proof after an agent has worked on a model, and how
 * settings find their way back. The two fixtures, a readback and a request, match each other
 * completely; each case lays one change over them, so a wrong verdict points to that change. Tool
 * results come from one builder that puts a host receipt into them, and from these results the
 * adapter and the restore are judged. A backend that records its calls shows whether settings were
 * touched at all.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelRepairIdentity } from '../../../config/contracts/agents/adaptation-identity.ts';
import type { ControllerToolResult } from '../../../config/contracts/agents/controller-runs.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { isModelAdaptationVerified, lastRegisteredAdapterId, type ProvenRequest } from './proof.ts';
import type { ProductAdaptationReadback } from './readback.ts';
import { readRepairHistoryToolResults, restoreRepairCheckpoint } from './repair-checkpoint.ts';

/**
 * As long as a SHA-256 in hex. The same value fills each digest below, so a case breaks the match
 * by replacing just one of them.
 */
const DIGEST = 'a'.repeat(64);
/**
 * This passes as it stands, although runtimeVerified is false: a model counts as ready without
 * having been run.
 */
const read: ProductAdaptationReadback = {
  productId: 'painter',
  kind: 'image',
  primaryArtifactId: 'weight',
  primaryModelIds: ['one', 'two'],
  configurationStatus: 'valid',
  configurationDigest: DIGEST,
  productStatus: 'indexed',
  primaryStatus: 'indexed',
  dependencyStatuses: ['indexed'],
  weightStatuses: ['matched'],
  modeIds: ['text'],
  executionProfileId: 'graph',
  adapterId: 'comfy-template',
  capabilitySource: 'model-product-configuration',
  runtimeVerified: false,
  compiledProductId: 'painter',
  compiledModeId: 'text',
  compiledConfigurationDigest: DIGEST,
  executionDigest: DIGEST,
};
/**
 * The model ids are in the opposite order to those of the readback. The first case still passes,
 * so their order doesn't count.
 */
const request: ProvenRequest = {
  modelId: 'painter',
  productId: 'painter',
  kind: 'image',
  selection: { productId: 'painter', modeId: 'text', parameters: {}, loras: [] },
  repairPrimary: { artifactId: 'weight', modelIds: ['two', 'one'] },
  reason: 'configuration-error',
};

test('only what was read back whole makes a model ready', () => {
  // The literal 4 fits the intent below, where steps is 4 and width is 512. Both fields need one
  // proof each: a second one for width fails, and so does 640 in place of 512.
  const proof = { field: 'steps', value: 4, controlId: 'steps', consumption: 'literal' };
  const intent = { diagnostic: { code: 'x', parameterIntent: { steps: 4, width: 512 } } };
  const width = { ...proof, field: 'width', value: 512 };
  // The second entry is spread over the readback, the third over the request.
  const cases: [isReady: boolean, read: object, request?: object][] = [
    [true, {}],
    [false, { dependencyStatuses: ['indexed', 'missing'] }],
    [false, { weightStatuses: ['unverified'] }],
    [false, { compiledConfigurationDigest: 'b'.repeat(64) }],
    [false, { compiledModeId: 'other' }],
    [false, { primaryModelIds: ['one'] }],
    [false, { configurationStatus: 'stale' }],
    [true, { parameterProof: [proof, width] }, intent],
    [false, { parameterProof: [proof, width, width] }, intent],
    [false, { parameterProof: [proof, { ...width, value: 640 }] }, intent],
  ];
  for (const [isReady, change, asked] of cases) {
    const found = isModelAdaptationVerified({ ...request, ...asked }, undefined, { ...read, ...change });
    assert.equal(found, isReady, JSON.stringify([change, asked]));
  }
  const nodeFailure = { nodeId: 'n', operation: 'generate', phase: 'submitted', code: 'X' } as const;
  const repaired = { ...read, nodeRepairVerified: true, originalModelId: 'painter', nodeId: 'n' };
  // The same evidence for both phases: it settles a failure in preparation, but not one whose work
  // had been submitted already.
  const verified = (phase: 'submitted' | 'preparation') =>
    isModelAdaptationVerified({ ...request, nodeFailure: { ...nodeFailure, phase } }, undefined, {
      ...repaired,
      operation: 'generate',
    });
  assert.deepEqual([verified('preparation'), verified('submitted')], [true, false]);
});

/**
 * The receipt names action a1 whatever is passed, so another actionId makes result and receipt
 * disagree. It comes after the given data, which therefore can't replace it.
 */
const written = (method: string, data: object, actionId = 'a1'): ControllerToolResult => ({
  callId: 'c',
  method,
  status: 'succeeded',
  actionId,
  data: {
    ok: true,
    status: 'valid',
    ...data,
    hostReceipt: {
      type: 'host-authority',
      method,
      pluginId: 'model-adapters',
      acknowledged: true,
      invocationId: 'i',
      actionId: 'a1',
    },
  },
});

test('an adapter counts by the receipt of its registration', () => {
  const adapter = { id: 'mine', kind: 'video' };
  const own = written('model.adapter_register', { adapter });
  assert.equal(lastRegisteredAdapterId([own], 'video'), 'mine');
  assert.equal(lastRegisteredAdapterId([own], 'image'), undefined);
  // No kind is asked for here, so only the disagreement between a2 and a1 can rule the adapter
  // out.
  assert.equal(lastRegisteredAdapterId([written('model.adapter_register', { adapter }, 'a2')]), undefined);
});

test('settings go back only from the state that the agent has left', async () => {
  const checkpoint = { historyRef: 'before', revision: 1, sourceDigest: DIGEST };
  const asked: object[] = [];
  const backend = (answer: object) =>
    testBackend({
      async modelProductConfigure(change: object) {
        asked.push(change);
        return answer;
      },
    });
  // Revision 5 is what the agent has left; the checkpoint was taken at revision 1. The restore has
  // to expect 5, or a change made by somebody else in between would go unnoticed.
  const write = written('model.product_configure', { revision: 5, sourceDigest: DIGEST });
  const restored = (results: ControllerToolResult[], answer: object = { ok: true, status: 'valid' }) =>
    restoreRepairCheckpoint(backend(answer), checkpoint, results);
  assert.deepEqual(await restored([]), { restored: false, conflict: false });
  // Without a write by the agent there is nothing to take back, and the backend isn't even asked.
  assert.deepEqual(asked, []);
  assert.deepEqual(await restored([write]), { restored: true, conflict: false });
  assert.deepEqual(asked, [{ restoreHistoryRef: 'before', expectedRevision: 5, expectedDigest: DIGEST }]);
  assert.deepEqual(await restored([write], { ok: false }), { restored: false, conflict: true });
  const own = written('model.product_restore', { restoredFrom: 'before' });
  // The agent has gone back to the same history entry itself, so this counts as restored even
  // where the backend would refuse.
  assert.deepEqual(await restored([write, own], { ok: false }), { restored: true, conflict: false });
});

test('a history that can’t be read whole is none', async () => {
  const identity = { projectId: 'p', productId: 'painter', repairRunIds: Array(7).fill('adapt_1') };
  const read = readRepairHistoryToolResults(
    { projectAgentRun: async () => null },
    identity as unknown as ModelRepairIdentity,
  );
  // It has to reject: an empty list would look like an agent that has changed nothing.
  await assert.rejects(read, { code: 'MODEL_AUTO_ADAPTATION_HISTORY_UNCONFIRMED' });
});
