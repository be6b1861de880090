/*
 * Checks that the shots on the canvas and the clips in the clip editor are read as one timeline,
 * and that an edit of the story reaches both. Small builders make documents whose cards and clips
 * share asset ids, which is how the two sides find each other. A test then applies edits, projects
 * the result again and compares start times, warnings or stored tracks. The projection is kept per
 * document object, so a test that changes a document in place does so before its first reading, or
 * passes a fresh copy on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { isObject, type JsonObject, listOf, objectOf, pick } from '../../contracts/json-values.ts';
import { clipStateFromBrevloProject } from '../../contracts/plugins/clip-project/clip-state-from-project.ts';
import {
  brevloProjectFromState,
  repairBrevloProject,
} from '../../contracts/plugins/clip-project/project-from-clip-state.ts';
import { duplicateCanvasSubgraph } from '../edits/duplicate-nodes.ts';
import { clipEditorState, editorTransitions, pictureClips } from './clip-editor-state.ts';
import { appendContinuationClip } from './continuation-clip.ts';
import { authoritativeShots, buildStoryTimelineProjection } from './story-timeline.ts';
import { alignStoryTimingToAuthority, applyStoryTimelineEdits } from './story-timeline-edits.ts';

const box = { position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
/**
 * There is no endTime here, so the film counts as being as long as planned and nothing after it is
 * shifted.
 */
const shot = (id: string, startTime: number, duration: number): CanvasNode => ({
  ...box,
  id,
  type: 'video',
  data: { startTime, duration, clipTitle: id, assetId: `asset:${id}` },
});
/**
 * The title is the bare id, because the editor builder derives the asset id from it. Anything in
 * `more` overrides the defaults.
 */
const clip = (id: string, startTime: number, duration: number, more: JsonObject = {}) => ({
  id: `clip-${id}`,
  mediaId: `media-${id}`,
  startTime,
  duration,
  cropStart: 0,
  cropEnd: duration,
  title: id,
  ...more,
});
/**
 * The library entry for a clip titled a gets asset:a, the same asset as the card a, and so the two
 * are matched without an explicit binding. The member `theirs` stands for state that the story
 * does not know and must carry through an edit.
 */
const editor = (clips: JsonObject[], more: JsonObject = {}): CanvasNode => ({
  ...box,
  id: 'editor',
  type: 'file',
  data: {
    pluginId: 'clip-studio',
    legacyPluginState: {
      tracks: { v1: clips, a1: [{ id: 'sound', startTime: 0, duration: 9 }] },
      mediaLibrary: clips.map(({ mediaId, title }) => ({
        id: mediaId,
        type: 'video',
        assetId: `asset:${title}`,
      })),
      theirs: 'stays',
      ...more,
    },
  },
});
/**
 * The timestamp lies far beyond any present clock in milliseconds, yet below the largest exact
 * integer. An edit that merely wrote the current time would make the document look older.
 */
const story = (...nodes: CanvasNode[]): CanvasDocument => ({ nodes, edges: [], lastModified: 9e15 });
/**
 * Shots of 2, 3 and 4 seconds lie end to end at 0, 2 and 5, the same in both places. The editor is
 * the last node, so tests reach it as nodes[3] or at(-1).
 */
const three = (more: JsonObject[] = [{}, {}, {}]) =>
  story(
    shot('a', 0, 2),
    shot('b', 2, 3),
    shot('c', 5, 4),
    editor([clip('a', 0, 2, more[0]), clip('b', 2, 3, more[1]), clip('c', 5, 4, more[2])]),
  );
/**
 * Reads the starts from one side only, so that each side can be compared with the same expected
 * list.
 */
const times = (document: CanvasDocument, authority: 'canvas' | 'clip-studio') =>
  authoritativeShots(buildStoryTimelineProjection(document), authority).map(({ shotId, startSec }) => [
    shotId,
    startSec,
  ]);
/**
 * Takes the transitions from the stored editor state and not from the projection, which shows what
 * an edit has really written.
 */
const transitionsOf = (document: CanvasDocument) =>
  editorTransitions(clipEditorState(document.nodes.at(-1)!)!).map(({ clipAId, clipBId, type, duration }) => [
    clipAId,
    clipBId,
    type,
    duration,
  ]);

