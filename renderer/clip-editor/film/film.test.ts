/*
 * Runs the edits on small films of a few clips and compares start times, lengths and source parts
 * with fixed numbers. Short spans become editor records, and filmOf turns these into tracks, just
 * as it does with a project. The tests count on an edit leaving the film it is given unchanged,
 * since the same film often goes into several edits in a row. Times are in seconds, and deepEqual
 * is the strict one here, so types count as well as values.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { withFade } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import {
  editorClip,
  editorTrack,
  FRAME,
} from '../../../config/contracts/plugins/clip-project/editor-records.ts';
import { setLength, setSpeed, splitClips, trimClip, withSource } from './cutting.ts';
import { clipsOf, type Film, filmOf, gapsOf, withFilm } from './film.ts';
import { closeGaps, moveClips, removeClips } from './placing.ts';
import { layersAt, presenceAt } from './seen.ts';
import { cutsMeant, setTransition } from './transitions.ts';

type Span = [id: string, startTime: number, duration: number];

/**
 * An id that begins with 'a' makes an audio track, any other a video track. Each clip starts one
 * second into its source: 4 seconds long, it shows 1 to 5, which leaves a second in front for
 * trimming to bring back. `more` comes last, so it can add a lock.
 */
const track = (id: string, spans: readonly Span[], more: JsonObject = {}) =>
  editorTrack(id, id.startsWith('a') ? 'audio' : 'video', {
    clips: spans.map(([name, startTime, duration]) =>
      editorClip(
        { id: name, mediaId: 'film', startTime, duration, cropStart: 1, cropEnd: 1 + duration },
        id,
        FRAME,
      ),
    ),
    ...more,
  });
const film = (...tracks: JsonObject[]): Film => filmOf({ timeline: { tracks }, textClips: [] });
const spansOf = (edited: Film) =>
  clipsOf(edited).map(({ id, startTime, duration }) => [id, startTime, duration]);
/**
 * Three clips without a hole, 10 seconds in all. Every gap or shift in a result therefore comes
 * from the edit.
 */
const row: Span[] = [
  ['one', 0, 4],
  ['two', 4, 4],
  ['three', 8, 2],
];

test('a clip dropped on a cut is inserted there, and what follows moves on as far as it has to', () => {
  // `by` is a distance, not a target. 'three' by -7 starts at 1, inside 'one' and nearer to its
  // start than to its end, so it goes to 0 and pushes 'one' to 2 and 'two' to 6. 'two' by 1 lands
  // on free time and stays at 5, with a hole from 4 to 5.
  const cases: [moved: string, by: number, Span[]][] = [
    // To the first cut: the second clip takes the place that became free.
    [
      'three',
      -4,
      [
        ['one', 0, 4],
        ['three', 4, 2],
        ['two', 6, 4],
      ],
    ],
    // Into the first half of a clip: before it.
    [
      'three',
      -7,
      [
        ['three', 0, 2],
        ['one', 2, 4],
        ['two', 6, 4],
      ],
    ],
    // Behind a later one: they change places, and what follows stays.
    [
      'one',
      7,
      [
        ['two', 0, 4],
        ['one', 4, 4],
        ['three', 8, 2],
      ],
    ],
    // To the end of the film.
    [
      'one',
      10,
      [
        ['two', 0, 4],
        ['three', 4, 2],
        ['one', 6, 4],
      ],
    ],
    // Not before the beginning.
    ['one', -5, row],
    [
      'two',
      1,
      [
        ['one', 0, 4],
        ['two', 5, 4],
        ['three', 9, 2],
      ],
    ],
  ];
  for (const [moved, by, expected] of cases) {
    assert.deepEqual(
      spansOf(moveClips(film(track('v1', row)), new Set([moved]), by)),
      expected,
      `${moved} ${by}`,
    );
  }
});

