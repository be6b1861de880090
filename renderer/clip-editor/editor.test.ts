import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clone, type JsonObject } from '../../config/contracts/json-values.ts';
import {
  editorClip,
  editorTrack,
  FRAME,
} from '../../config/contracts/plugins/clip-project/editor-records.ts';
import { createClipEditor } from './editor.ts';
import { clipsOf } from './film/film.ts';
import { moveClips, removeClips } from './film/placing.ts';

const clip = (id: string, startTime: number) =>
  editorClip({ id, mediaId: 'film', startTime, duration: 2, cropStart: 0, cropEnd: 2 }, 'v1', FRAME);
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
  editor.seek(4.01);
  // An agent has moved the other clip and added one. Meanwhile the first is being dragged.
  editor.draft((film) => moveClips(film, new Set(['one']), 2));
  const others = clone(told[0]!) as { timeline: { tracks: { clips: JsonObject[] }[] } };
  others.timeline.tracks[0]!.clips = [clip('one', 3), clip('two', 20), clip('new', 30)];
  assert.equal(editor.load(others, told[0], false), false);
  assert.deepEqual(starts(), { one: 5, two: 20, new: 30 });
  assert.deepEqual([[...editor.view.getState().chosen], editor.playhead.getState()], [['one'], 4]);
  editor.draft(undefined);
  editor.undo();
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
  assert.equal(editor.load(project(clip('one', 0), clip('two', 15)), first, false), true);
  assert.deepEqual(
    clipsOf(editor.view.getState().film).map(({ id, startTime }) => [id, startTime]),
    [['two', 15]],
  );
  editor.load(first, undefined, true);
  editor.edit((film) => removeClips(film, new Set(['two'])));
  assert.equal(clipsOf(editor.view.getState().film).length, 2, 'a locked canvas');
});
