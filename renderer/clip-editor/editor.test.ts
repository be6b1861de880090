import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clone, type JsonObject } from '../../config/contracts/json-values.ts';
import type { TimelineMediaEntry } from '../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  editorClip,
  editorTrack,
  FRAME,
} from '../../config/contracts/plugins/clip-project/editor-records.ts';
import { createCommands } from './commands.ts';
import { createClipEditor } from './editor.ts';
import { captionLook } from './film/captions.ts';
import { clipsOf, type FilmTrack } from './film/film.ts';
import { moveClips, removeClips } from './film/placing.ts';
import type { MediaStore } from './player/media.ts';

/**
 * Two seconds long, on track v1 and from the medium 'film', unless a test spreads other values
 * over it.
 */
const clip = (id: string, startTime: number) =>
  editorClip({ id, mediaId: 'film', startTime, duration: 2, cropStart: 0, cropEnd: 2 }, 'v1', FRAME);
/**
 * At 25 frames a second a frame lasts 0.04 seconds, which the expected times rest on.
 */
const project = (...clips: JsonObject[]): JsonObject => ({
  settings: { ...FRAME, frameRate: 25 },
  timeline: { tracks: [editorTrack('v1', 'video', { clips })] },
  textClips: [],
  mediaLibrary: { items: [] },
});

test('undo takes back only the own steps, whatever others have done since', () => {
  const told: JsonObject[] = [];
  const editor = createClipEditor((each) => told.push(each));
  const starts = () =>
    Object.fromEntries(clipsOf(editor.view.getState().film).map(({ id, startTime }) => [id, startTime]));
  editor.load(project(clip('one', 0), clip('two', 10)), undefined, false);
  editor.edit((film) => moveClips(film, new Set(['one']), 3));
  editor.choose(['one']);
  // 4.01 seconds are 100.25 frames; the playhead settles on frame 100, which is 4 seconds.
  editor.seek(4.01);
  // An agent has moved the other clip and added one. Meanwhile the first is being dragged.
  editor.draft((film) => moveClips(film, new Set(['one']), 2));
  // A copy, because `told[0]` is the very object the editor holds as its project and is also
  // passed as the known state below; changing it in place would spoil both.
  const others = clone(told[0]!) as { timeline: { tracks: { clips: JsonObject[] }[] } };
  others.timeline.tracks[0]!.clips = [clip('one', 3), clip('two', 20), clip('new', 30)];
  // The known state is the current project itself, so the given one is taken as it is and nothing
  // of the user's own is left to tell.
  assert.equal(editor.load(others, told[0], false), false);
  // The draft is applied again to what was loaded: 3 from the others' project plus 2 from the drag
  // makes 5.
  assert.deepEqual(starts(), { one: 5, two: 20, new: 30 });
  assert.deepEqual([[...editor.view.getState().chosen], editor.playhead.getState()], [['one'], 4]);
  // Undo doesn't drop a draft; left in place, it would show clip one at 2 instead of 0.
  editor.draft(undefined);
  editor.undo();
  // The project is no longer the one the step ended with, so the step is merged in reverse: clip
  // one goes back from 3 to 0, while 20 and the new clip stay.
  assert.deepEqual(starts(), { one: 0, two: 20, new: 30 });
  editor.redo();
  assert.deepEqual(starts(), { one: 3, two: 20, new: 30 });
});

test('an edit that crossed with one of others is brought onto theirs', () => {
  const told: JsonObject[] = [];
  const editor = createClipEditor((each) => told.push(each));
  const first = project(clip('one', 0), clip('two', 10));
  editor.load(first, undefined, false);
  editor.edit((film) => removeClips(film, new Set(['one'])));
  // The others knew only `first`, so the removal is merged with their move of clip two. The answer
  // is true because the result differs from what they gave.
  assert.equal(editor.load(project(clip('one', 0), clip('two', 15)), first, false), true);
  assert.deepEqual(
    clipsOf(editor.view.getState().film).map(({ id, startTime }) => [id, startTime]),
    [['two', 15]],
  );
  // Without a known state nothing is merged: the given project replaces the editor's, and both
  // clips are back.
  editor.load(first, undefined, true);
  editor.edit((film) => removeClips(film, new Set(['two'])));
  assert.equal(clipsOf(editor.view.getState().film).length, 2, 'a locked canvas');
});