test('what is heard and shown over a picture goes along when that is moved or pushed, and music stays', () => {
  const sounds: Span[] = [
    ['line of one', 1, 2],
    ['line of two', 5, 4],
  ];
  const whole = film(
    track('v2', [['inset', 8.5, 1]]),
    track('v1', row),
    track('a1', sounds),
    track('a2', [['music', 0, 10]]),
  );
  const startsOf = (edited: Film) =>
    ['inset', 'line of one', 'line of two', 'music'].map(
      (name) => clipsOf(edited).find(({ id }) => id === name)!.startTime,
    );
  // At half speed 'one' lasts 8, so 'two' and 'three' start 4 later, and so do the line and the
  // inset over them. The music begins before the first picture that moved and therefore belongs to
  // none.
  assert.deepEqual(startsOf(setSpeed(whole, 'one', 0.5, 0.04)), [12.5, 1, 9, 0]);
  assert.deepEqual(startsOf(moveClips(whole, new Set(['three']), -4)), [4.5, 1, 7, 0]);
  assert.deepEqual(startsOf(moveClips(whole, new Set(['line of two']), 1)), [8.5, 1, 6, 0]);
  const overCut = film(track('v1', row), track('a1', [['line over the cut', 3, 3]]));
  // The line from 3 to 6 begins over 'one' and is no longer than it, so it follows 'one', which is
  // pushed from 0 to 2.
  assert.equal(clipsOf(moveClips(overCut, new Set(['three']), -8)).at(-1)!.startTime, 5);
  const locked = film(track('v1', row), track('a1', sounds, { locked: true }));
  // A locked track isn't carried along: the line stays at 5 though its picture now starts at 8.
  assert.equal(clipsOf(setSpeed(locked, 'one', 0.5, 0.04)).at(-1)!.startTime, 5);
});

test('clips go to other tracks of their kind, and stay where a track is locked', () => {
  const both = film(track('v2', []), track('v1', row), track('a1', []));
  // The step of -1 leads to v2, one video track further to the front. 'three' doesn't close the
  // hole that is left on v1.
  const moved = moveClips(both, new Set(['two']), 0, -1);
  assert.deepEqual(
    moved.map(({ clips }) => clips.map(({ id, trackId }) => `${id} ${trackId}`)),
    [['two v2'], ['one v1', 'three v1'], []],
  );
  // a1 lies below v1 but is of another kind, so it doesn't count as a step.
  assert.deepEqual(moveClips(both, new Set(['two']), 0, 1), both, 'there is no third one');
  const locked = film(track('v2', [], { locked: true }), track('v1', row));
  assert.deepEqual(moveClips(locked, new Set(['two']), 0, -1)[0]!.clips, []);
});

test('a clip is trimmed as far as its neighbours and its source go, also backwards', () => {
  const apart = film(
    track('v1', [
      ['one', 0, 2],
      ['two', 3, 4],
    ]),
  );
  // The source ends at 6. 'two' shows 1 to 5 of it and can grow by one second at either end.
  const options = { sourceLength: 6, frame: 0.04 };
  const trimmed = (id: string, edge: 'start' | 'end', to: number, from = apart) => {
    const clip = clipsOf(trimClip(from, id, edge, to, options)).find((each) => each.id === id)!;
    return [clip.startTime, clip.duration, clip.inPoint, clip.outPoint];
  };
  assert.deepEqual(trimmed('two', 'start', 4), [4, 3, 2, 5]);
  // Two limits meet at 2 here: 'one' ends there, and the source has one second in front of the
  // clip.
  assert.deepEqual(trimmed('two', 'start', 0), [2, 5, 0, 5]);
  assert.deepEqual(trimmed('two', 'end', 20), [3, 5, 1, 6]);
  // Here the neighbour is the limit: 'two' starts at 3, before the source would run out.
  assert.deepEqual(trimmed('one', 'end', 20), [0, 3, 1, 4]);
  const back = apart.map((each) => ({
    ...each,
    clips: each.clips.map((clip) => ({ ...clip, reversed: true })),
  }));
  // Played backwards, a clip begins with the end of its part: a second off the start takes
  // outPoint from 5 to 4, and a second off the end takes inPoint from 1 to 2.
  assert.deepEqual(trimmed('two', 'start', 4, back), [4, 3, 1, 4]);
  assert.deepEqual(trimmed('two', 'end', 6, back), [3, 3, 2, 5]);
});

test('a transition stays between clips that touch, follows the last part of a clip, and holds the next picture', () => {
  const plain = film(track('v1', row));
  // The transition fills the last second before the cut at 4, from 3 to 4, so at 3.5 it is half
  // done.
  const faded = setTransition(plain, cutsMeant(plain, 3.5, new Set())[0]!, { duration: 1 });
  const [layer] = layersAt(faded, 3.5, 0);
  assert.deepEqual([layer!.clip.id, layer!.next?.clip.id, layer!.next?.progress], ['one', 'two', 0.5]);
  // The next clip waits on its first picture, at 1 in its source, until the cut is reached.
  assert.equal(layer!.next?.sourceTime, 1);
  const split = splitClips(faded, 2, new Set());
  const parts = clipsOf(split);
  // The second part keeps the cut with 'two', so the transition has to name its new id.
  assert.equal(split[0]!.transitions[0]!.clipAId, parts[1]!.id);
  assert.deepEqual([parts[0]!.outPoint, parts[1]!.inPoint], [3, 3]);
  // 'two' comes up from 4 to 2. The transition outlives that just because it isn't judged before
  // the clips touch again.
  const shorter = setLength(faded, 'one', 2, { sourceLength: 9, frame: 0.04 });
  assert.deepEqual([clipsOf(shorter)[1]!.startTime, shorter[0]!.transitions.length], [2, 1]);
  const gone = removeClips(faded, new Set(['one']));
  assert.deepEqual(gone[0]!.transitions, []);
  assert.deepEqual(spansOf(closeGaps(gone, new Set())), [
    ['two', 0, 4],
    ['three', 4, 2],
  ]);
});