test('a new order is laid end to end in both places', () => {
  const document = three();
  const after = applyStoryTimelineEdits(document, 'canvas', [{ kind: 'reorder', shotIds: ['c', 'a', 'b'] }]);
  // c is 4 seconds long and a is 2, so a begins at 4 and b at 4 + 2 = 6.
  const expected = [
    ['c', 0],
    ['a', 4],
    ['b', 6],
  ];
  assert.deepEqual(times(after, 'canvas'), expected);
  assert.deepEqual(times(after, 'clip-studio'), expected);
  assert.deepEqual(buildStoryTimelineProjection(after).warnings, []);
  const state = clipEditorState(after.nodes.at(-1)!)!;
  // Members that the edit has no business with must survive the rewriting of the tracks.
  assert.equal(state.theirs, 'stays');
  assert.deepEqual(
    pictureClips(state).map(({ clip: { id } }) => id),
    ['clip-c', 'clip-a', 'clip-b'],
  );
  // The input must not be changed in place: the old document still has its old order.
  assert.deepEqual(times(document, 'canvas'), [
    ['a', 0],
    ['b', 2],
    ['c', 5],
  ]);
  // With 9e15 stored already, this holds only if the new stamp is counted on from the old one.
  assert.ok(after.lastModified! > document.lastModified!);
});

test('a transition belongs to one cut, and follows the order', () => {
  // Five seconds are more than either neighbour has. The stored length comes out as 2, which is
  // all that clip a has to give.
  const fade = { kind: 'transition', shotId: 'b', type: 'crossfade', durationSec: 5 };
  const faded = applyStoryTimelineEdits(three(), 'canvas', [fade]);
  assert.deepEqual(transitionsOf(faded), [['clip-a', 'clip-b', 'crossfade', 2]]);
  // The type is reported at the shot that is cut into: b carries the crossfade, while a and c keep
  // a plain cut.
  const items = buildStoryTimelineProjection(faded).items.filter(({ source }) => source === 'clip-studio');
  assert.deepEqual(
    items.map(({ transition }) => transition),
    ['cut', 'crossfade', 'cut'],
  );

  // The transition is tied to b, the shot it leads into. With c now before b, the first clip of
  // the pair changes from a to c.
  const moved = applyStoryTimelineEdits(faded, 'canvas', [{ kind: 'reorder', shotIds: ['a', 'c', 'b'] }]);
  assert.deepEqual(transitionsOf(moved), [['clip-c', 'clip-b', 'crossfade', 2]]);
  const first = applyStoryTimelineEdits(faded, 'canvas', [{ kind: 'reorder', shotIds: ['b', 'a', 'c'] }]);
  assert.deepEqual(transitionsOf(first), [], 'nothing stands before it');

  // A clip can name its own way out. Here a wipe already leads from a to b, so a cut has to be
  // stored as an entry of its own with length 0; leaving the entry out would let the wipe show
  // through.
  const ownWayOut = three([{ transition: 'wipe' }, {}, {}]);
  const cut = applyStoryTimelineEdits(ownWayOut, 'canvas', [{ ...fade, type: 'cut' }]);
  assert.deepEqual(transitionsOf(cut), [['clip-a', 'clip-b', 'cut', 0]], 'or the export would still fade');
});

