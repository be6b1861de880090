/*
 * Tests what a request may conclude from its recorded tool calls: whether one is still open,
 * whether a media order must not be repeated, and whether an earlier image edit can stand for a
 * new one. The runs are built by hand from start and result events, paired by call id and order.
 * An edit that was found is then held against a fresh reading of the canvas before it counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { isStillThere, settledImageEditCandidate } from './settled-edit.ts';
import { hasOpenCall, refusedRepeat } from './settled-results.ts';

const started = (callId: string, method: string, params: object = {}) => ({
  type: 'tool.started',
  detail: { callId, method, params },
});
const ended = (callId: string, method: string, status: string) => ({
  type: 'tool.result',
  detail: { callId, method, status },
});
/**
 * Only events and toolResults exist behind the cast, so a function that comes to read another
 * member of the run would find undefined here.
 */
const run = (events: readonly object[], toolResults: readonly object[]) =>
  ({ events, toolResults }) as unknown as AgentControllerRun;

test('a request that breaks off in the middle of a change has no known end', () => {
  const isRead = (method: string) => method === 'canvas.get';
  // The read "b" never gets a result in these cases. It must not keep the request open, since a
  // read changes nothing.
  const begun = [started('a', 'video.generate'), started('b', 'canvas.get')];
  const isOpen = (...events: object[]) => hasOpenCall(run(events, []), isRead);
  assert.ok(isOpen(...begun));
  // An unknown outcome leaves the call as open as no result at all; a failed one closes it.
  assert.ok(isOpen(...begun, ended('a', 'video.generate', 'outcome-unknown')));
  assert.ok(!isOpen(...begun, ended('a', 'video.generate', 'failed')));
  assert.ok(!isOpen(started('b', 'canvas.get')));
  // Some models count their calls anew in each reply.
  const earlier = [started('a', 'canvas.edit'), ended('a', 'canvas.edit', 'succeeded')];
  // "a" stands for two calls here. The success of the earlier edit must not close the later
  // video.generate.
  assert.ok(isOpen(...earlier, ...begun));
});

test('what may have been ordered is not ordered again, in whatever words', () => {
  const [onCard, elsewhere] = [{ sourceNodeId: 'card' }, { sourceNodeId: 'other' }];
  const [owl, fox] = [{ prompt: 'an owl' }, { prompt: 'a fox' }];
  // Each row is a first call, a second one and whether that is refused; the first ended with an
  // unknown outcome unless a status is given. For image.generate a new title or a missing card
  // doesn't make another order, but a different card does.
  const cases: [method: string, first: object, then: object, isRefused: boolean, status?: string][] = [
    ['video.generate', owl, owl, true],
    // Its user sees what it would be.
    ['video.generate', owl, fox, false],
    ['image.generate', owl, { ...owl, title: 'Owl' }, true],
    ['image.generate', onCard, owl, true],
    ['image.generate', onCard, elsewhere, false],
    ['image.generate', owl, owl, false, 'failed'],
    ['image.edit', { ...onCard, actionId: 'a' }, { ...onCard, actionId: 'b' }, false],
    ['video.edit', onCard, { ...onCard, validateOnly: true }, false],
  ];
  for (const [method, first, then, isRefused, status = 'outcome-unknown'] of cases) {
    const before = run([started('a', method, first), ended('a', method, status)], []);
    const code = refusedRepeat(before, { method, params: then })?.code;
    assert.equal(code, isRefused ? 'AGENT_MEDIA_OUTCOME_UNKNOWN' : undefined, JSON.stringify([method, then]));
  }
  // This failure reports output that can still be recovered. Unlike the plain failed row above, it
  // blocks even another prompt.
  const made = ended('a', 'image.generate', 'failed');
  Object.assign(made.detail, { data: { status: 'recoverable-output' } });
  const unfetched = run([started('a', 'image.generate', owl), made], []);
  assert.ok(refusedRepeat(unfetched, { method: 'image.generate', params: fox }));
});

test('the same edit of the same picture is found again, and counts while it is there', () => {
  const params = {
    actionId: 'image.flip',
    sourceNodeId: 'boat',
    expectedSourceAssetId: 'red',
    settings: {},
  };
  const data = {
    backend: 'native-runtime',
    status: 'succeeded',
    placedOnCanvas: true,
    nodeId: 'copy',
    assetId: 'mirrored',
    canonicalRevision: 5,
  };
  const settled = { callId: 'a', method: 'image.edit', status: 'succeeded', data };
  // The model counts its calls anew in each reply.
  const turned = { ...params, sourceNodeId: 'kite' };
  // Both edits use call id "a". Pairing by id alone could answer the kite's result for the boat,
  // so the order of events has to decide.
  const events = [
    started('a', 'image.edit', params),
    { type: 'tool.result', detail: settled },
    started('a', 'image.edit', turned),
    { type: 'tool.result', detail: { ...settled, data: { ...data, nodeId: 'kite-copy' } } },
  ];
  // toolResults is empty, so the edit can be found through the events alone.
  const before = run(events, []);
  const found = (members: object) =>
    settledImageEditCandidate(before, { method: 'image.edit', params: { ...params, ...members } });
  // The very object from the event is expected, not a copy.
  assert.equal(found({}), settled);
  // A single differing member is enough to find nothing, and so is a missing expected asset or a
  // call that only validates.
  for (const other of [
    { sourceNodeId: 'owl' },
    { expectedSourceAssetId: 'blue' },
    { expectedSourceAssetId: undefined },
    { settings: { sideways: true } },
    { validateOnly: true },
  ]) {
    assert.equal(found(other), undefined, JSON.stringify(other));
  }
  const card = (id: string, assetId: string) => ({ id, type: 'image', data: { assetId, available: true } });
  // Builds a reading of the canvas with the source card and the copy, where revision and assets
  // vary. The edit was settled at revision 5.
  const read = (revision: number, source: string, copy: string, status = 'succeeded') =>
    ({
      status,
      target: { projectId: 'film' },
      data: { projectId: 'film', revision, nodes: [card('boat', source), card('copy', copy)] },
    }) as unknown as ToolReceipt;
  const isThere = (receipt: ToolReceipt, projectId = 'film') =>
    isStillThere(settled, params, receipt, projectId);
  // The reading is of "film", but the request is said to belong to "other": that throws before
  // anything is concluded about the cards.
  assert.throws(() => isThere(read(5, 'red', 'mirrored'), 'other'), {
    code: 'MEDIA_SETTLED_READBACK_IDENTITY_INVALID',
  });
  assert.equal(isThere(read(5, 'red', 'mirrored')), true);
  // A copy that now shows another picture is a plain false. The cases after it throw instead: a
  // changed source, a reading at revision 4, older than the edit's 5, and a reading that failed.
  assert.equal(isThere(read(6, 'red', 'other')), false);
  assert.throws(() => isThere(read(6, 'blue', 'mirrored')), { code: 'MEDIA_SOURCE_ASSET_MISMATCH' });
  assert.throws(() => isThere(read(4, 'red', 'mirrored')), { code: 'MEDIA_SETTLED_READBACK_STALE' });
  assert.throws(() => isThere(read(5, 'red', 'mirrored', 'failed')), {
    code: 'MEDIA_SETTLED_READBACK_UNAVAILABLE',
  });
});
