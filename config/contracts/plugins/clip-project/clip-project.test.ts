/*
 * Takes timelines from clip state to the editor's project and back, and joins changes that were
 * made on both sides. `brevloProjectFromState` makes a project, and `clipStateFromBrevloProject`
 * reads one back on top of an earlier state. Later tests change a copy of one side and then
 * repair, rebase or merge it. The strict `equal` compares objects by identity, so where a test
 * uses it on projects, the very same object must come back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clone, type JsonObject, listOf, objectOf } from '../../json-values.ts';
import { clipStateFromBrevloProject } from './clip-state-from-project.ts';
import { type DezuDezuruTimeline, defaultClipState } from './clip-timeline.ts';
import { joinedProject, mergedProjects } from './merged-projects.ts';
import {
  brevloProjectFromState,
  rebaseEditorProject,
  repairBrevloProject,
} from './project-from-clip-state.ts';
import { assignTrackKeys } from './track-identity.ts';

/**
 * Four uncropped seconds of `film`. `more` is spread last, so it can override a default, even with
 * undefined.
 */
const clip = (id: string, startTime: number, more: JsonObject = {}) => ({
  id,
  clipIndex: 1,
  title: id,
  startTime,
  duration: 4,
  speed: 1,
  cropStart: 0,
  cropEnd: 4,
  transition: 'cut',
  mediaId: 'film',
  ...more,
});
const film = {
  id: 'film',
  name: 'film.mp4',
  path: '/film.mp4',
  assetId: 'asset:film',
  type: 'video',
  duration: 9,
};
/**
 * Fills the tracks `v1` and `t1` and leaves the others as the default state has them; `film` is
 * the whole library.
 */
const state = (v1: JsonObject[], t1: JsonObject[] = []): DezuDezuruTimeline => {
  const empty = defaultClipState();
  return { ...empty, tracks: { ...empty.tracks, v1, t1 }, mediaLibrary: [film] };
};
/**
 * A caption: it has a subtitle and no medium.
 */
const spoken = clip('one-said', 1, { subtitle: 'Hello', mediaId: undefined });

test('a timeline goes to the editor and comes back the same, and what the editor adds stays', () => {
  const before = state([clip('one', 0), clip('two', 4)], [spoken]);
  const project = brevloProjectFromState(before, 'film:cut');
  const opened = clipStateFromBrevloProject(project, before);
  // The first reading may fill in members that `before` lacks, so the second is compared with the
  // first.
  const again = clipStateFromBrevloProject(project, opened);
  assert.deepEqual(again.tracks, opened.tracks);
  assert.deepEqual(
    opened.tracks.v1!.map(({ id, startTime, cropEnd, track }) => [id, startTime, cropEnd, track]),
    [
      ['one', 0, 4, 'V1'],
      ['two', 4, 4, 'V1'],
    ],
  );
  assert.equal(opened.tracks.t1![0]!.subtitle, 'Hello');
  assert.equal(opened.mediaLibrary[0]!.assetId, 'asset:film');
  assert.equal(repairBrevloProject(project, opened, 'film:cut'), project, 'nothing to mend');

  // Edits a copy, so that `project` stays as it was made.
  const edited = clone(project) as JsonObject & { timeline: { tracks: JsonObject[] } };
  edited.ownMember = { keep: [1] };
  const track = edited.timeline.tracks.find(({ id }) => id === 'v1')!;
  const [first] = track.clips as JsonObject[];
  // `ownMember` and `ownOfClip` stand for what the editor keeps for itself, and have to survive
  // the mending below.
  Object.assign(first!, { startTime: 10, ownOfClip: 'x', transform: { scale: { x: 0.5, y: 0.5 } } });
  const saved = clipStateFromBrevloProject(edited, opened);
  const moved = saved.tracks.v1!.find(({ id }) => id === 'one')!;
  // The moved clip lasts 4 seconds from 10, so the film now ends at 14.
  assert.deepEqual([moved.startTime, saved.totalDuration], [10, 14]);
  // Half the scale makes the clip 960 wide, half of 1920, and 480 on either side centres it.
  assert.deepEqual([objectOf(moved.layerTransform).x, objectOf(moved.layerTransform).width], [480, 960]);

  // A story moved a clip and took another away while the editor was closed.
  const elsewhere = { ...saved, tracks: { ...saved.tracks, v1: [{ ...moved, startTime: 2 }] } };
  // The state decides where clips are and which exist: `one` goes to 2 and `two` is gone. The
  // editor's project still supplies `ownOfClip`.
  const mended = repairBrevloProject(edited, elsewhere, 'film:cut') as typeof edited;
  const clips = mended.timeline.tracks.find(({ id }) => id === 'v1')!.clips as JsonObject[];
  assert.deepEqual(
    clips.map(({ id, startTime, ownOfClip }) => [id, startTime, ownOfClip]),
    [['one', 2, 'x']],
  );
  assert.deepEqual(mended.ownMember, { keep: [1] });
});