test('a transition of the story is there when the clip editor opens, for the first time and later', () => {
  const fade = { kind: 'transition', shotId: 'b', type: 'crossfade', durationSec: 1 };
  // Plays the opening of the clip editor: a stored project is repaired against the state, and
  // without one a project is built from the state. Both ways end in the same conversion back, so
  // their results can be compared.
  const shownBy = (document: CanvasDocument) => {
    const state = clipEditorState(document.nodes.at(-1)!)!;
    const project = isObject(state.brevloProject)
      ? repairBrevloProject(state.brevloProject, state, 'editor')
      : brevloProjectFromState(state, 'editor');
    const { transitions, tracks } = clipStateFromBrevloProject(project, state);
    const ends = listOf(transitions).map((each) => pick(objectOf(each), ['clipAId', 'type', 'duration']));
    return { ends, clips: tracks.v1!.map(({ id, startTime, transition }) => [id, startTime, transition]) };
  };
  // The transition on the clips themselves reads as cut throughout, because after opening the real
  // one is found in the list of transitions.
  const starts = [
    ['clip-a', 0, 'cut'],
    ['clip-b', 2, 'cut'],
    ['clip-c', 5, 'cut'],
  ];
  const crossfade = { clipAId: 'clip-a', type: 'crossfade', duration: 1 };
  const first = three([{}, { transition: 'wipe' }, {}]);
  // The wipe was given on clip b without a length; opening the editor gives it 0.35 seconds.
  const wipe = { clipAId: 'clip-b', type: 'wipe', duration: 0.35 };
  assert.deepEqual(shownBy(applyStoryTimelineEdits(first, 'canvas', [fade])), {
    ends: [crossfade, wipe],
    clips: starts,
  });

  // One passage through the project form and back yields a state as the editor holds it after
  // opening. The story is then edited on top of that state.
  const stored = clipEditorState(first.nodes.at(-1)!)!;
  const opened = clipStateFromBrevloProject(brevloProjectFromState(stored, 'editor'), stored);
  const again = story(...first.nodes.slice(0, 3), {
    ...first.nodes.at(-1)!,
    data: { pluginId: 'clip-studio', legacyPluginState: opened },
  });
  const faded = applyStoryTimelineEdits(again, 'canvas', [fade]);
  // The wipe is an entry of its own by now, so the crossfade comes after it. In the first case
  // above the order was the other way round.
  assert.deepEqual(shownBy(faded), { ends: [wipe, crossfade], clips: starts });
  // Setting a cut takes away the crossfade into b, and the wipe from b to c must remain.
  const cut = { ...fade, type: 'cut', durationSec: 0 };
  assert.deepEqual(shownBy(applyStoryTimelineEdits(faded, 'canvas', [cut])).ends, [wipe]);
});

test('a copy of the clip editor and a copy of a shot stay as they are when their originals change', () => {
  // The card is bound both ways: its shot is called opening whatever the node's id is, and it
  // names clip-a as its clip.
  const bound = { ...shot('a', 0, 2), meta: { storyShotId: 'opening', timelineClipId: 'clip-a' } };
  const nodes = [bound, shot('b', 2, 3), editor([clip('a', 0, 2), clip('b', 2, 3)])];
  // Only the card a and the editor are copied. The document then holds the originals at 0 to 2,
  // the copied card at 3 and the copied editor at 4.
  const copy = duplicateCanvasSubgraph({ nodes: [bound, nodes[2]!], edges: [] }, 'freeform');
  const document = story(...nodes, ...copy.nodes);
  const shots = () => authoritativeShots(buildStoryTimelineProjection(document), 'canvas');
  // The copied card must count as a new shot under its own node id. Had it kept the name opening,
  // two cards would claim one shot.
  assert.deepEqual(
    shots()
      .map(({ shotId }) => shotId)
      .sort(),
    ['b', 'opening', copy.nodes[0]!.id].sort(),
  );
  // The copied editor begins the shot earlier by now: it still isn't the story's.
  const edits = [3, 4].map((startSec) => ({ kind: 'update', shotId: 'opening', startSec, title: 'Opening' }));
  // The edits run one after the other. After the first, the original clip begins at 3 and its copy
  // still at 0, so a choice by earliest time would send the second edit to the copy.
  const changed = edits.reduce((now, edit) => applyStoryTimelineEdits(now, 'canvas', [edit]), document);
  assert.deepEqual(changed.nodes.slice(3), copy.nodes);
  const clips = (at: number) =>
    pictureClips(clipEditorState(changed.nodes[at]!)!).map(({ clip: { title } }) => title);
  // In the original editor the clip moves from 0 to 4 and so comes after b, which begins at 2. The
  // copied editor keeps both order and titles.
  assert.deepEqual(
    [clips(2), clips(4)],
    [
      ['b', 'Opening'],
      ['a', 'b'],
    ],
  );
  assert.equal(changed.nodes[0]!.data.startTime, 4);
});

