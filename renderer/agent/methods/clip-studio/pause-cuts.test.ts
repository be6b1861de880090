/*
 * Runs cuts through applyClipTimelineOperations on small canvases with a single film card and
 * compares the timelines that come out. The helper `cut` builds the card, applies one operation
 * and turns each clip into a short line of text: its id, its place on the timeline and where in
 * its medium it begins. The tests differ in which track holds the recording and in what lies
 * beside it, since that decides whether the whole film moves up or only a part.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { applyClipTimelineOperations, timelineIn } from './timeline-edit.ts';

/**
 * Takes the end, not the length. At speed 1 and crop 0, a second of the medium lies at the clip's
 * start plus that second.
 */
const clip = (id: string, startTime: number, end: number, more: JsonObject = {}): JsonObject => {
  const duration = end - startTime;
  return { id, startTime, duration, speed: 1, cropStart: 0, cropEnd: duration, ...more };
};

/** The pauses of "talk" are from 2 to 3 and from 6 to 8 of its medium. Answers the clips of each track, with what they show. */
function cut(tracks: Record<string, JsonObject[]>, more: JsonObject = {}) {
  const data = { ...defaultClipState(), tracks };
  const node = { id: 'film', type: 'clip_studio', position: { x: 0, y: 0 }, data };
  const canvas = { nodes: [node], edges: [] } as unknown as CanvasDocument;
  const ranges = [
    { fromSec: 2, toSec: 3 },
    { fromSec: 6, toSec: 8 },
  ];
  // `more` comes last, so a test can put another operation in place of the silence cut.
  const operation = { op: 'cut_silences', clipId: 'talk', ranges, ...more };
  const identity = { appliedAt: 1, seed: 's', counter: 0 };
  const after = timelineIn(applyClipTimelineOperations(canvas, [operation], identity));
  // The suffix that cutting adds to an id is taken off, so that pieces of one clip read alike.
  const shown = ({ id, startTime, duration, cropStart }: JsonObject) =>
    `${String(id).replace(/_s_\d+/g, '')} ${startTime}-${Number(startTime) + Number(duration)} of ${cropStart}`;
  return Object.fromEntries(Object.entries(after.tracks).map(([key, clips]) => [key, clips.map(shown)]));
}

test('a film that somebody tells gets shorter, and what lies beside his words stays there, whole', () => {
  const film = {
    v1: [clip('talk', 0, 10), clip('next', 10, 14)],
    v2: [clip('map', 5, 9)],
    a1: [clip('music', 0, 14)],
    t1: [clip('said', 3, 5), clip('end', 10, 12)],
  };
  // Three seconds go in all. The map at 5-9 has one of them before it and the pause 6-8 inside it:
  // it begins at 4, ends at 9 - 3 = 6, and loses its last two seconds without being split.
  assert.deepEqual(cut(film), {
    v1: ['talk 0-2 of 0', 'talk 2-5 of 3', 'talk 5-7 of 8', 'next 7-11 of 0'],
    v2: ['map 4-6 of 0'],
    a1: ['music 0-11 of 0'],
    t1: ['said 2-4 of 0', 'end 7-9 of 0'],
  });
  // Another one answers in the second pause.
  const { v1, a2 } = cut({ ...film, a2: [clip('answer', 6.5, 8.5)] });
  // The answer at 6.5-8.5 covers most of the pause 6-8, so only 6-6.5 is cut. The third piece of
  // "talk" therefore begins at 6.5 of its medium, and the answer moves up by 1.5.
  assert.deepEqual([v1![2], a2], ['talk 5-8.5 of 6.5', ['answer 5-7 of 0']]);
});

test('over the pictures of a film a speaker gets shorter, and the pictures stay as they were cut', () => {
  const film = {
    v1: [clip('one', 0, 7), clip('two', 7, 20)],
    a1: [clip('talk', 1, 11), clip('later', 12, 14)],
    a2: [clip('music', 0, 20)],
    t1: [clip('caption:one', 1, 7), clip('said', 4, 6)],
  };
  // "talk" begins at 1, so its pauses lie at 3-4 and 7-9 of the timeline.
  const own = ['talk 1-3 of 0', 'talk 3-6 of 3', 'talk 6-8 of 8'];
  assert.deepEqual(cut(film), {
    v1: ['one 0-7 of 0', 'two 7-20 of 0'],
    a1: [...own, 'later 12-14 of 0'],
    a2: ['music 0-20 of 0'],
    t1: ['caption:one 1-7 of 0', 'said 3-5 of 0'],
  });
});

test('what was recorded together is cut together', () => {
  const medium = { mediaId: 'm' };
  const film = {
    v1: [clip('face', 0, 10, medium)],
    a1: [clip('talk', 0, 10, medium)],
    a2: [clip('near', 0, 10)],
  };
  const pieces = (id: string) => [`${id} 0-2 of 0`, `${id} 2-5 of 3`, `${id} 5-7 of 8`];
  assert.deepEqual(cut(film), { v1: pieces('face'), a1: pieces('talk'), a2: ['near 0-7 of 0'] });
  // Track a2 has no medium in common with "talk" and is split only because it is named, here in
  // capitals.
  assert.deepEqual(cut(film, { trackIds: ['A2'] }).a2, pieces('near'));
});

test('a stretch that is cut out of a film shortens its music at the end, and takes what was said over it along', () => {
  const film = {
    v1: [clip('one', 0, 5), clip('two', 5, 10), clip('three', 10, 15)],
    a1: [clip('said', 4, 9)],
    a2: [clip('music', 0, 15)],
  };
  const stretch = { op: 'delete_range', fromSec: 5, toSec: 10 };
  const { a1, a2, v1 } = cut(film, stretch);
  assert.deepEqual(v1, ['one 0-5 of 0', 'three 5-10 of 0']);
  // What is said at 4-9 ends inside the stretch and keeps only its first second. The music
  // outlasts the stretch and the film's end, so it stays in one piece and loses five seconds at
  // its end.
  assert.deepEqual([a1, a2], [['said 4-5 of 0'], ['music 0-10 of 0']]);
  const narrated = cut(film, { ...stretch, affectAudio: true });
  // With affectAudio the music is cut where the pictures are, and jumps from 5 to 10 of its
  // medium.
  assert.deepEqual(narrated.a2, ['music 0-5 of 0', 'music 5-10 of 10']);
});