test('media that are taken out of the editor stay out; those that it never had, or that a clip shows, stay', () => {
  const others = ['music', 'voice'].map((id) => ({ ...film, id, assetId: `asset:${id}` }));
  const before = { ...state([clip('one', 0)]), mediaLibrary: [film, ...others] };
  const project = brevloProjectFromState(before, 'film:cut');
  const opened = clipStateFromBrevloProject(project, before);
  const late = { ...film, id: 'late', assetId: 'asset:late' };
  // `late` joins the state after the project was made, so its absence from the project doesn't
  // mean that it was taken out.
  const current = { ...opened, mediaLibrary: [...opened.mediaLibrary, late] };
  // The editor reports `voice` alone. `music` is therefore gone, but `film` stays because the clip
  // `one` shows it.
  const items = listOf(objectOf(project.mediaLibrary).items).filter((item) => objectOf(item).id === 'voice');
  const saved = clipStateFromBrevloProject({ ...project, mediaLibrary: { items } }, current);
  const idsOf = (media: unknown) => listOf(media).map((item) => objectOf(item).id);
  // Sorted, as the order of the library isn't part of the promise.
  assert.deepEqual(idsOf(saved.mediaLibrary).sort(), ['film', 'late', 'voice']);
  const again = repairBrevloProject(objectOf(saved.brevloProject), saved, 'film:cut');
  assert.deepEqual(idsOf(objectOf(again.mediaLibrary).items).sort(), ['film', 'late', 'voice']);
});

test('what was added to the card meanwhile joins the report of the editor, and a clip that both changed is refused', () => {
  const base = state([clip('one', 0)]);
  const project = brevloProjectFromState(base, 'film:cut');
  const baseline = clipStateFromBrevloProject(project, base);
  // Others add a clip, which the project of the editor doesn't know yet.
  const tracks = { ...baseline.tracks, v1: [...baseline.tracks.v1!, clip('new', 4)] };
  const merged = rebaseEditorProject(project, baseline, { ...baseline, tracks }, 'film:cut');
  const after = clipStateFromBrevloProject(merged, baseline);
  assert.deepEqual(
    after.tracks.v1!.map(({ id, startTime }) => [id, startTime]),
    [
      ['one', 0],
      ['new', 4],
    ],
  );
  // An equal copy of the baseline counts as no change, so the project itself comes back.
  assert.equal(rebaseEditorProject(project, baseline, clone(baseline), 'film:cut'), project);
  // Here a clip that the baseline already holds has changed, which is refused, whereas an added
  // one is taken in.
  const trimmed = { ...baseline, tracks: { ...baseline.tracks, v1: [clip('one', 0, { duration: 1 })] } };
  assert.throws(() => rebaseEditorProject(project, baseline, trimmed, 'film:cut'), /clip_changed_elsewhere/);
});

test('tracks of the editor get keys of their kind, and none twice', () => {
  const track = (id: string, type = 'video') => ({ id, type });
  const project = { timeline: { tracks: [track('V1'), track('v1'), track('x7')] } };
  // Keys are given in the order of the tracks. `V1` comes first and gets `v1`, so the track whose
  // id is `v1` has to take `v2`.
  assert.deepEqual(assignTrackKeys(project), { V1: 'v1', v1: 'v2', x7: 'v3' });
  // A key that was given before is kept: `x7` holds `v1`, and the others get the next free ones.
  assert.deepEqual(assignTrackKeys(project, { x7: 'v1' }, false), { V1: 'v2', v1: 'v3', x7: 'v1' });
});