test('a slower clip lasts longer, and shows the same part of its source, however often one tries', () => {
  const speeds = [0.95, 0.85, 0.7, 0.55, 0.5];
  // Speeds are absolute, not multiplied: the last one, 0.5, makes 4 seconds into 8. Lengths such
  // as 4 / 0.95 don't fit steps of 0.04, so rounding that piled up from try to try would show in
  // outPoint.
  const slowed = speeds.reduce((now, speed) => setSpeed(now, 'one', speed, 0.04), film(track('v1', row)));
  assert.deepEqual(spansOf(slowed), [
    ['one', 0, 8],
    ['two', 8, 4],
    ['three', 12, 2],
  ]);
  assert.equal(clipsOf(slowed)[0]!.outPoint, 5);
  assert.deepEqual(spansOf(setSpeed(slowed, 'one', 2, 0.04)), [
    ['one', 0, 2],
    ['two', 2, 4],
    ['three', 6, 2],
  ]);
});

test('another file takes the place of a clip, and what follows comes up where it is shorter', () => {
  const placed = (length: number) => spansOf(withSource(film(track('v1', row)), 'one', 'new', length));
  assert.deepEqual(placed(Number.POSITIVE_INFINITY), row);
  assert.deepEqual(placed(3), [
    ['one', 0, 3],
    ['two', 3, 4],
    ['three', 7, 2],
  ]);
  // The new file is shown from its beginning, not from second 1 like the old one, and the clip
  // keeps its 4 seconds.
  const [clip] = clipsOf(withSource(film(track('v1', row)), 'one', 'new', 10));
  assert.deepEqual([clip!.mediaId, clip!.inPoint, clip!.outPoint], ['new', 0, 4]);
});

test('a clip fades at its own ends, which its parts no longer have', () => {
  const fades = withFade(withFade([], 'fade-in', 1), 'fade-out', 2);
  const whole = film(track('v1', [['one', 0, 4]])).map((each) => ({
    ...each,
    clips: each.clips.map((clip) => ({ ...clip, effects: fades })),
  }));
  const presences = (edited: Film) =>
    [0.5, 1.5, 2.5, 3, 4].map((time) => {
      // After the split both parts touch at 2, and the later one counts from there on.
      const clip = clipsOf(edited).findLast(({ startTime }) => startTime <= time)!;
      return presenceAt(clip, time);
    });
  assert.deepEqual(presences(whole), [0.5, 1, 0.75, 0.5, 0]);
  // Were both fades kept on both parts, the first would already fade out before 2 and the value at
  // 1.5 would fall below 1.
  assert.deepEqual(presences(splitClips(whole, 2, new Set())), [0.5, 1, 0.75, 0.5, 0]);
});

test('captions lie on their tracks here, and apart from them in the project', () => {
  const title = { id: 'title', trackId: 't1', startTime: 1, duration: 2, text: 'Hello' };
  const project = {
    own: 1,
    timeline: { tracks: [editorTrack('t1', 'text'), track('v1', row)] },
    textClips: [title],
  };
  const moved = moveClips(filmOf(project), new Set(['title']), 1);
  const next = withFilm(project, moved) as typeof project;
  assert.deepEqual(
    [next.own, next.textClips, next.timeline.tracks[0]!.clips],
    [1, [{ ...title, startTime: 2 }], []],
  );
});

test('what is black is found before the first picture, and not where another track shows one', () => {
  const edited = film(
    track('v2', [['over', 5, 3]]),
    track('v1', [
      ['one', 1, 4],
      ['two', 8, 2],
      ['three', 12, 1],
    ]),
  );
  // 'over' covers the hole on v1 from 5 to 8. What is left is 0 to 1 before 'one' and 10 to 12
  // before 'three'.
  assert.deepEqual(
    gapsOf(edited).map(({ from, next }) => [from, next.id]),
    [
      [0, 'one'],
      [10, 'three'],
    ],
  );
  assert.deepEqual(gapsOf(closeGaps(film(track('v1', [['one', 1, 4]])), new Set())), []);
});
