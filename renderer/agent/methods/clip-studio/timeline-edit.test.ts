/*
 * Runs batches of timeline operations on small canvases built in memory and compares where the
 * clips end up, what the log and the history hold, and how faults are told. Canvases come from
 * `canvas`, which freezes them deeply, so an edit that changed its input in place would throw.
 * Many expectations are short strings of ids and seconds, which makes a shifted clip easy to spot.
 * Some tests go through applyClipTimelineOperations, which throws on a fault, others through
 * runClipEditBatch, which answers with a result for each operation. The last one looks up media on
 * cards without any timeline.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { EFFECT_KINDS, FADES } from '../../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { stepTimelineHistory } from '../../../../config/contracts/plugins/clip-project/timeline-history.ts';
import { clipEffectFilters } from '../../../../local-backend/media/timeline/clip-picture.ts';
import { findCanvasMediaSource } from './canvas-media-source.ts';
import { runClipEditBatch } from './edit-batch.ts';
import { applyClipTimelineOperations, timelineIn, validateTimelineOperations } from './timeline-edit.ts';

const place = { position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
const card = (id: string, type: string, data: JsonObject): CanvasNode => ({ id, type, ...place, data });
/**
 * Plays its source from 0 at normal speed, so `cropEnd` equals `duration` unless a test overrides
 * it.
 */
const clip = (id: string, startTime: number, duration = 4): JsonObject => ({
  ...{ id, title: id, startTime, duration, speed: 1, cropStart: 0, cropEnd: duration, transition: 'cut' },
  track: 'V1',
});
const settings = { width: 1280, height: 720, frameRate: 25 };
/** Nothing in it can be changed. */
function canvas(tracks: JsonObject, more: JsonObject = {}): CanvasDocument {
  // `more` comes after the defaults and can replace them, even the project settings; `tracks`
  // comes last and wins over both.
  const timeline = { ...defaultClipState(), brevloProject: { settings }, ...more, tracks };
  // Can be named as node:fox or asset:fox. Its duration of 0 counts as not given, which makes an
  // import of it 5 seconds long.
  const film = card('fox', 'video', {
    title: 'Fox',
    videoUrl: '/fox.mp4',
    assetId: 'asset:fox',
    duration: 0,
  });
  return frozen({ nodes: [card('cut', 'clip_studio', timeline), film], edges: [], lastModified: 7 });
}
/**
 * Freezes what lies inside before the value itself. Modules run in strict mode, so a write to a
 * frozen object throws instead of passing unnoticed.
 */
function frozen<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null) Object.values(value).forEach(frozen);
  return Object.freeze(value);
}
/**
 * A new object for each run, because the counter moves on within a batch: one run makes the ids
 * one_s_0 and v1_s_1. A shared object would give the second run other ids.
 */
const identity = () => ({ appliedAt: 9, seed: 's', counter: 0 });
/**
 * Each clip reads as "id start duration cropStart cropEnd".
 */
const spans = (document: CanvasDocument, key = 'v1') =>
  timelineIn(document).tracks[key]!.map(({ id, startTime, duration, cropStart, cropEnd }) =>
    [id, startTime, duration, cropStart, cropEnd].join(' '),
  );

test('the same batch makes the same timeline again, and leaves the one before as it was', () => {
  const before = canvas(
    { v1: [clip('one', 0), clip('two', 4)], v2: [clip('shut', 1)], t1: [] },
    { trackStates: { v2: { locked: true } } },
  );
  // Deleting seconds 1 to 2 splits `one`: its first second stays, the rest starts at 1 with the
  // source from 2 to 4, and `two` moves from 4 to 3. The film then ends at 7, where the import is
  // put.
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
  // The revision before is the canvas's `lastModified` of 7, the one after is `appliedAt` from the
  // identity. Three operations leave one entry.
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
  // The import starts at 7 and lasts 5 seconds, hence 12.
  assert.deepEqual([totalDuration, after.lastModified], [12, 9]);
});

