import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { clipEffectFilters } from '../../../../local-backend/media/timeline/clip-picture.ts';
import { findCanvasMediaSource } from './canvas-media-source.ts';
import { EFFECT_KINDS } from './clip-effects.ts';
import { runClipEditBatch } from './edit-batch.ts';
import { applyClipTimelineOperations, timelineIn, validateTimelineOperations } from './timeline-edit.ts';

const place = { position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
const card = (id: string, type: string, data: JsonObject): CanvasNode => ({ id, type, ...place, data });
const clip = (id: string, startTime: number, duration = 4): JsonObject => ({
  ...{ id, title: id, startTime, duration, speed: 1, cropStart: 0, cropEnd: duration, transition: 'cut' },
  track: 'V1',
});
const settings = { width: 1280, height: 720, frameRate: 25 };
/** Nothing in it can be changed. */
function canvas(tracks: JsonObject, more: JsonObject = {}): CanvasDocument {
  const timeline = { ...defaultClipState(), brevloProject: { settings }, ...more, tracks };
  const film = card('fox', 'video', {
    title: 'Fox',
    videoUrl: '/fox.mp4',
    assetId: 'asset:fox',
    duration: 0,
  });
  return frozen({ nodes: [card('cut', 'clip_studio', timeline), film], edges: [], lastModified: 7 });
}
function frozen<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null) Object.values(value).forEach(frozen);
  return Object.freeze(value);
}
const identity = () => ({ appliedAt: 9, seed: 's', counter: 0 });
const spans = (document: CanvasDocument, key = 'v1') =>
  timelineIn(document).tracks[key]!.map(({ id, startTime, duration, cropStart, cropEnd }) =>
    [id, startTime, duration, cropStart, cropEnd].join(' '),
  );

test('the same batch makes the same timeline again, and leaves the one before as it was', () => {
  const before = canvas(
    { v1: [clip('one', 0), clip('two', 4)], v2: [clip('shut', 1)], t1: [] },
    { trackStates: { v2: { locked: true } } },
  );
  const operations = [
    { type: 'delete_range', fromSec: 1, toSec: 2 },
    { type: 'import_media', assetId: 'node:fox' },
    { type: 'add_marker', atSec: 1 },
  ];
  const after = applyClipTimelineOperations(before, operations, identity());
  assert.deepEqual(after, applyClipTimelineOperations(before, operations, identity()));
  assert.deepEqual(spans(after), [
    'one 0 1 0 1',
    'one_s_0 1 2 2 4',
    'two 3 4 0 4',
    // A medium that doesn't say how long it is counts as five seconds.
    'v1_s_1 7 5 0 5',
  ]);
  assert.deepEqual(spans(after, 'v2'), ['shut 1 4 0 4'], 'a locked track stays');
  const { operationHistory, timelineHistory, totalDuration } = timelineIn(after);
  assert.partialDeepStrictEqual(operationHistory, [
    {
      id: 'project_tx_s',
      beforeRevision: 7,
      afterRevision: 9,
      summary: 'delete_range, import_media, add_marker',
    },
  ]);
  assert.partialDeepStrictEqual(timelineHistory, {
    cursor: 0,
    entries: [{ id: 'timeline_undo_s', createdAt: 9 }],
  });
  assert.deepEqual([totalDuration, after.lastModified], [12, 9]);
});

test('what an operation doesn’t know, or names in two ways, is refused', () => {
  const document = canvas({ v1: [clip('clip-a', 0), clip('clip-b', 4)] });
  const faults: [operation: JsonObject, fault: RegExp][] = [
    [{ type: 'melt' }, /^timeline\[0\] 不支持 operation melt/],
    [{ type: 'split_clip', clipId: 'clip-a', startSec: 1 }, /needs atSec.*knows no startSec/],
    [{ type: 'set_speed', clipId: 'clip-a', speed: 90 }, /speed must be from 0\.1 to 20/],
    [{ type: 'add_transition', clipAId: 'clip-a', clipBId: 'clip-b', kind: 'melt' }, /kind must be/],
    [{ type: 'add_track', kind: 'image' }, /kind must be one of video, audio, text/],
    [{ type: 'set_color_grading', clipId: 'clip-a', params: { glamour: 1 } }, /params must hold numbers/],
    [{ type: 'delete_range', fromSec: 2, toSec: 1 }, /toSec must come after fromSec/],
  ];
  for (const [operation, fault] of faults) {
    assert.match(validateTimelineOperations(document, [operation]).errors.join('; '), fault);
  }
  for (const clipId of ['cli', 'clip']) {
    const { result } = runClipEditBatch(document, [{ type: 'set_volume', clipId, volume: 1 }]);
    assert.equal(result.results[0]!.detail, `no clip is called ${clipId}`);
  }
  assert.ok(runClipEditBatch(document, [{ type: 'set_volume', clipId: 'clip-b', volume: 1 }]).result.ok);
  assert.equal(validateTimelineOperations(document, Array(51).fill({ type: 'melt' })).errors.length, 1);
});

