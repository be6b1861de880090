/*
 * Plays through what a person does with the foreground tool and checks which hints and strokes
 * survive. Settings go from one transition into the next, as they would in an editor, and the
 * execution view then tells what a given picture may show. Two pictures with different content
 * stand against each other, because the main rule is that a plan stays with its own. Where nothing
 * may change, the same object is expected back, not merely an equal one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ForegroundMaskBinding } from './foreground.ts';
import {
  type ForegroundAsset,
  type ForegroundEditorSettings,
  foregroundExecutionView,
  transitionImageForegroundEditing as transition,
} from './foreground-editing.ts';
import type { MaskStroke } from './strokes.ts';

const A = { assetId: 'asset:a', sha256: 'a'.repeat(64) };
const B = { assetId: 'asset:b', sha256: 'b'.repeat(64) };
/**
 * The end has the same x and y, so a hint can be recognised by one number. The start at 0 must
 * never turn up, since only the end of a drag counts.
 */
const dragTo = (x: number, mode: MaskStroke['mode'] = 'keep'): MaskStroke => ({
  mode,
  size: 20,
  points: [
    { x: 0, y: 0 },
    { x, y: x },
  ],
});
const select = (settings: ForegroundEditorSettings, source: ForegroundAsset) =>
  transition(settings, { kind: 'mode', refine: true }, { source });
const leave = (settings: ForegroundEditorSettings, source: ForegroundAsset) =>
  transition(settings, { kind: 'mode', refine: false }, { source });
const mark = (settings: ForegroundEditorSettings, source: ForegroundAsset, ...strokes: MaskStroke[]) =>
  transition(settings, { kind: 'brush', strokes }, { source });
/**
 * Asks the view and not the stored settings, which may hold a plan of another picture. `undefined`
 * means no selection at all, an empty list one without hints.
 */
const shown = (settings: ForegroundEditorSettings, source: ForegroundAsset) =>
  foregroundExecutionView(settings, { source }).foregroundSelection?.points.map(({ x }) => x);
const maskOf = (source: typeof A, strokes: MaskStroke[] = []): ForegroundMaskBinding => ({
  version: 1,
  sourceAssetId: source.assetId,
  sourceSha256: source.sha256,
  baseMaskAssetId: 'asset:m',
  baseMaskSha256: 'c'.repeat(64),
  maskKind: 'continuous-mask',
  strokes,
});

test('marks set on one picture are never shown or run on another', () => {
  const onA = mark(select({}, A), A, dragTo(10), dragTo(20, 'erase'));
  assert.deepEqual(shown(onA, A), [10, 20]);
  assert.equal(shown(onA, B), undefined);
  // Each way ends with B's hint active and the plan of A parked in the record.
  const ways: [name: string, onB: ForegroundEditorSettings][] = [
    ['marked at once', mark(onA, B, dragTo(70))],
    ['object selection switched on again', mark(select(onA, B), B, dragTo(70))],
    ['switched off before', mark(select(leave(onA, A), B), B, dragTo(70))],
  ];
  for (const [name, onB] of ways) {
    assert.deepEqual(shown(onB, B), [70], name);
    assert.deepEqual(shown(onB, A), [10, 20], `${name}: back on the first picture`);
    // Going back swaps the two: A's plan is taken up and its points replaced, while B's plan moves
    // into the record.
    const backOnA = mark(onB, A, dragTo(10), dragTo(30));
    assert.deepEqual([shown(backOnA, A), shown(backOnA, B)], [[10, 30], [70]], name);
    assert.deepEqual(shown(select(backOnA, B), B), [70], name);
    // The record has room for one parked plan. Switching off on B puts B's plan there in place of
    // A's, so A begins again with no hints, and B still finds its 70.
    const resumed = select(leave(onB, B), A);
    assert.deepEqual(shown(resumed, A), [], `${name}: switched off on the second one`);
    assert.deepEqual(shown(select(leave(onB, B), B), B), [70], name);
  }
});