test('a new length moves what comes after the shot, sounds and captions too, and is what the next film is asked for', () => {
  // The line begins half a second into shot b, which starts at 2. The music starts at 0 with the
  // first shot.
  const line = { id: 'line', startTime: 2.5, duration: 2 };
  const music = { id: 'music', startTime: 0, duration: 60 };
  const document = three();
  // Written straight into the state that the node holds, and before any projection of this
  // document has been made.
  clipEditorState(document.nodes[3]!)!.tracks = {
    ...objectOf(clipEditorState(document.nodes[3]!)!.tracks),
    a1: [music, line],
  };
  const longer = applyStoryTimelineEdits(document, 'canvas', [
    { kind: 'update', shotId: 'a', durationSec: 10 },
  ]);
  // Shot a grows from 2 to 10 seconds. That puts b at 10, and c at 10 + 3 = 13.
  const starts = [
    ['a', 0],
    ['b', 10],
    ['c', 13],
  ];
  assert.deepEqual(times(longer, 'canvas'), starts);
  assert.deepEqual(times(longer, 'clip-studio'), starts);
  // The length is also noted as the one to ask for, separately from the duration of the film that
  // is there.
  assert.equal(longer.nodes[0]!.data.durationSeconds, 10);
  const sounds = (now: CanvasDocument) =>
    listOf(objectOf(clipEditorState(now.nodes[3]!)!.tracks).a1).map((each) => objectOf(each).startTime);
  // The line keeps its distance to b: 10 + 0.5. The music began with a and does not move.
  assert.deepEqual(sounds(longer), [0, 10.5]);
  const turned = applyStoryTimelineEdits(longer, 'canvas', [{ kind: 'reorder', shotIds: ['b', 'a', 'c'] }]);
  // Now b comes first at 0, so its line is found at 0.5.
  assert.deepEqual(sounds(turned), [0, 0.5], 'a line stays with its shot');
});

test('shots follow a film that came out longer than its script says, and keep that place', () => {
  // The script gives every shot five seconds, while `duration` is the length that the film really
  // has.
  const scripted = (id: string, startTime: number, duration: number): CanvasNode => {
    const node = shot(id, startTime, duration);
    return { ...node, data: { ...node.data, endTime: startTime + 5 } };
  };
  const document = story(
    scripted('a', 0, 8),
    scripted('b', 5, 5),
    scripted('c', 10, 4),
    scripted('d', 15, 5),
  );
  // Shot a runs 3 seconds over, so b goes from 5 to 8 and c from 10 to 13. Shot c is 1 second
  // short, which leaves a shift of 2 for d: 15 + 2 = 17.
  const expected = [
    ['a', 0],
    ['b', 8],
    ['c', 13],
    ['d', 17],
  ];
  assert.deepEqual(times(document, 'canvas'), expected);
  const named = applyStoryTimelineEdits(document, 'canvas', [{ kind: 'update', shotId: 'a', title: 'A' }]);
  // A change of title must not add the shift a second time to starts that were already moved.
  assert.deepEqual(times(named, 'canvas'), expected);
  // Shot c came out 4 seconds long, but its script asked for 5, and that wish must outlive the
  // edit.
  assert.equal(named.nodes[2]!.data.durationSeconds, 5, 'its next film is as long as was wished for');
});

test('a shot that goes on from the last one begins where that ends, also when its card was made longer', () => {
  const card = shot('a', 0, 10);
  // The script ends at 5, the film itself at 10. Starting the continuation at `endTime` would lay
  // it over the second half of the film.
  const lengthened: CanvasNode = {
    ...card,
    type: 'clip',
    data: { ...card.data, endTime: 5, durationSeconds: 10 },
  };
  const { nodes } = appendContinuationClip(story(lengthened));
  assert.deepEqual([nodes.at(-1)!.data.startTime, nodes.at(-1)!.data.endTime], [10, 15]);
});