test('films that are chosen one after the other follow each other, and sounds lie under them, as long as they are', () => {
  const editor = createClipEditor(() => {});
  const media = new Map([
    ['film', { kind: 'video', duration: 4 }],
    ['music', { kind: 'audio', duration: 60 }],
    ['voice', { kind: 'audio', duration: 3 }],
  ]);
  const store = { get: (id: unknown) => media.get(String(id)) } as unknown as MediaStore;
  const { insert } = createCommands({ editor, media: store }, () => {});
  const tracks = [editorTrack('v1', 'video'), editorTrack('a1', 'audio')];
  editor.load({ ...project(), timeline: { tracks } }, undefined, false);
  // The films take 0 to 4 and 4 to 8. The music is cut from 60 seconds to those 8 and fills a1, so
  // the voice needs a new track, a2, and keeps its 3 seconds.
  for (const id of ['film', 'film', 'music', 'voice']) insert({ id } as TimelineMediaEntry);
  assert.deepEqual(
    clipsOf(editor.view.getState().film).map(({ mediaId, trackId, startTime, duration }) => [
      mediaId,
      trackId,
      startTime,
      duration,
    ]),
    [
      ['film', 'v1', 0, 4],
      ['film', 'v1', 4, 4],
      ['music', 'a1', 0, 8],
      ['voice', 'a2', 0, 3],
    ],
  );
});

test('a crossfade is chosen with its settings, goes before its clips do, and the next one is made at the next cut', () => {
  const editor = createClipEditor(() => {});
  const media = { get: () => undefined } as unknown as MediaStore;
  // With `assert.fail` as the callback, the test fails as soon as a command calls it.
  const { crossfade, remove } = createCommands({ editor, media }, assert.fail);
  editor.load(project(clip('one', 0), clip('two', 2), clip('three', 4)), undefined, false);
  const state = () => {
    // The project has a single track, so the first one holds every clip and transition.
    const [{ clips, transitions }] = editor.view.getState().film as [FilmTrack];
    return [clips.length, transitions.map(({ clipAId }) => clipAId)];
  };
  editor.seek(2);
  crossfade();
  editor.seek(4);
  crossfade();
  assert.deepEqual(state(), [3, ['one', 'two']]);
  remove();
  assert.deepEqual(state(), [3, ['one']]);
  // With its crossfade gone, this takes clips: one of three is left, and the crossfade at the
  // first cut can't outlast its second clip.
  remove();
  assert.deepEqual(state(), [1, []]);

  // Clip two ends at 4 and three starts at 5; the gap doesn't keep the crossfade from being made.
  editor.load(project(clip('one', 0), clip('two', 2), clip('three', 5)), undefined, false);
  editor.choose(['one', 'two', 'three']);
  crossfade();
  assert.deepEqual(state(), [3, ['one', 'two']], 'all that are chosen go over into each other');
  assert.equal(editor.view.getState().chosen.size, 3);
});