test('a batch tells of each operation how far it came', () => {
  const document = canvas({ v1: [clip('one', 0)], t1: [clip('said', 0)] });
  const mark = { type: 'add_marker', atSec: 1 };
  const lost = { type: 'set_text', clipId: 'none', text: 'a' };
  const stopped = runClipEditBatch(document, [mark, mark, lost, mark, mark]);
  assert.equal(stopped.document, document);
  assert.partialDeepStrictEqual(stopped.result, { ok: false, applied: 2, failed: 1, rolledBack: true });
  assert.deepEqual(
    stopped.result.results.map(({ ok, error }) => error ?? ok),
    [true, true, 'ACTION_FAILED'],
  );
  const first = runClipEditBatch(document, [lost, mark]).result;
  assert.match(first.note!, /nothing needed rollback/);
  assert.partialDeepStrictEqual(first, { applied: 0, rolledBack: false });

  const silences = { type: 'cut_silences', clipId: 'one' };
  assert.ok(runClipEditBatch(document, [silences], { validateOnly: true }).result.ok);
  const unheard = runClipEditBatch(document, [mark, silences]).result;
  assert.deepEqual(
    unheard.results.map(({ detail }) => detail),
    ['batch not dispatched', 'local silence analysis is required before execution'],
  );

  const endless = canvas({ v1: [{ ...clip('one', 0), speed: Number.POSITIVE_INFINITY }] });
  assert.match(runClipEditBatch(endless, [mark]).result.results[0]!.detail!, /\$\.tracks\.v1\[0\]\.speed/);
});

test('films show every effect and grading that is offered, and fill the frame that was chosen', () => {
  const operations = [
    ...EFFECT_KINDS.map((effectId) => ({ type: 'set_effect', clipId: 'one', effectId })),
    { type: 'set_color_grading', clipId: 'one', params: { brightness: 0.2, hue: 30 } },
    { type: 'remove_effect', clipId: 'one', effectId: 'blur' },
    { type: 'fit_video', trackItemId: 'one' },
  ];
  const [made] = timelineIn(applyClipTimelineOperations(canvas({ v1: [clip('one', 0)] }), operations)).tracks
    .v1!;
  const filters = clipEffectFilters(made!.effects, { width: 640, height: 360 });
  assert.equal(filters.length, EFFECT_KINDS.length - 1);
  assert.ok(filters.includes('eq=brightness=0.2') && filters.includes('hue=h=30'), filters.join());
  assert.partialDeepStrictEqual(made!.layerTransform, { x: 0, y: 0, width: 1280, height: 720 });
  const unsaved = canvas({ v1: [clip('one', 0)] }, { brevloProject: undefined });
  assert.throws(
    () => applyClipTimelineOperations(unsaved, [{ type: 'fit_video', clipId: 'one' }]),
    /fit_video 需要已保存项目的有效 settings\.width\/height/,
  );
});

test('media are found by their asset, their card or their file', () => {
  const nodes = [
    card('note', 'text', { url: '/a.txt' }),
    card('song', 'file', { mimeType: 'audio/mpeg', path: '/song.mp3', clipTitle: 'Song', duration: 9 }),
    card('film', 'clip', { finalVideoUrl: '/film.mp4', assetSourceId: 'asset:film' }),
  ];
  const found = (assetId?: string, path?: string) =>
    findCanvasMediaSource({ nodes, edges: [] }, assetId, path)?.name;
  assert.deepEqual([found('node:song'), found('asset:film'), found('node:film')], ['Song', 'film', 'film']);
  assert.deepEqual(
    [found(undefined, '/song.mp3'), found('node:note'), found()],
    ['Song', undefined, undefined],
  );
  const source = objectOf(findCanvasMediaSource({ nodes, edges: [] }, 'node:film', undefined));
  assert.partialDeepStrictEqual(source, { type: 'video', duration: 5 });
  assert.deepEqual(new Set(listOf(source.aliases)), new Set(['node:film', 'asset:film']));
});