test('a still between two shots keeps its time when they change places', () => {
  const document = three();
  const state = clipEditorState(document.nodes[3]!)!;
  // Its media id is missing from the library, so the still takes up room in the track without
  // being a shot.
  const still = { id: 'still', mediaId: 'picture', startTime: 2, duration: 2 };
  const v1 = [clip('a', 0, 2), still, clip('b', 4, 3), clip('c', 7, 4)];
  state.tracks = { ...objectOf(state.tracks), v1 };
  const moved = applyStoryTimelineEdits(document, 'canvas', [{ kind: 'reorder', shotIds: ['b', 'a', 'c'] }]);
  const placed = pictureClips(clipEditorState(moved.nodes[3]!)!).map(({ clip: each }) => [
    each.id,
    each.startTime,
  ]);
  // The still travels behind a, which it followed before. Shot b ends at 3, a at 5 and the still
  // at 7, where c begins.
  assert.deepEqual(placed, [
    ['clip-b', 0],
    ['clip-a', 3],
    ['still', 5],
    ['clip-c', 7],
  ]);
  // The canvas has no card for the still, so its shots must leave the same two seconds free.
  assert.deepEqual(buildStoryTimelineProjection(moved).warnings, []);
});

test('an exported film is no shot of its story', () => {
  // The film has neither a start nor a script. What rules it out is the edge that leads to it from
  // the editor.
  const film = { ...shot('film', 0, 9), data: { duration: 9, assetId: 'asset:film' } };
  const document = { ...three(), edges: [{ id: 'e', sourceNodeId: 'editor', targetNodeId: 'film' }] };
  const exported = { ...document, nodes: [film, ...document.nodes] };
  assert.deepEqual(times(exported, 'canvas'), times(document, 'canvas'));
});

test('a subtitle of the story is a caption of the film, until it is taken out there', () => {
  const write = (document: CanvasDocument, edit: object) =>
    applyStoryTimelineEdits(document, 'clip-studio', [{ kind: 'update', shotId: 'b', ...edit }]);
  // Captions are read from the text track t1, with the time they have there.
  const captions = (document: CanvasDocument) =>
    listOf(objectOf(clipEditorState(document.nodes[3]!)!.tracks).t1)
      .map(objectOf)
      .map(({ subtitle, startTime, duration }) => [subtitle, startTime, duration]);
  const shown = (document: CanvasDocument) =>
    authoritativeShots(buildStoryTimelineProjection(document), 'clip-studio').find(
      ({ shotId }) => shotId === 'b',
    )!.subtitle;
  const written = write(three(), { subtitle: 'Good morning' });
  // The caption takes the span of shot b, 2 to 5.
  assert.deepEqual(captions(written), [['Good morning', 2, 3]]);
  const moved = write(written, { startSec: 20, durationSec: 4 });
  assert.deepEqual(captions(moved), [['Good morning', 20, 4]]);
  assert.equal(shown(moved), 'Good morning');
  // Emptying the text removes the caption clip, and the projection then leaves the member out
  // instead of giving an empty string.
  const emptied = write(moved, { subtitle: '' });
  assert.deepEqual([captions(emptied), shown(emptied)], [[], undefined]);

  const state = clipEditorState(written.nodes[3]!)!;
  // Imitates a caption deleted inside the clip editor. The subtitle must vanish with it and not
  // live on in some other member.
  const project = { ...brevloProjectFromState(state, 'editor'), textClips: [] };
  const data = { pluginId: 'clip-studio', legacyPluginState: clipStateFromBrevloProject(project, state) };
  assert.equal(shown(story(...written.nodes.slice(0, 3), { ...written.nodes[3]!, data })), undefined);
});