test('a film has no hole where a clip gets shorter or longer, and what stood beside the pictures still does', () => {
  const caption = (id: string, start: number) => ({ ...clip(id, start, 1), track: 'T1' });
  // `over`, `next` and `late` start at or after the end of `two` and have to follow a change of
  // its length. `early` lies within `two`, `song` starts before it, and `shut` is on a locked
  // track.
  const before = canvas(
    {
      v1: [clip('one', 0), clip('two', 4), clip('three', 8)],
      v2: [clip('over', 9, 1), clip('next', 10, 1)],
      a1: [clip('song', 0, 12)],
      t1: [caption('early', 5), caption('late', 8)],
      t2: [caption('shut', 8)],
    },
    {
      trackStates: { t2: { locked: true } },
      transitions: [{ id: 'fade', clipAId: 'two', clipBId: 'three', type: 'crossfade', duration: 1 }],
    },
  );
  // Answers the start of each clip and the number of transitions left. Every case begins from the
  // same `before`, so none builds on another.
  const starts = (...operations: JsonObject[]) => {
    const { tracks, transitions } = timelineIn(applyClipTimelineOperations(before, operations));
    const clips = Object.values(tracks).flat();
    return [clips.map(({ id, startTime }) => `${id} ${startTime}`).join(', '), listOf(transitions).length];
  };
  const trim = (more: JsonObject) => ({ type: 'trim_clip', clipId: 'two', ...more });
  const told = [
    starts(trim({ durationSec: 2 })),
    starts(trim({ newStartSec: 5 })),
    starts({ type: 'set_speed', clipId: 'two', speed: 0.5 }),
    starts({ type: 'trim_clip', clipId: 'over', durationSec: 0.5 }),
    starts({ type: 'move_clip', clipId: 'three', toSec: 20 }),
  ];
  // Trimming `two` to 2 seconds pulls what follows back by 2. A new start of 5 takes one second
  // off its front: `two` stays at 4, and even `early` goes from 5 to 4, to remain with its
  // picture. Half speed makes 8 seconds out of 4 and pushes by 4. Trimming on v2 closes no gap
  // there, and moving `three` away leaves one and ends its crossfade.
  assert.deepEqual(told, [
    ['one 0, two 4, three 6, over 7, next 8, song 0, early 5, late 6, shut 8', 1],
    ['one 0, two 4, three 7, over 8, next 9, song 0, early 4, late 7, shut 8', 1],
    ['one 0, two 4, three 12, over 13, next 14, song 0, early 5, late 12, shut 8', 1],
    ['one 0, two 4, three 8, over 9, next 10, song 0, early 5, late 8, shut 8', 1],
    ['one 0, two 4, three 20, over 9, next 10, song 0, early 5, late 8, shut 8', 0],
  ]);
});

test('music that was cut off where the film ended ends with it, and nobody is cut short', () => {
  // The voice is used to its end, 8 of 8 seconds, while the music has 60 and was cut off at 7.
  // That tells the two apart when the film's end moves.
  const media = ['music', 'voice'].map((id) => ({ id, duration: id === 'music' ? 60 : 8 }));
  const before = canvas(
    {
      v1: [clip('one', 0), clip('two', 4)],
      a1: [{ ...clip('said', 0, 8), mediaId: 'voice' }],
      a2: [{ ...clip('song', 1, 7), mediaId: 'music' }],
    },
    { mediaLibrary: media },
  );
  const sounds = (...operations: JsonObject[]) => {
    const after = applyClipTimelineOperations(before, operations);
    return [...spans(after, 'a1'), ...spans(after, 'a2')];
  };
  const trim = { type: 'trim_clip', clipId: 'two', durationSec: 2 };
  const said = 'said 0 8 0 8';
  // The film now ends at 6, so the song from 1 lasts 5. The voice goes on to 8, past the last
  // picture.
  assert.deepEqual(sounds(trim), [said, 'song 1 5 0 5']);
  // The import runs from 6 to 11, and the song grows again to 10 seconds, more than the 7 it had
  // at first.
  assert.deepEqual(sounds(trim, { type: 'import_media', assetId: 'node:fox' }), [said, 'song 1 10 0 10']);
  // A song that is trimmed on purpose isn't stretched back to the end of the film.
  assert.deepEqual(sounds({ type: 'trim_clip', clipId: 'song', durationSec: 3 }), [said, 'song 1 3 0 3']);
});

