/*
 * Drives judgeVerdict with hand-built receipts and replies, and pins down which kind of judgement
 * comes out. The builders are shared: one makes a tool result, the other a reply that holds unless
 * a case overrides a member. Indexes in a verdict are places in the receipts list of the same
 * case, so adding or moving a receipt changes what is cited. The later tests put a canvas
 * shortened by resultOf through the same gate, and check the notes and diagnostics that a
 * malformed reply gets.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import type { ToolReceipt } from '../../actions/tool-receipt.ts';
import { resultOf } from '../tool-results.ts';
import { verifierEvidenceSummary } from './evidence-summary.ts';
import { judgeVerdict } from './final-verdict.ts';
import { finalJsonDiagnostic } from './verdict-json.ts';

/**
 * No target is set, and the accepted cases below show that such a receipt isn't taken for a
 * foreign one. Receipts of the same method and status share a callId, so their place in the list
 * tells them apart.
 */
const receipt = (method: string, status: string, data: object = {}): ControllerToolResult => ({
  callId: `${method}-${status}`,
  method,
  status,
  data,
});
const edited = receipt('canvas.edit', 'succeeded');
const failed = receipt('canvas.arrange', 'failed');
const looked = receipt('canvas.get', 'succeeded', { nodes: [] });
const foreign = { ...edited, target: { projectId: 'another' } };

/**
 * JSON.stringify drops members that are undefined, which is how a case leaves a list out. The
 * blanks around the text show that an accepted answer comes back trimmed.
 */
const verdict = (members: object = {}) =>
  JSON.stringify({
    kind: 'final',
    outcome: 'completed',
    verified: true,
    text: ' Done. ',
    evidenceIndexes: [0],
    acknowledgedFailureIndexes: [],
    ...members,
  });

test('only a verdict with receipts of its own request is accepted', () => {
  // Keeps verified true from the defaults: a verdict blocked by a real failure has to vouch for
  // it, unlike the quality rejection in the next test.
  const blocked = { outcome: 'blocked', evidenceIndexes: [], acknowledgedFailureIndexes: [0] };
  // In the overcome failure a failed edit at 0 is followed by a succeeded one at 1, and nothing
  // has to be acknowledged. Where another method failed, its index 1 has to be named. The
  // unfinished case cites index 7 of a list of one, because verified false is answered before the
  // evidence is looked at.
  const cases: [why: string, reply: string, receipts: ControllerToolResult[], kind: string][] = [
    ['proven', verdict(), [edited], 'accepted'],
    ['prose', 'Everything is done.', [edited], 'refused'],
    ['a verdict within prose', `Here it is: ${verdict()}`, [edited], 'refused'],
    ['a member too many', verdict({ score: 1 }), [edited], 'refused'],
    ['no such receipt', verdict({ evidenceIndexes: [99] }), [edited], 'refused'],
    ['a failed receipt as proof', verdict(), [failed], 'refused'],
    ['another project', verdict(), [foreign], 'refused'],
    ['nothing cited', verdict({ evidenceIndexes: [] }), [edited], 'refused'],
    ['nothing done, nothing cited', verdict({ evidenceIndexes: [] }), [], 'accepted'],
    ['a list left out', verdict({ acknowledgedFailureIndexes: undefined }), [edited], 'accepted'],
    ['a failure left unsaid', verdict(), [edited, failed], 'refused'],
    ['a failure admitted', verdict({ acknowledgedFailureIndexes: [1] }), [edited, failed], 'accepted'],
    [
      'a failure overcome',
      verdict({ evidenceIndexes: [1] }),
      [receipt('canvas.edit', 'failed'), edited],
      'accepted',
    ],
    ['a read that shows the canvas', verdict(), [looked], 'accepted'],
    ['a read that shows nothing', verdict(), [receipt('canvas.get', 'succeeded')], 'refused'],
    ['something is missing', verdict({ verified: false, evidenceIndexes: [7] }), [edited], 'unfinished'],
    ['blocked by a failure', verdict(blocked), [failed], 'accepted'],
    ['blocked by nothing', verdict({ outcome: 'blocked' }), [edited], 'refused'],
  ];
  for (const [why, reply, receipts, kind] of cases) {
    assert.equal(judgeVerdict(reply, receipts, { projectId: 'film' }).kind, kind, why);
  }
  // Strict deep equality also proves that isBlocked is absent from a plain completion.
  assert.deepEqual(judgeVerdict(verdict(), [edited], { projectId: 'film' }), {
    kind: 'accepted',
    text: 'Done.',
  });
});