test('what cannot be done leaves everything as it is', () => {
  const update = { kind: 'update', shotId: 'a' };
  // The limits are tested one step beyond: 101 edits and 501 characters are refused. A reorder has
  // to name every shot exactly once, so both a missing c and a doubled b fail.
  const cases: [unknown, string][] = [
    [[], 'STORY_TIMELINE_EDITS_INVALID'],
    [Array(101).fill({ ...update, startSec: 1 }), 'STORY_TIMELINE_EDITS_INVALID'],
    [[null], 'STORY_TIMELINE_EDIT_INVALID'],
    [[{ kind: 'odd', shotId: 'a' }], 'STORY_TIMELINE_EDIT_INVALID'],
    [[{ kind: 'reorder', shotIds: ['a', 'b'] }], 'STORY_TIMELINE_REORDER_INVALID'],
    [[{ kind: 'reorder', shotIds: ['a', 'b', 'b'] }], 'STORY_TIMELINE_REORDER_INVALID'],
    [[{ ...update, shotId: 'x', startSec: 1 }], 'STORY_TIMELINE_SHOT_UNKNOWN'],
    [[{ ...update, durationSec: 0 }], 'STORY_TIMELINE_UPDATE_INVALID'],
    [[{ ...update, title: 'x'.repeat(501) }], 'STORY_TIMELINE_UPDATE_INVALID'],
    [
      [{ kind: 'transition', shotId: 'a', type: 'spin', durationSec: 1 }],
      'STORY_TIMELINE_TRANSITION_INVALID',
    ],
  ];
  for (const [edits, code] of cases) {
    // A fresh document is used per case, and the message must equal the code exactly, since
    // callers can only tell the errors apart by it.
    assert.throws(() => applyStoryTimelineEdits(three(), 'canvas', edits as unknown[]), { message: code });
  }
});

test('both places are compared, and one can take over the times of the other', () => {
  const document = three();
  // Clip a is cut to 1 second while its card still says 2. The starts agree, so the length alone
  // causes the warning.
  const trimmed = story(
    ...document.nodes.slice(0, 3),
    editor([clip('a', 0, 1), clip('b', 2, 3), clip('c', 5, 4)]),
  );
  const [warning] = buildStoryTimelineProjection(trimmed).warnings;
  assert.deepEqual(warning!.ids, ['a', 'canvas:a', 'clip-a']);
  for (const authority of ['canvas', 'clip-studio'] as const) {
    const aligned = alignStoryTimingToAuthority(trimmed, authority);
    assert.deepEqual(buildStoryTimelineProjection(aligned).warnings, []);
    const lengths = buildStoryTimelineProjection(aligned).items.map(({ durationSec }) => durationSec);
    // The first two items are both of shot a, canvas before clip editor. They must show the length
    // of the side that was chosen.
    assert.deepEqual(lengths.slice(0, 2), authority === 'canvas' ? [2, 2] : [1, 1]);
  }
});

test('films that were only put on the canvas keep the places that they have in the clip editor', () => {
  // Without a startTime the card is projected at 0, but that zero is no statement about the story.
  const dropped = (id: string): CanvasNode => ({
    ...shot(id, 0, 5),
    data: { duration: 5, assetId: `asset:${id}` },
  });
  const placed = [clip('a', 0, 5), clip('b', 5, 4), clip('c', 9, 3)];
  const document = story(dropped('a'), dropped('b'), dropped('c'), editor(placed));
  assert.deepEqual(buildStoryTimelineProjection(document).warnings, []);
  const aligned = alignStoryTimingToAuthority(document, 'canvas');
  // Taking the canvas as the authority must not pull all three clips to 0, nor change the lengths
  // of b and c.
  assert.deepEqual(times(aligned, 'clip-studio'), times(document, 'clip-studio'));
});

test('a film that two cards show is never guessed', () => {
  // Both cards show asset:a and neither is bound, so the clip could belong to either.
  const twice = story(shot('a', 0, 2), { ...shot('a', 4, 2), id: 'again' }, editor([clip('a', 0, 2)]));
  const { items, warnings } = buildStoryTimelineProjection(twice);
  assert.deepEqual(
    warnings.map(({ code, ids }) => [code, ids]),
    [['AMBIGUOUS_ASSET_PROJECTION', ['clip-a', 'asset:a']]],
  );
  // The clip is still listed, under a shot id made from its own id.
  assert.ok(items.some(({ shotId }) => shotId === 'timeline:clip-a'));
  // The second card is now bound to the clip. It begins at 4 and the clip at 0, so the ambiguity
  // gives way to an ordinary drift.
  twice.nodes[1]!.meta = { timelineClipId: 'clip-a' };
  // The spread makes a new document object; the projection of `twice` itself has been kept since
  // the first call.
  const bound = buildStoryTimelineProjection({ ...twice });
  assert.deepEqual(
    bound.warnings.map(({ code }) => code),
    ['PROJECTION_DRIFT'],
    'unless one says which clip it is',
  );
});