test('a medium lies where it is dropped, and pushes no voice away; music ends with the last picture', () => {
  const editor = createClipEditor(() => {});
  const media = { get: () => ({ kind: 'audio', duration: 9 }) } as unknown as MediaStore;
  const { insert, add, endWithPictures } = createCommands({ editor, media }, assert.fail);
  const tracks = ['a1', 'a2'].map((id) => editorTrack(id, 'audio'));
  const film = editorTrack('v1', 'video', { clips: [clip('one', 0), clip('two', 4)] });
  editor.load({ ...project(), timeline: { tracks: [film, ...tracks] } }, undefined, false);
  insert({ id: 'voice' } as TimelineMediaEntry, { at: 3, trackId: 'a2' });
  // From 0 to 6 the music would run into the voice, which starts at 3 on a2, so it lands on a1
  // although a2 was asked for.
  add('music', { at: 0, trackId: 'a2' });
  const sounds = () =>
    clipsOf(editor.view.getState().film)
      .filter(({ mediaId }) => mediaId !== 'film')
      .map(({ mediaId, trackId, startTime, duration }) => [mediaId, trackId, startTime, duration]);
  assert.deepEqual(sounds(), [
    ['music', 'a1', 0, 6],
    ['voice', 'a2', 3, 3],
  ]);
  // The pictures now end at 2 instead of 6, and the music is to follow them.
  editor.edit((film) => removeClips(film, new Set(['two'])));
  endWithPictures();
  assert.deepEqual(sounds()[0], ['music', 'a1', 0, 2]);
});

test('what is said becomes subtitles, and those of another language take the place of the first', () => {
  const editor = createClipEditor(() => {});
  const words = new Map([['one', 'Good morning.']]);
  const media = { get: (id: string) => ({ words: words.get(id) }) } as unknown as MediaStore;
  const { subtitles, title } = createCommands({ editor, media }, () => {});
  // Clip one lies at 0 and the music at 3. The store has no words for the music, so it yields no
  // subtitle.
  const said = ['one', 'music'].map((mediaId, at) => ({ ...clip(mediaId, 3 * at), mediaId, trackId: 'a1' }));
  editor.load(
    { ...project(), timeline: { tracks: [editorTrack('a1', 'audio', { clips: said })] } },
    undefined,
    false,
  );
  title('The lake');
  subtitles();
  // The second run opens another text track in front and hides the first run's. The title's track
  // stays visible, since its caption is in the centre and not at the bottom.
  subtitles();
  const texts = editor.view.getState().film.filter(({ type }) => type === 'text');
  assert.deepEqual(
    texts.map(({ clips, hidden }) => [
      clips.map(({ startTime, duration, text }) => [startTime, duration, text]),
      hidden,
    ]),
    [
      [[[0, 2, 'Good morning.']], false],
      [[[0, 2, 'Good morning.']], true],
      [[[0, 3, 'The lake']], false],
    ],
  );
  assert.deepEqual([...editor.view.getState().chosen], [texts[0]!.clips[0]!.id]);
});

test('a sound that is chosen gets its subtitle; a title comes to the playhead all the same', () => {
  const editor = createClipEditor(() => {});
  const media = { get: () => ({ words: 'Good morning' }) } as unknown as MediaStore;
  const { title, subtitle } = createCommands({ editor, media }, () => {});
  const said = ['one', 'two'].map((id, at) => ({ ...clip(id, 1 + 2 * at), trackId: 'a1' }));
  editor.load(
    { ...project(), timeline: { tracks: [editorTrack('a1', 'audio', { clips: said })] } },
    undefined,
    false,
  );
  // The subtitle takes the sound's words and its 2 seconds, not 'Hello'; the title keeps its own
  // text and 3 seconds.
  for (const write of [subtitle, title]) {
    editor.choose(['one']);
    write('Hello');
  }
  editor.choose(['two']);
  subtitle('Hello');
  const looks = clipsOf(editor.view.getState().film.filter(({ type }) => type === 'text')).map((each) => [
    each.trackId,
    each.startTime,
    each.duration,
    captionLook(each, editor.frame()).position,
    each.text,
  ]);
  // The title overlaps the first subtitle on t1 and so opens t2 in front. The second subtitle,
  // from 3 to 5, fits on t1, where the first ends at 3.
  assert.deepEqual(looks, [
    ['t2', 1, 3, 'center', 'Hello'],
    ['t1', 1, 2, 'bottom', 'Good morning'],
    ['t1', 3, 2, 'bottom', 'Good morning'],
  ]);
});
