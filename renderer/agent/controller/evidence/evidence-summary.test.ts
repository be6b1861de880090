/*
 * Checks what a verifier is told of a request's receipts, and when a reply about media may stand.
 * Small made-up receipts go through the summary, the scope block and the final verdict, and the
 * tests look mostly at indexes. Those indexes are places in the full list of receipts, so they
 * have to survive grouping, filtering and cutting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { currentMediaOutputs, receiptDataPreview, verifierEvidenceSummary } from './evidence-summary.ts';
import { executionScopeBlock } from './execution-scope.ts';
import { blockedVerdictInstruction, undeliveredMediaReceipts } from './final-verdict.ts';

/**
 * The id is built from method and status, so two successes of one method share it. The test about
 * models that count anew relies on that.
 */
const receipt = (method: string, status = 'succeeded', data: object = {}): ControllerToolResult => ({
  ...{ callId: `${method} ${status}`, method, status, data },
  target: { projectId: 'film' },
  ...(status === 'failed' && { error: { code: 'BROKEN', message: 'It broke.' } }),
});
const inspected = (assetId: string) => receipt('media.inspect', 'succeeded', { asset: { assetId } });
const placed = { status: 'succeeded', placedOnCanvas: true, nodeId: 'card', canonicalRevision: 3 };
/**
 * Shows the asset `song` on the card where `placed` put it, at revision 4, after the 3 of the
 * placement.
 */
const shown = {
  projectId: 'film',
  revision: 4,
  nodes: [{ id: 'card', data: { assetId: 'song', status: 'ready' } }],
};

test('who checks sees the newest word of each authority, and what went wrong and stayed so', () => {
  const receipts = [
    receipt('canvas.get', 'succeeded', { nodes: [] }),
    inspected('boat'),
    receipt('image.edit', 'failed'),
    inspected('car'),
    receipt('image.edit'),
    receipt('canvas.get', 'succeeded', { nodes: [] }),
    receipt('image.edit', 'failed'),
  ];
  const { calls, latestAuthority, unresolvedFailures, audioCompletionEvidence } =
    verifierEvidenceSummary(receipts);
  const indexes = (entries: unknown) => (entries as { index: number }[]).map(({ index }) => index);
  // A later receipt replaces the earlier one but keeps its place in the map: the canvas read at 5
  // stands where 0 was, and the edit at 6 where 2 was. Each inspected asset keeps an entry of its
  // own.
  assert.deepEqual(indexes(latestAuthority), [5, 1, 6, 3]);
  // The failure at 2 was made good by the success at 4; the one at 6 has nothing after it.
  assert.deepEqual(indexes(unresolvedFailures), [6]);
  // What remains once 5, 1, 6 and 3 are told as the latest.
  assert.deepEqual(indexes(calls), [0, 2, 4]);
  assert.equal((calls as { errorCode?: string }[])[1]!.errorCode, 'BROKEN');
  // An empty list is left out altogether, so the member is absent and not `[]`.
  assert.equal(audioCompletionEvidence, undefined);
  const song = receipt('audio.generate', 'succeeded', { ...placed, assetId: 'song' });
  const sung = verifierEvidenceSummary([song, receipt('canvas.get', 'succeeded', shown)]);
  const [{ generationIndex, matchingCanvasReadIndexes }] = sung.audioCompletionEvidence as [
    { generationIndex: number; matchingCanvasReadIndexes: number[] },
  ];
  assert.deepEqual([generationIndex, matchingCanvasReadIndexes], [0, [1]]);
});

test('what was made stands beside what it was asked for, also where a model counts its calls anew', () => {
  const made = ['boat', 'kite'].map((assetId) => ({ ...receipt('image.edit', 'succeeded', { assetId }) }));
  // Both calls carry the same id, so only the asset in each result can tell which parameters
  // belong to which.
  const events = made.flatMap((detail, at) => {
    const { callId, method } = detail;
    const begun = { callId, method, params: { expectedSourceAssetId: `source-${at}` } };
    return [
      { type: 'tool.started', detail: begun },
      { type: 'tool.result', detail },
    ];
  }) as unknown as AgentControllerRun['events'];
  const asked = currentMediaOutputs(made, events).map(({ expectedSourceAssetId }) => expectedSourceAssetId);
  assert.deepEqual(asked, ['source-0', 'source-1']);
});