test('what a user and an agent do at the same time is both done', () => {
  // Builds a project with one track from tuples of id, duration and volume, where the volume is 1
  // unless given.
  const clips = (...lengths: [id: string, duration: number, volume?: number][]) => ({
    timeline: {
      tracks: [{ id: 'v1', clips: lengths.map(([id, duration, volume = 1]) => ({ id, duration, volume })) }],
    },
  });
  const before = clips(['a', 4], ['b', 4], ['c', 4], ['d', 4]);
  // He cuts a, takes b away and adds e, and it makes a quieter, cuts c, takes d away and adds f.
  const users = clips(['a', 1], ['c', 4], ['d', 4], ['e', 4]);
  const agents = clips(['a', 4, 0.5], ['b', 4], ['c', 2], ['f', 4]);
  // Clip `a` takes its duration from him and its volume from the agent, as they changed different
  // members. What either took away is gone, and the agent's addition stands before his.
  assert.deepEqual(mergedProjects(before, users, agents), clips(['a', 1, 0.5], ['c', 2], ['f', 4], ['e', 4]));
  const both = [clips(['a', 1]), clips(['a', 2])] as const;
  // Both changed the same member, so the user's value wins, which is the second argument.
  assert.deepEqual(mergedProjects(clips(['a', 4]), ...both), both[0]);

  // He moves a clip to another track while it is made shorter, and takes a track away on which something new lies.
  const tracks = (lying: Record<string, object[]>) => ({
    timeline: { tracks: Object.entries(lying).map(([id, clips]) => ({ id, clips })) },
  });
  const [long, short, late] = [
    { id: 'a', length: 4 },
    { id: 'a', length: 2 },
    { id: 'b', length: 1 },
  ];
  // The clip `a` lies where he put it, with the length that the agent gave it. `v3` stays although
  // he removed it, because `late` was put there meanwhile.
  assert.deepEqual(
    mergedProjects(
      tracks({ v1: [], v2: [long], v3: [] }),
      tracks({ v1: [long], v2: [] }),
      tracks({ v1: [], v2: [short], v3: [late] }),
    ),
    tracks({ v1: [short], v2: [], v3: [late] }),
  );
});

test('a report of the editor is refused only for what others have changed in the same clip, until its user has chosen', () => {
  const opened = state([clip('one', 0), clip('two', 4)]);
  const project = brevloProjectFromState(opened, 'film:cut');
  const stored = clipStateFromBrevloProject(project, opened);
  // Moves one clip in a fresh copy of the project, whichever track it lies on.
  const withStart = (id: string, startTime: number) => {
    const changed = clone(project) as JsonObject & { timeline: { tracks: { clips: JsonObject[] }[] } };
    const clips = changed.timeline.tracks.flatMap((track) => track.clips);
    clips.find((each) => each.id === id)!.startTime = startTime;
    return changed;
  };
  // What others have stored meanwhile: `two` has moved from 4 to 8.
  const current = clipStateFromBrevloProject(withStart('two', 8), stored);
  const startsOf = (given: JsonObject) =>
    clipStateFromBrevloProject(given, current).tracks.v1!.map(({ startTime }) => startTime);
  // The outcome has to be the same with either value of `isBehind`.
  for (const isBehind of [false, true]) {
    const basis = { project, state: stored, isBehind };
    // The editor moved `one` and the others `two`, so both moves are kept.
    const joined = joinedProject(withStart('one', 1), basis, current, 'film:cut');
    assert.deepEqual(startsOf(joined), [1, 8]);
    // Now both sides moved `two`, to 5 and to 8. Without a holder this throws; with one, that
    // side's start is taken, and `one` stays at 0.
    const both = (holder?: 'users' | 'others') =>
      joinedProject(withStart('two', 5), basis, current, 'film:cut', holder);
    assert.throws(() => both(), /clip_changed_elsewhere/);
    assert.deepEqual(
      [startsOf(both('users')), startsOf(both('others'))],
      [
        [0, 5],
        [0, 8],
      ],
    );
  }
});