test('media count once they were seen on their cards', () => {
  // Revision 7 is the bar for the reads: one at 8 can show the card, one at 6 is older than the
  // picture and proves nothing.
  const made = receipt('image.generate', 'succeeded', {
    status: 'succeeded',
    placedOnCanvas: true,
    assetId: 'boat',
    nodeId: 'card',
    canonicalRevision: 7,
  });
  const read = (assetId: string, revision = 8) =>
    receipt('canvas.get', 'succeeded', {
      projectId: 'film',
      revision,
      nodes: [{ id: 'card', data: { assetId, status: 'ready' } }],
    });
  const inspected = receipt('media.inspect', 'succeeded', {
    schema: 'fabrio.media-inspection.v1',
    ok: true,
    asset: { assetId: 'boat' },
  });
  const both = { evidenceIndexes: [0, 1] };
  // Verified is false, yet this can end as rejected: only a completed outcome with verified false
  // is handed back as unfinished.
  const bad = { outcome: 'blocked', verified: false, evidenceIndexes: [0, 1, 2] };
  // In the case made anew, both pictures go to the same card, so the boat needn't be there any
  // more and citing the car with its read is enough. Where the read exists but isn't cited,
  // delivery is proved and citedMediaShown still refuses.
  const cases: [why: string, members: object, receipts: ControllerToolResult[], kind: string][] = [
    ['never looked at', {}, [made], 'refused'],
    ['seen', both, [made, read('boat')], 'accepted'],
    ['seen, and the read not cited', {}, [made, read('boat')], 'refused'],
    ['seen before it was there', both, [made, read('boat', 6)], 'refused'],
    ['another picture by now', both, [made, read('car')], 'refused'],
    [
      'made anew by the same request',
      { evidenceIndexes: [1, 2] },
      [made, { ...made, data: { ...(made.data as object), assetId: 'car' } }, read('car')],
      'accepted',
    ],
    ['a receipt as its answer', { ...both, text: '{"status":"succeeded"}' }, [made, read('boat')], 'refused'],
    ['looked at, and not good enough', bad, [made, read('boat'), inspected], 'rejected'],
    [
      'not good enough, but made anew since',
      bad,
      [made, read('boat'), inspected, { ...made, data: { ...(made.data as object), assetId: 'car' } }],
      'refused',
    ],
    ['not good enough, unseen', { ...bad, ...both }, [made, read('boat')], 'refused'],
  ];
  for (const [why, members, receipts, kind] of cases) {
    assert.equal(
      judgeVerdict(verdict(members), receipts, { projectId: 'film', artifact: 'image' }).kind,
      kind,
      why,
    );
  }
  const own = { ...made, target: { projectId: 'film' } };
  // Of the reads at 1, 2 and 3, the first is too old (6 is below 7) and the second shows the car,
  // which leaves 3.
  const { currentMediaOutputs } = verifierEvidenceSummary([own, read('boat', 6), read('car'), read('boat')]);
  const [output] = currentMediaOutputs as { matchingCanvasReadIndexes: number[] }[];
  assert.deepEqual(output!.matchingCanvasReadIndexes, [3]);
});

test('a large canvas that was read counts as read, also for a picture on it', () => {
  // The texts alone come to 1500 times 500, or 750,000 characters, far above the bound asserted
  // below. The picture sits on card 1400, so keeping just the first cards would lose it.
  const cards = Array.from({ length: 1500 }, (_, at) => ({
    id: `card_${at}`,
    data: { text: 'word '.repeat(100), assetId: `picture_${at}`, status: 'ready' },
  }));
  const made = receipt('image.generate', 'succeeded', {
    ...{ status: 'succeeded', placedOnCanvas: true, assetId: 'picture_1400', nodeId: 'card_1400' },
    canonicalRevision: 7,
  });
  const read = receipt('canvas.get', 'succeeded', { projectId: 'film', revision: 8, nodes: cards });
  const recorded = [made, read].map((each) => resultOf({ actionId: '', ...each } as ToolReceipt));
  assert.ok(JSON.stringify(recorded[1]).length < 200_000);
  const both = verdict({ evidenceIndexes: [0, 1] });
  // The card's id, asset and ready status have to outlive the shortening, since shows compares
  // them.
  assert.equal(judgeVerdict(both, recorded, { projectId: 'film', artifact: 'image' }).kind, 'accepted');
});

test('a verdict of another form hears what is wrong with it', () => {
  // Two ways lead to these notes. Prose passes through acceptFinalVerdict and is refused after it,
  // while a final object with wrong members makes it throw; both end in formFault.
  const cases: [reply: string, note: RegExp][] = [
    ['All done.', /^No JSON object/],
    [`Here it is: ${verdict()}`, /words beside the JSON object/],
    [
      verdict({ outcome: 'done', score: 1 }),
      /: outcome has to be "completed" or "blocked"; "score" is no member/,
    ],
    [
      verdict({ verified: 'yes', evidenceIndexes: '0' }),
      /verified has to be .*; evidenceIndexes has to be a list/,
    ],
  ];
  for (const [reply, note] of cases) {
    const judged = judgeVerdict(reply, [edited], { projectId: 'film' });
    // Another kind is matched by its name, so a wrongly accepted reply fails with that kind in the
    // message.
    assert.match(judged.kind === 'refused' ? judged.note : judged.kind, note);
  }
});

test('a broken verdict is told where it broke', () => {
  // Positions count from the opening brace, not from the start of the reply: the line break is
  // character 12 of the object, counted from zero, and column 13, counted from one.
  const broken = 'Well: {"text":"one\ntwo"} and more';
  assert.match(
    finalJsonDiagnostic(broken).diagnostic,
    /U\+000a inside a JSON string; position 12 .*line 1, column 13/,
  );
  // Braces inside a string that never closes don't end the object, so the diagnostic still reaches
  // the last words.
  const unclosed = finalJsonDiagnostic('{"text":"one} and {two}').diagnostic;
  assert.match(unclosed, /and \{two\}/);
  assert.equal(finalJsonDiagnostic('none').diagnostic, 'No JSON object was supplied.');
  assert.deepEqual(finalJsonDiagnostic('```json\n{"a":"}"}\n```').value, { a: '}' });
});
