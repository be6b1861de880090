/*
 * Takes one batch of edits to a sound clip of nine seconds from the request to the stored answer,
 * and then checks that answer by doing the edit again. `edit` calls executeClipProjectEdit with a
 * request that succeeds, and each case replaces one part of it to bring about one outcome. The
 * analyser and the store are functions made here, so a test can see what they were given or make
 * them answer wrongly. The last test feeds an answer and its silence evidence to the verifiers,
 * which compare them with a fresh run under the same seed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { verifySilenceEvidence, verifySurfaceEditAck } from './edit-acknowledgement.ts';
import { runClipEditBatch } from './edit-batch.ts';
import { type ClipEditCommitted, type ClipEditRequest, executeClipProjectEdit } from './project-edit.ts';
import type { SilenceAnalysisRequest } from './silence-cuts.ts';

/**
 * Shared by the edit and its repetition. Ids made along the way have to come out the same both
 * times, or the results would differ.
 */
const SEED = 'agent_5_abc';
const place = { position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
const speech = {
  ...{ id: 'speech', startTime: 0, duration: 9, speed: 1, cropStart: 0, cropEnd: 9 },
  audioUrl: 'file:///speech.wav',
};
const data = { ...defaultClipState(), tracks: { a1: [speech], t1: [] } };
const document: CanvasDocument = { nodes: [{ id: 'cut', type: 'clip_studio', ...place, data }], edges: [] };
/**
 * The order matters: the trim moves the start of the clip from 0 to 1, so the silence cut after it
 * has to listen to 1-9 and not to 0-9. The entries name their clip in two ways, and both must be
 * understood.
 */
const operations = [
  { type: 'trim_clip', clipId: 'speech', newStartSec: 1 },
  { type: 'cut_silences', trackItemId: 'speech' },
  { type: 'add_marker', atSec: 2 },
];
/**
 * Lies within the trimmed clip, and durationSec equals toSec - fromSec; the failing cases below
 * break one such rule at a time.
 */
const ranges = [{ fromSec: 3, toSec: 4, durationSec: 1 }];

/** It answers with what was asked, unless it is told otherwise. */
const analyser =
  (heard: SilenceAnalysisRequest[] = [], more: JsonObject = {}) =>
  async (request: SilenceAnalysisRequest) => {
    heard.push(request);
    const { videoUrl, thresholdDb, minSilenceSec, padSec } = request;
    // The settings are sent back as received because the edit compares them with its request.
    // `more` comes last, so that a case can falsify one of them.
    return { path: videoUrl.replace('file://', ''), thresholdDb, minSilenceSec, padSec, ranges, ...more };
  };
/**
 * Answers with a copy, so the stored data has to match by content and not by being the same
 * object.
 */
const stores = async (change: { data: JsonObject }): Promise<ClipEditCommitted> => ({
  ok: true,
  revision: 8,
  ledgerId: 3,
  data: structuredClone(change.data),
});
/**
 * `more` replaces whole parts of the request, while `params` is laid over the default parameters
 * one by one.
 */
const edit = (more: Partial<ClipEditRequest> = {}, params: JsonObject = {}) =>
  executeClipProjectEdit({
    document,
    nodeId: 'cut',
    params: { description: ' Cut ', operations, __timelineIdentitySeed: SEED, ...params },
    signal: new AbortController().signal,
    analyzeSilences: analyser(),
    commit: stores,
    ...more,
  });

test('an edit is stored once, with what its cuts rest on', async () => {
  const heard: SilenceAnalysisRequest[] = [];
  const changes: JsonObject[] = [];
  // Aborted from within the commit below: an edit that is already being stored must still be
  // reported as done.
  const giveUp = new AbortController();
  const { response, committedData } = await edit({
    signal: giveUp.signal,
    analyzeSilences: analyser(heard),
    async commit(change) {
      changes.push({ ...change });
      // It is done by then.
      giveUp.abort();
      return stores(change);
    },
  });
  // Start 1 and length 8 show that the trim came first. No operation names a threshold, so -40 is
  // what the edit fills in itself.
  assert.partialDeepStrictEqual(heard, [{ cropStart: 1, cropEnd: 9, duration: 8, thresholdDb: -40 }]);
  assert.partialDeepStrictEqual(changes, [
    { action: 'clip.project.edit', summary: 'Cut', payload: { operationCount: 3, nodeId: 'cut' } },
  ]);
  assert.partialDeepStrictEqual(response, {
    ok: true,
    data: { applied: 3, revision: 8, ledgerId: 3, historyRef: 'project-ledger:3' },
  });
  assert.deepEqual(committedData, changes[0]!.data);
});

test('whatever stands in the way is told by its code, and nothing is stored', async () => {
  // Answers in which something other than the request comes back: a threshold of -90, for
  // instance, was never asked for.
  const unheard = (more: JsonObject) => ({ analyzeSilences: analyser([], more) });
  // Puts a second range after the good one, which is why the faults name ranges[1]. 3.5-5 overlaps
  // 3-4, 5-6 claims to last 1.01 s, and 8-9.5 runs past the end of the clip at 9.
  const silent = (...others: JsonObject[]) => unheard({ ranges: [...ranges, ...others] });
  // The rejected analysis carries the text 'secret', and the expected message is the bare code:
  // what the analyser said must not reach the answer.
  const cases: [request: Partial<ClipEditRequest>, params: JsonObject, told: string][] = [
    [{}, { description: ' ' }, 'INVALID_PARAMS project.edit description is required'],
    [{}, { validateOnly: 1 }, 'INVALID_PARAMS project.edit validateOnly must be boolean'],
    [{ analyzeSilences: undefined }, {}, 'SILENCE_ANALYZER_UNAVAILABLE'],
    [{ analyzeSilences: () => Promise.reject(new Error('secret')) }, {}, 'SILENCE_ANALYSIS_FAILED'],
    [unheard({ thresholdDb: -90 }), {}, 'SILENCE_ANALYSIS_ACK_INVALID'],
    [silent({ fromSec: 3.5, toSec: 5, durationSec: 1.5 }), {}, 'SILENCE_ANALYSIS_ACK_INVALID: ranges[1]'],
    [silent({ fromSec: 5, toSec: 6, durationSec: 1.01 }), {}, 'SILENCE_ANALYSIS_ACK_INVALID: ranges[1]'],
    [silent({ fromSec: 8, toSec: 9.5, durationSec: 1.5 }), {}, 'SILENCE_ANALYSIS_ACK_INVALID: ranges[1]'],
    [
      { commit: undefined },
      {},
      'PROJECT_AUTHORITY_UNAVAILABLE timeline edit requires canonical project commit',
    ],
    [{ commit: async () => ({ ok: false, error: 'canvas_locked' }) }, {}, 'canvas_locked'],
  ];
  for (const [request, params, told] of cases) {
    // The commit here fails the test if it is reached. The request is spread after it, so the two
    // cases about committing can put their own in its place.
    const { error } = (await edit({ commit: () => assert.fail('stored'), ...request }, params)).response;
    const { code, message } = error!;
    // Some messages begin with their code already; the others get it put in front, so that one
    // column can hold both.
    assert.equal(message.startsWith(code) ? message : `${code} ${message}`, told);
  }
  // The store reports success but returns other data than it was given, which must not pass for a
  // stored edit.
  const altered = {
    commit: async (change: { data: JsonObject }) => ({ ...(await stores(change)), data: {} }),
  };
  assert.equal((await edit(altered)).response.error!.code, 'PROJECT_AUTHORITY_ACK_MISMATCH');
  // The first operation can be done and the second names a clip that is not there. The answer
  // carries the error and also the results, so the agent can read which step stopped the batch.
  const lost = { operations: [operations[1]!, { type: 'delete_clip', clipId: 'none' }] };
  const { error, data: result } = (await edit({}, lost)).response;
  assert.match(error!.message, /^SURFACE_EDIT_REJECTED: Batch stopped/);
  assert.equal(result!.results[1]!.detail, 'no clip is called none');
  const trial = { validateOnly: true };
  // A trial succeeds without listening to anything: the analyser would fail the test if it were
  // called.
  assert.ok((await edit({ analyzeSilences: () => assert.fail('heard') }, trial)).response.ok);
});

test('an answer counts only when the same edit comes to it once more', async () => {
  const { data: answer } = (await edit()).response;
  // The two fields with underscores are taken off before checking. The full answer is tried below
  // and refused for its unknown fields.
  const { __silenceEvidence: evidence, __authorityData: _, ...told } = answer as JsonObject;
  // Repeats the whole way: the evidence gives back the prepared operations, the batch runs on the
  // untouched document, and the answer is held against that result. `before` is the revision from
  // before the edit; 8 is newer than 7 and passes, while an answer with revision 7 is stale.
  const check = (given: unknown, before = 7) => {
    const prepared = verifySilenceEvidence(document, 'cut', operations, evidence, SEED);
    const { result } = runClipEditBatch(document, prepared, { identitySeed: SEED });
    return verifySurfaceEditAck(given, result, before);
  };
  assert.deepEqual(check(told), { revision: 8, ledgerId: 3, historyRef: 'project-ledger:3' });
  const { summary, results } = answer!;
  const [first, ...others] = results;
  const withFirst = (more: JsonObject) => ({ ...told, results: [{ ...first, ...more }, ...others] });
  // Each answer departs from the good one in a single place, so the message shows which check
  // caught it. A thousandth of a second in the summary is already too much.
  const answers: [given: unknown, fault: string][] = [
    [[], 'project.edit result must be a plain object'],
    [answer, 'project.edit result contains unknown fields'],
    [{ ...told, applied: 2 }, 'project.edit terminal counts do not match the approved batch'],
    [{ ...told, revision: 7 }, 'canonical revision is missing or stale'],
    [{ ...told, historyRef: 'project-ledger:4' }, 'canonical ledger/history evidence is invalid'],
    [{ ...told, nonUndoable: [] }, 'nonUndoable differs from the approved batch'],
    [{ ...told, summary: null }, 'summary is invalid'],
    [
      { ...told, summary: { ...summary, durationSec: summary.durationSec + 0.001 } },
      'summary differs from the approved canonical projection',
    ],
    [{ ...told, results: others }, 'results do not cover every operation'],
    [{ ...told, results: [null, ...others] }, 'results[0] is invalid'],
    [withFirst({ type: 'delete_clip' }), 'results[0] does not match the approved operation'],
    [withFirst({ mediaId: ' ' }), 'results[0].mediaId is invalid'],
    [withFirst({ affectedClipIds: 'speech' }), 'results[0].affectedClipIds is invalid'],
    [withFirst({ affectedClipIds: ['other'] }), 'results[0] differs from the approved canonical result'],
    [{ ...told, affectedClipIds: [] }, 'affectedClipIds differs from the approved canonical result'],
  ];
  for (const [given, fault] of answers) {
    assert.throws(() => check(given), { message: `INVALID_SURFACE_ACK: ${fault}` });
  }

  // What an editor of others calls "-片段 1" is its own matter.
  const odd = { ...speech, id: '-片段 1' };
  const timeline = { ...data, tracks: { a1: [odd] } };
  const card = { ...document, nodes: [{ ...document.nodes[0]!, data: timeline }] } as CanvasDocument;
  const cuts = Array.from({ length: 9 }, (_, index) => ({
    type: 'delete_range',
    fromSec: index,
    toSec: index + 0.5,
  }));
  const { result } = runClipEditBatch(card, cuts, { identitySeed: SEED });
  // The answer is built from the very result it is compared with, so only a rule about its form,
  // such as one on ids, could refuse it.
  assert.ok(
    verifySurfaceEditAck({ ...result, revision: 8, ledgerId: 3, historyRef: told.historyRef }, result, 7),
  );
  // However often a clip is cut in one batch, the ids must not grow past 120 characters.
  assert.ok(result.affectedClipIds.every((id) => id.length <= 120));

  // There is one entry because only the second operation is a silence cut; its index is therefore
  // 1.
  const [entry] = evidence as [JsonObject];
  // The entry with cropStart 0 describes the clip before the trim, and so counts as another
  // source. A second copy of a good entry is refused as well, since no operation is left for it.
  const evidences: [given: unknown, fault: string][] = [
    [undefined, 'silence evidence must be an array'],
    [[], 'silence evidence[0] does not match operation 1'],
    [[{ ...entry, index: 0 }], 'silence evidence[0] does not match operation 1'],
    [[{ ...entry, cropStart: 0 }], 'silence evidence[0] targets another source'],
    [[{ ...entry, padSec: 1 }], 'silence evidence[0] does not match the requested analysis'],
    [[entry, entry], 'silence evidence contains extra entries'],
  ];
  for (const [given, fault] of evidences) {
    assert.throws(() => verifySilenceEvidence(document, 'cut', operations, given, SEED), {
      message: `INVALID_SURFACE_ACK: ${fault}`,
    });
  }
  // No silence is cut here, so the empty evidence is in order. It still throws, because verifying
  // means carrying out the operations again, and this clip does not exist.
  const lost = [{ type: 'delete_clip', clipId: 'none' }];
  assert.throws(() => verifySilenceEvidence(document, 'cut', lost, [], SEED), /operation 0 cannot be repro/);
});