test('no clip outlasts its film, and a picture lasts as long as one likes', () => {
  const entry = (id: string, type: string) => ({
    id,
    name: id,
    path: '',
    assetId: `asset:${id}`,
    type,
    duration: 8,
  });
  // The film clip starts at 2 of 8 seconds, which leaves 6. The picture's entry says 8 too, but
  // sets no limit.
  const before = canvas(
    {
      v1: [
        { ...clip('one', 0), mediaId: 'film', cropStart: 2 },
        { ...clip('still', 20), mediaId: 'picture' },
      ],
    },
    { mediaLibrary: [entry('film', 'video'), entry('picture', 'image')] },
  );
  const lasting = (...operations: JsonObject[]) =>
    timelineIn(applyClipTimelineOperations(before, operations)).tracks.v1!.map(({ duration }) => duration);
  const trim = (clipId: string, durationSec: number) => ({ type: 'trim_clip', clipId, durationSec });
  assert.throws(() => lasting(trim('one', 16)), /only 6 s from there/);
  // The limit holds for imports as well: from 5 of 8 seconds there are 3 left.
  assert.throws(
    () => lasting({ type: 'import_media', mediaId: 'film', sourceInSec: 5, durationSec: 16 }),
    /only 3 s from there/,
  );
  // Exactly the 6 seconds that are left are still allowed.
  assert.equal(lasting(trim('one', 6))[0], 6);
  assert.equal(lasting(trim('still', 16))[1], 16);
});

test('a batch of captions and markers is no step, and nothing that it did is lost by one', () => {
  const before = canvas({ v1: [clip('one', 0)], t1: [clip('said', 0)] });
  const edit = (document: CanvasDocument, ...operations: JsonObject[]) =>
    runClipEditBatch(document, operations);
  // The one batch here that makes a step; the captions and markers come on top of its result.
  const moved = edit(before, { type: 'move_clip', clipId: 'one', toSec: 1 }).document;
  const small = [
    { type: 'add_marker', atSec: 1 },
    { type: 'set_text', clipId: 'said', text: 'Hello' },
  ];
  const { document, result } = edit(moved, ...small);
  assert.deepEqual(result.nonUndoable, ['add_marker', 'set_text']);
  const stepsIn = (each: CanvasDocument) => listOf(objectOf(timelineIn(each).timelineHistory).entries).length;
  // Both batches are in the log, but the history has the step of the move alone.
  assert.deepEqual([stepsIn(document), listOf(timelineIn(document).operationHistory).length], [1, 2]);
  // Undo returns to the state before the move, when the caption had no subtitle yet. Redo has to
  // bring back "Hello" too, although it was set after the move had been recorded.
  const undone = stepTimelineHistory(timelineIn(document), 'undo', 2).data;
  assert.deepEqual([undone.tracks.v1![0]!.startTime, undone.tracks.t1![0]!.subtitle], [0, undefined]);
  const again = stepTimelineHistory(undone, 'redo', 2).data;
  assert.deepEqual([again.tracks.v1![0]!.startTime, again.tracks.t1![0]!.subtitle], [1, 'Hello']);
  const library = { type: 'import_media', assetId: 'asset:fox' };
  // An import into the library alone makes no step; one that places a clip does.
  assert.equal(stepsIn(edit(before, { ...library, addToTimeline: false }).document), 0);
  assert.equal(stepsIn(edit(before, library).document), 1);
});

test('what an operation doesn’t know, or names in two ways, is refused', () => {
  const document = canvas({ v1: [clip('clip-a', 0), clip('clip-b', 4)] });
  // The pattern for split_clip spans two faults, so it also holds that missing fields are told
  // before unknown ones.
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
  // Both are beginnings of ids that exist, and "clip" even fits two. An id has to be given in
  // full, or nothing is found.
  for (const clipId of ['cli', 'clip']) {
    const { result } = runClipEditBatch(document, [{ type: 'set_volume', clipId, volume: 1 }]);
    assert.equal(result.results[0]!.detail, `no clip is called ${clipId}`);
  }
  assert.ok(runClipEditBatch(document, [{ type: 'set_volume', clipId: 'clip-b', volume: 1 }]).result.ok);
  // One more than the limit of 50 gives a single error about the number, not 51 about "melt".
  assert.equal(validateTimelineOperations(document, Array(51).fill({ type: 'melt' })).errors.length, 1);
});

