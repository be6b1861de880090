/*
 * Checks the rules by which a stored timeline becomes the list of clips, the track policy and the
 * pixel boxes that exports work from. Small hand-written states go in, and the results or error
 * messages are compared as a whole. The policy is built directly from a state, while clips come
 * from testTimeline or from a bare node.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clipVideoPlacement, createExportTrackPolicy, normalizeTimeline } from './export-timeline.ts';
import { testTimeline } from './test-timeline.ts';

test('tracks lie as their editor shows them, and new ones below the next higher number', () => {
  const cases: [keys: string[], frontToBack: string[], layers: string[]][] = [
    [
      ['v1', 'v2', 'v3'],
      ['v2', 'v1'],
      ['v1', 'v2', 'v3'],
    ],
    [
      ['v1', 'v2', 'v3'],
      ['v1', 'v3'],
      ['v2', 'v3', 'v1'],
    ],
    [['v10', 'v2', 'v1'], [], ['v1', 'v2', 'v10']],
  ];
  // In the second case the editor's order v1, v3 is reversed to v3, v1. The unknown v2 then goes
  // in just below v3, the first layer with a higher number, which gives v2, v3, v1.
  for (const [keys, frontToBack, layers] of cases) {
    const tracks = Object.fromEntries(keys.map((key) => [key, []]));
    // The editor has names of its own for some of them.
    const timeline = { tracks: frontToBack.map((key) => ({ id: `own-${key}` })) };
    const brevloTrackIds = Object.fromEntries(frontToBack.map((key) => [`own-${key}`, key]));
    const { backToFront } = createExportTrackPolicy({ tracks, brevloTrackIds, brevloProject: { timeline } });
    assert.deepEqual(keys.toSorted(backToFront), layers);
  }
});

test('what is hidden isn’t seen, what is muted or beside a solo isn’t heard', () => {
  const tracks = { v1: [], a1: [], a2: [], t1: [] };
  const editor = { timeline: { tracks: [{ id: 'v1', hidden: true, muted: true }] } };
  const policy = (trackStates: object) =>
    createExportTrackPolicy({ tracks, brevloProject: editor, trackStates });
  assert.equal(policy({}).visible('v1'), false);
  // A state stored by us wins over the editor's flag for the same track.
  assert.equal(policy({ v1: { hidden: false } }).visible('v1'), true);
  const heard = (states: object) => Object.keys(tracks).filter(policy(states).audible);
  assert.deepEqual(heard({}), ['a1', 'a2']);
  assert.deepEqual(heard({ a2: { solo: true } }), ['a2']);
  // Solo on a text track silences nothing, since only video and audio tracks are played.
  assert.deepEqual(heard({ t1: { solo: true } }), ['a1', 'a2']);
});

test('a timeline is read from new and old nodes, and refused when there is nothing to export', () => {
  // The unreadable start counts as 0 and the text '2' as a number, so the end is 2. The key v1
  // replaces the clip's own track field.
  const { items, duration } = testTimeline({ v1: [{ track: 'V1', startTime: 'abc', duration: '2' }] });
  assert.deepEqual([items[0]?.track, duration], ['v1', 2]);
  const read =
    (data: object, type = 'clip') =>
    () =>
      normalizeTimeline({ nodes: [{ id: 'editor', type, data }] } as never, 'editor');
  assert.equal(read({ tracks: { a1: [{ startTime: 1, duration: 2 }] } })().duration, 3);
  assert.throws(read({ tracks: {} }, 'file'), { message: 'clip_state_invalid' });
  // The clip ends at -2 + 2 = 0, and a timeline that doesn't reach beyond 0 has nothing to export.
  assert.throws(read({ tracks: { v1: [{ startTime: -2, duration: 2 }] } }), {
    message: 'clip_timeline_empty',
  });
});

test('the bounds of a layer are measured on the project’s canvas', () => {
  const layer = { x: 960, y: 540, width: 960, height: 270, fitMode: 'cover' };
  const [item] = testTimeline({ v1: [{ duration: 1, layerTransform: layer }] }).items;
  const brevloProject = { settings: { width: 1920, height: 1080 } };
  // Both axes shrink to a third, 640/1920 and 360/1080, so x goes from 960 to 320 and the height
  // from 270 to 90.
  const placed = { x: 320, y: 180, width: 320, height: 90, fitMode: 'cover' };
  assert.deepEqual(clipVideoPlacement(item!, { brevloProject }, 640, 360), placed);
});