test('a read of some cards proves nothing of the others', () => {
  const nodes = [{ id: 'a', type: 'text', data: { title: 'Spring', secretNotes: 'x' } }];
  const part = receiptDataPreview('canvas.get', { partial: true, nodes, edges: [], missingNodeIds: ['b'] });
  const { edgeScope, factScope, nodes: told } = part as Record<string, never>;
  assert.equal(edgeScope, 'between-selected-nodes');
  assert.match(JSON.stringify(factScope), /absence of edges outside/);
  // The title is lifted out of `data`, and a member that isn't on the list, such as `secretNotes`,
  // stays behind.
  assert.deepEqual(told, [{ id: 'a', type: 'text', title: 'Spring' }]);
  // Without a list of edges nothing may be concluded about them, which differs from a list that is
  // empty.
  assert.equal(
    (receiptDataPreview('canvas.get', { nodes }) as { edgeScope: string }).edgeScope,
    'not-returned',
  );
});

test('a long request tells its newest calls under their own places', () => {
  const toolResults = Array.from({ length: 100 }, () => receipt('canvas.get'));
  const run = { requestId: 'r', toolResults, events: [], userText: 'Go' } as unknown as AgentControllerRun;
  const [head, scope] = executionScopeBlock(run).split('\n');
  assert.equal(head, '[Current controller execution scope]');
  const { totalReceipts, calls } = JSON.parse(scope!);
  // Of 100 receipts the last 64 are shown, so the first of them keeps its index 36 and isn't
  // counted from 0.
  assert.deepEqual([totalReceipts, calls.length, calls[0].index], [100, 64, 36]);
  const atWork = {
    ...run,
    stage: 'executor' as const,
    toolResults: [...toolResults, receipt('image.edit', 'failed')],
  };
  const told = JSON.parse(executionScopeBlock(atWork).split('\n')[1]!);
  // At the executor stage the 100 successes shrink to a count, and the one failure is listed under
  // its index 100.
  assert.deepEqual([told.succeeded, told.calls.length, told.calls[0].index], [{ 'canvas.get': 100 }, 1, 100]);
});

test('media need an answer in words, and a read that shows them', () => {
  const made = receipt('video.generate', 'succeeded', { ...placed, assetId: 'song' });
  // Gives the number of undelivered receipts, or the message of the error, so that both outcomes
  // can be compared in one line.
  const codeOf = (reply: string) => {
    try {
      return undeliveredMediaReceipts(reply, [made], 'film').length;
    } catch (error) {
      return (error as Error).message;
    }
  };
  assert.match(String(codeOf(' ')), /AGENT_PROVIDER_EMPTY_RESPONSE/);
  // A bare status object or a copied receipt isn't an answer in words, even though it isn't empty.
  for (const echo of ['{"status":"succeeded"}', 'video.generate : {"assetId":"song"}'])
    assert.match(String(codeOf(echo)), /AGENT_MEDIA_FINAL_NOT_PROSE/);
  assert.equal(codeOf('Here it is.'), 1);
  // Where no medium was made, even an empty reply passes.
  assert.deepEqual(undeliveredMediaReceipts('', [receipt('canvas.get')], 'film'), []);
  const read = receipt('canvas.get', 'succeeded', shown);
  // The later canvas read shows the asset on its card, so nothing is left undelivered.
  assert.deepEqual(undeliveredMediaReceipts('Here it is.', [made, read], 'film'), []);

  // The three cases are an open failure, a result that is proved, and a read with no generation
  // behind it.
  const told = (receipts: ControllerToolResult[]) =>
    blockedVerdictInstruction(receipts, { artifact: 'video.generate', projectId: 'film' });
  assert.match(told([receipt('canvas.edit', 'failed')]), /acknowledgement of every actual unresolved/);
  assert.match(told([made, read]), /already has a proved result/);
  assert.match(told([read]), /use the repair form/);
});
