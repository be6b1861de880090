/*
 * Checks what outcomeOfOrder makes of runs and ledger entries for one order to the node card. The
 * order is of time 100, and runs and imports are varied around it: too early, for another card,
 * still going, failed or doubled. The helper outcome feeds them through a test backend and
 * shortens a step to its state and history reference, while 'under-way' and undefined come back as
 * they are.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import type { LedgerEntry } from '../../../config/contracts/project-answers.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { outcomeOfOrder } from './ordered-media.ts';

const ORDER = { actionId: 'a1', projectId: 'film', method: 'video.generate', params: {}, createdAt: 100 };
/**
 * The first entry names the action but no media node, so the search has to go on to the second to
 * learn that the card is meant.
 */
const ENTRIES = [
  { id: 3, action: 'agent.run.upsert', createdAt: 101, payload: { requestId: 'a1', actionId: 'a1' } },
  { id: 2, action: 'agent.canvas.edit', createdAt: 101, payload: { actionId: 'a1', mediaNodeId: 'card' } },
] as LedgerEntry[];
const OUTPUT = {
  assetId: 'fox',
  nodeId: 'card',
  mediaUrl: 'u',
  outputPath: 'fox.mp4',
  mediaType: 'video',
  revision: 9,
  ledgerId: 8,
  historyRef: 'project-ledger:8',
};
const run = (members: object) => ({
  runId: 'r1',
  promptId: 'p1',
  sourceNodeId: 'card',
  createdAt: 102,
  status: 'succeeded',
  outputs: [{ mediaType: 'video' }],
  ...members,
});

const arrival = (runId: string, createdAt = 103) =>
  ({
    id: 8,
    revision: 9,
    action: 'asset.import.batch',
    createdAt,
    payload: { runId, promptId: 'p1', placements: [{ nodeId: 'card', assetId: 'fox' }] },
  }) as unknown as LedgerEntry;

async function outcome(runs: readonly object[], more: readonly LedgerEntry[] = []) {
  const backend = testBackend({
    comfyRunList: async () => ({ runs }),
    // With no nodes in the document, an order without a run or an import can't be under way and
    // ends as undefined.
    projectOpen: async () => ({ document: { nodes: [] } }),
  });
  const found = await outcomeOfOrder(backend, ORDER as unknown as AgentAction, [...more, ...ENTRIES]);
  return typeof found === 'object' ? [found.canonicalState, found.surfaceHistoryRef] : found;
}

test('an order finds its own film, and no other one', async () => {
  const landed = run({ materializedOutputs: [OUTPUT] });
  const cases: [runs: readonly object[], found: unknown][] = [
    [[landed], ['completed', 'project-ledger:8']],
    [[run({ status: 'running' })], 'under-way'],
    // The workspace brings it in at once.
    [[run({})], 'under-way'],
    [[run({ status: 'failed', error: 'Out of memory' })], ['failed', undefined]],
    [[run({ outputUnavailable: 'gone' })], undefined],
    [[landed, run({ status: 'running' })], undefined],
    [[run({ createdAt: 99, materializedOutputs: [OUTPUT] })], undefined],
    [[run({ sourceNodeId: 'other', materializedOutputs: [OUTPUT] })], undefined],
    [[], undefined],
  ];
  for (const [runs, found] of cases) assert.deepEqual(await outcome(runs), found, JSON.stringify(runs));
});

test('what a run brought onto the canvas is no second film beside that run', async () => {
  const landed = run({ materializedOutputs: [OUTPUT] });
  assert.deepEqual(await outcome([landed], [arrival('r1')]), ['completed', 'project-ledger:8']);
  // Settled in part, when the window closed.
  assert.equal(await outcome([run({})], [arrival('r1')]), 'under-way');
  // Run r0 began at 99, before the order, so it's no candidate. Its import at 103 would be one by
  // its time and has to be left out because r0 is in the list.
  const earlier = run({ runId: 'r0', createdAt: 99, materializedOutputs: [OUTPUT] });
  assert.deepEqual(await outcome([earlier, landed], [arrival('r0')]), ['completed', 'project-ledger:8']);
  // This import names no listed run, so it stands beside r1 as a second candidate, and two leave
  // the outcome open.
  assert.equal(await outcome([landed], [arrival('of another service')]), undefined);
});