test('a batch tells of each operation how far it came', () => {
  const document = canvas({ v1: [clip('one', 0)], t1: [clip('said', 0)] });
  const mark = { type: 'add_marker', atSec: 1 };
  const lost = { type: 'set_text', clipId: 'none', text: 'a' };
  // The third operation fails: two count as applied and then rolled back, and the last two get no
  // result. The very document that went in comes back.
  const stopped = runClipEditBatch(document, [mark, mark, lost, mark, mark]);
  assert.equal(stopped.document, document);
  assert.partialDeepStrictEqual(stopped.result, { ok: false, applied: 2, failed: 1, rolledBack: true });
  assert.deepEqual(
    stopped.result.results.map(({ ok, error }) => error ?? ok),
    [true, true, 'ACTION_FAILED'],
  );
  // With the failure at the start nothing had been applied, so `rolledBack` is false.
  const first = runClipEditBatch(document, [lost, mark]).result;
  assert.match(first.note!, /nothing needed rollback/);
  assert.partialDeepStrictEqual(first, { applied: 0, rolledBack: false });

  const silences = { type: 'cut_silences', clipId: 'one' };
  // A dry run accepts a cut without ranges. The real run below refuses it before the marker ahead
  // of it is carried out.
  assert.ok(runClipEditBatch(document, [silences], { validateOnly: true }).result.ok);
  const unheard = runClipEditBatch(document, [mark, silences]).result;
  assert.deepEqual(
    unheard.results.map(({ detail }) => detail),
    ['batch not dispatched', 'local silence analysis is required before execution'],
  );

  // JSON has no Infinity, so this timeline can't be kept. The first result names the path of the
  // bad value, although adding a marker doesn't touch it.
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
  // Fades are no filters of the clip's own, and one more is missing because blur was removed
  // again. Brightness and hue from the grading don't add to the count.
  assert.equal(filters.length, EFFECT_KINDS.length - FADES.length - 1, 'a clip fades as a whole, after them');
  assert.ok(filters.includes('eq=brightness=0.2') && filters.includes('hue=h=30'), filters.join());
  // The frame comes from the project's settings, not from the 640 by 360 that the filters were
  // asked for. Without settings, as below, the operation throws.
  assert.partialDeepStrictEqual(made!.layerTransform, { x: 0, y: 0, width: 1280, height: 720 });
  const unsaved = canvas({ v1: [clip('one', 0)] }, { brevloProject: undefined });
  assert.throws(
    () => applyClipTimelineOperations(unsaved, [{ type: 'fit_video', clipId: 'one' }]),
    /fit_video 需要已保存项目的有效 settings\.width\/height/,
  );
});

test('a sound or a film that comes to what lies there already hides none of it', () => {
  const before = canvas({ v1: [clip('one', 0), clip('two', 4)], v2: [clip('over', 6, 1)] });
  const placed = (more: JsonObject) => {
    const after = applyClipTimelineOperations(before, [
      { type: 'import_media', assetId: 'node:fox', ...more },
    ]);
    // The track is found by the title of the new clip, which is then read as the last in that
    // track's list.
    const [key, clips] = Object.entries(timelineIn(after).tracks).find(([, each]) =>
      each.some(({ title }) => title === 'Fox'),
    )!;
    return `${key} ${clips.at(-1)!.startTime}`;
  };
  const told = [{}, { atSec: 1 }, { atSec: 2 }, { atSec: 1, trackId: 'v1' }].map(placed);
  // The film lasts 5 seconds. Without a time it goes to the end of v1. From 1 to 6 it meets clips
  // on v1 but fits on v2, ending just where `over` begins. From 2 to 7 it meets `over` as well and
  // gets a new track. A track that is named is used, occupied or not.
  assert.deepEqual(told, ['v1 8', 'v2 1', 'v3 2', 'v1 1']);
});

test('media are found by their asset, their card or their file', () => {
  const nodes = [
    card('note', 'text', { url: '/a.txt' }),
    card('song', 'file', { mimeType: 'audio/mpeg', path: '/song.mp3', clipTitle: 'Song', duration: 9 }),
    card('film', 'clip', { finalVideoUrl: '/film.mp4', assetSourceId: 'asset:film' }),
  ];
  // Answers the name alone: the song has a title, while the film has none and goes by the id of
  // its card.
  const found = (assetId?: string, path?: string) =>
    findCanvasMediaSource({ nodes, edges: [] }, assetId, path)?.name;
  assert.deepEqual([found('node:song'), found('asset:film'), found('node:film')], ['Song', 'film', 'film']);
  // A text card is no medium even though it has a url, and without an asset or a path nothing is
  // found.
  assert.deepEqual(
    [found(undefined, '/song.mp3'), found('node:note'), found()],
    ['Song', undefined, undefined],
  );
  const source = objectOf(findCanvasMediaSource({ nodes, edges: [] }, 'node:film', undefined));
  // The card gives no duration, so the 5 seconds are assumed here too.
  assert.partialDeepStrictEqual(source, { type: 'video', duration: 5 });
  assert.deepEqual(new Set(listOf(source.aliases)), new Set(['node:film', 'asset:film']));
});