test('a mask keeps the strokes it had while objects were selected', () => {
  const painted = maskOf(A, [dragTo(5)]);
  const selecting = select({ foregroundCorrections: painted, foregroundModelId: 'm' }, A);
  // The mask stays while its strokes are emptied; the full binding waits in the record's
  // `corrections` until `leave` brings it back.
  assert.deepEqual(selecting.foregroundCorrections?.strokes, []);
  assert.equal('foregroundModelId' in selecting, false);
  const back = leave(selecting, A);
  assert.deepEqual([back.foregroundCorrections, back.foregroundSelection], [painted, undefined]);
  // Choosing a mask ends object selection, but the hint at 9 is parked and not lost.
  const other = transition(
    mark(select({}, A), A, dragTo(9)),
    { kind: 'mask', binding: painted },
    { source: A },
  );
  assert.deepEqual(other.foregroundEditingDraft?.selection?.points, [{ x: 9, y: 9, label: 'keep' }]);
  assert.deepEqual([other.foregroundRefine, other.foregroundCorrections], [false, painted]);
});

test('choosing the way that is chosen already costs no strokes', () => {
  const painted = maskOf(A, [dragTo(5)]);
  // The second `select` finds the strokes emptied already. Were it to park those, the painted ones
  // would be gone, so it has to keep what the record holds.
  const selecting = select(select({ foregroundCorrections: painted }, A), A);
  const back = leave(selecting, A);
  assert.deepEqual(back.foregroundCorrections, painted);
  const more = [dragTo(5), dragTo(60)];
  // Outside object selection, strokes on the settings are newer than those in the record, so
  // `leave` must not put the old ones back.
  assert.deepEqual(leave(mark(back, A, ...more), A).foregroundCorrections?.strokes, more);
  // An empty list is the hard case: it looks just like strokes emptied by selecting, and only
  // `foregroundRefine` tells the two apart.
  assert.deepEqual(
    leave(mark(back, A), A).foregroundCorrections?.strokes,
    [],
    'nor does it bring back old ones',
  );
  const hinted = mark(select({}, A), A, dragTo(9));
  assert.deepEqual(shown(select(hinted, A), A), [9]);
});

test('a selection that goes on from an earlier one does so only where that is vouched for', () => {
  const state = { assetId: 'asset:s', sha256: 'd'.repeat(64) };
  // Neither a draft nor a mask is there, as `scope` ties only a selection without an owner to the
  // picture.
  const settings = { foregroundSelection: { version: 1 as const, points: [], state } };
  const certificate = { version: 1, result: A, state };
  // The picture itself vouches: its certificate names both this picture as the result and the
  // state that is gone on from.
  const vouching = { ...A, provenance: { foregroundContinuation: certificate } };
  const scope = (source: ForegroundAsset, stateAsset?: ForegroundAsset) =>
    transition(settings, { kind: 'scope' }, { source, stateAsset });
  assert.deepEqual(scope(vouching).foregroundEditingDraft?.activeSource, A);
  assert.equal(scope(A), settings);
  // A state asset with other content spoils even a valid certificate, and so does a picture that
  // has been deleted, in the next case.
  assert.equal(scope(vouching, { ...state, sha256: 'e'.repeat(64) }), settings);
  assert.equal(scope({ ...vouching, tombstoned: true }), settings);
  const evidence = { internalImageProcessingEvidence: true, evidenceRole: 'object-selection-state' };
  // The second way to be vouched for: the picture carries no certificate, but the state's own
  // record names it as the source.
  const provenance = { ...evidence, sourceAssetId: A.assetId, sourceSha256: A.sha256 };
  assert.notEqual(scope(A, { ...state, provenance }), settings);
});

test('too many hints, and edges being refined, leave the settings as they are', () => {
  const selecting = select({}, A);
  // One more than the 64 hints allowed. The whole change is turned down; the list isn't cut to
  // fit.
  const strokes = Array.from({ length: 65 }, () => dragTo(1));
  assert.equal(mark(selecting, A, ...strokes), selecting);
  // An empty object is enough: what counts is that the setting is there, not what it holds.
  const refining = { ...selecting, foregroundEdgeRefinement: {} };
  assert.equal(mark(refining, A, dragTo(1)), refining);
});
