/*
 * Runs the media evidence rules against small hand-made lists of receipts. The fixtures tell one
 * story, an image with asset boat on node card in project film, first as the receipt that made it
 * and then as a canvas read that shows it. The cases bend that story and check whether the proof
 * still holds. A receipt's place in its list is both its time and the index that a verdict cites,
 * so the order of the arrays matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { generatedImageCheck } from './generated-image.ts';
import {
  mediaDeliveryProven,
  mediaEvidenceInstruction,
  requestedMediaFault,
  verificationEvidenceMethod,
} from './requested-media.ts';

const SHA = 'a'.repeat(64);
/**
 * The call id is just the method, so two reads in one list share an id and differ only by place.
 */
const receipt = (method: string, data: object, status = 'succeeded'): ControllerToolResult => ({
  callId: method,
  method,
  status,
  data,
  target: { projectId: 'film' },
});
/**
 * Revision 7 lies between the 8 that read reports by default and the 6 of the older canvas. Asset
 * and node must agree with the card in read, or the cases expected to pass would fail.
 */
const output = {
  status: 'succeeded',
  placedOnCanvas: true,
  assetId: 'boat',
  nodeId: 'card',
  canonicalRevision: 7,
  sha256: SHA,
};
const made = receipt('image.generate', output);
/**
 * First argument changes the card, second the whole canvas. A member given as undefined still
 * overwrites its default, which is how a case drops the revision.
 */
const read = (data: object = {}, members: object = {}) =>
  receipt('canvas.get', {
    projectId: 'film',
    revision: 8,
    nodes: [{ id: 'card', data: { assetId: 'boat', available: true, ...data } }],
    ...members,
  });

test('an effect that was asked for is proved by its output and a later read of its card', () => {
  // Without a fourth member a case asks for image.generate. The artifact image becomes
  // image.generate too, while image.crop becomes image.edit with that actionId, so a receipt for
  // image.flip has the right method and still fails.
  const cases: [why: string, isProven: boolean, receipts: ControllerToolResult[], artifact?: string][] = [
    ['made and seen', true, [made, read()]],
    ['seen without a revision', true, [made, read({}, { revision: undefined })]],
    ['never seen', false, [made]],
    ['seen before', false, [read(), made]],
    ['an older canvas', false, [made, read({}, { revision: 6 })]],
    ['another picture', false, [made, read({ assetId: 'car' })]],
    ['still at work', false, [made, read({ available: undefined, status: 'running' })]],
    ['another project', false, [{ ...made, target: { projectId: 'other' } }, read()]],
    ['made otherwise', false, [made, read()], 'video.generate'],
    ['no medium was asked for', true, [], 'text.planning'],
    ['any picture', true, [made, read()], 'image'],
    [
      'another tool',
      false,
      [receipt('image.edit', { ...output, actionId: 'image.flip' }), read()],
      'image.crop',
    ],
    ['this tool', true, [receipt('image.edit', { ...output, actionId: 'image.crop' }), read()], 'image.crop'],
  ];
  for (const [why, isProven, receipts, artifact = 'image.generate'] of cases) {
    // All receipts are cited, so a false result comes from the receipts and not from a missing
    // citation.
    const evidenceIndexes = receipts.map((_, at) => at);
    assert.equal(mediaDeliveryProven({ evidenceIndexes }, receipts, artifact, 'film'), isProven, why);
  }
  // Making and read must both be cited: [0] lacks the read, [1] lacks the making, and a string
  // counts as no citation.
  for (const evidenceIndexes of [[0], [1], 'both']) {
    assert.equal(mediaDeliveryProven({ evidenceIndexes }, [made, read()], 'image.generate'), false);
  }
});

test('which rule a verdict has to meet follows from the route, and from what the user has added', () => {
  const added = (text: string) => [
    { sequence: 1, at: 1, type: 'user.steering.accepted', detail: { input: { id: 'a', text } } },
    { sequence: 2, at: 1, type: 'user.steering.applied', detail: { inputIds: ['a'] } },
  ];
  // The newest addition beats the route, hence video.generate for an image route. Words alone
  // count only for a skill-owned route, so general yields nothing though its text asks for a
  // video. With isInspectionOnly the route is never consulted, and a mere greeting yields nothing.
  const cases: [artifact: string, question: object, method: string | undefined][] = [
    ['image.generate', { userText: '画一只船' }, 'image.generate'],
    ['image.generate', { userText: '画一只船', events: added('还是生成一段视频吧') }, 'video.generate'],
    ['media.inspection', {}, 'media.inspection'],
    ['general', { userText: '生成一段视频' }, undefined],
    ['poster-skill', { userText: '生成一张海报图片', routeOwner: 'skill-owned' }, 'image.generate'],
    ['image.generate', { userText: '检查这张图片', isInspectionOnly: true }, 'media.inspection'],
    ['image.generate', { userText: '你好', isInspectionOnly: true }, undefined],
  ];
  for (const [artifact, question, method] of cases) {
    assert.equal(verificationEvidenceMethod(artifact, question), method, JSON.stringify(question));
  }
});

test('a request isn’t done while its medium is missing, and hears what to do about it', () => {
  const run = (...toolResults: ControllerToolResult[]) =>
    ({
      projectId: 'film',
      userText: '画一只船',
      route: { routeOwner: 'direct', artifact: 'image.generate' },
      events: [],
      toolResults,
    }) as unknown as AgentControllerRun;
  // Both places are cited even where the list is shorter; an index without a receipt proves
  // nothing.
  const faultOf = (given: AgentControllerRun) => requestedMediaFault(given, { evidenceIndexes: [0, 1] });
  assert.match(faultOf(run()) ?? '', /not proved yet.*Current receipt facts: \{/);
  assert.match(faultOf(run(made)) ?? '', /do not call it again/);
  const open = receipt('image.generate', {}, 'outcome-unknown');
  assert.match(mediaEvidenceInstruction([open], 'image.generate'), /Never repeat it/);
  assert.equal(faultOf(run(made, read())), undefined);
  // The route asks for image.generate, yet an image.edit with a shown output settles it, because
  // the methods of receipts that have an output are tried as well.
  assert.equal(faultOf(run(receipt('image.edit', output), read())), undefined);
});

test('a picture has been looked at while nothing later says otherwise', () => {
  const seen = (asset: object = {}) =>
    receipt('media.inspect', {
      schema: 'fabrio.media-inspection.v1',
      ok: true,
      asset: { assetId: 'boat', sha256: SHA, kind: 'image', contentVersion: 1, ...asset },
      frames: [{}],
    });
  // The last member is the place from which receipts count. With 3 it lies behind the three
  // receipts at 0 to 2, so the earlier look no longer serves.
  const cases: [why: string, isSeen: boolean, receipts: ControllerToolResult[], from?: number][] = [
    ['seen', true, [made, read(), seen()]],
    ['its card was never read', false, [made, seen()]],
    ['before the user added something', false, [made, read(), seen()], 3],
    ['other pixels', false, [made, read(), seen({ sha256: 'b'.repeat(64) })]],
    ['edited since', false, [made, read(), seen(), receipt('canvas.edit', {})]],
    ['replaced since', false, [made, read(), seen(), read({ assetId: 'car' })]],
    ['read again', true, [made, read(), seen(), read()]],
  ];
  for (const [why, isSeen, receipts, from = 0] of cases) {
    // Only canvas.edit is declared a mutation here, which makes the added edit spoil the look
    // while a repeated read leaves it valid.
    const found = generatedImageCheck(receipts, 'film', from, (method) => method === 'canvas.edit');
    assert.equal(found !== undefined, isSeen, why);
  }
});
