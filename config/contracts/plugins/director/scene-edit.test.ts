/*
 * Runs batches of operations on a small stage and checks the documents, results and histories that
 * come back. Most tests start from the same scene with a single figure and change just what they
 * are about. Edited scenes are also handed to the validation, evaluation and diagnosis of the
 * director, so the tests cover how these agree with the editing. Nothing is mocked, and no state
 * is shared between tests but constants, which the scene builder copies.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../json-values.ts';
import { compileCodeModel } from './code-model.ts';
import { diagnoseDirectorScene } from './diagnostics.ts';
import { evaluateDirectorScene } from './evaluation.ts';
import { SCENE_OPERATIONS } from './operations.ts';
import type { DirectorScene } from './scene.ts';
import { soundScene, validateSceneData } from './scene-data.ts';
import {
  applySceneOperations,
  EMPTY_HISTORY,
  pushHistory,
  runSceneOperations,
  type SceneDocument,
  sceneEditBatch,
  stepSceneHistory,
} from './scene-edit.ts';
import { DIRECTOR_LANGUAGES, DIRECTOR_OPERATIONS } from './scene-language.ts';

const hero = { id: 'hero', name: 'Hero', pose: 'stand', position: [0, 0, 0], rotationY: 0 } as const;
/**
 * The least that passes as a scene: it has no cameras, paths or timeline. What is given in `more`
 * replaces a whole member and isn't merged into it.
 */
const scene = (more: Partial<DirectorScene> = {}): DirectorScene => ({
  actors: [{ ...hero }],
  props: [],
  cameraPos: [0, 1.4, 4],
  cameraTarget: [0, 1, 0],
  fov: 50,
  ...more,
});
/**
 * The 7 is what a trial later reports as its revision.
 */
const stage = (data = scene()): SceneDocument => ({
  nodes: [{ id: 'stage', type: 'director_stage', data }],
  lastModified: 7,
});

test('the main camera is moved whatever others there are', () => {
  const add = { type: 'add_camera', id: 'side', position: [3, 1, 0] };
  // Only side is added here, yet the list checked below begins with camera-main as well.
  const added = sceneEditBatch(stage(), [add]).document;
  // No id is given, so the edit must reach the scene's own fov and not the camera added last.
  const moved = sceneEditBatch(added, [{ type: 'set_camera', fov: 24 }]);
  assert.ok(moved.result.ok, JSON.stringify(moved.result.results));
  const data = moved.document.nodes[0]!.data as DirectorScene;
  assert.deepEqual([data.fov, data.cameras!.map(({ id }) => id)], [24, ['camera-main', 'side']]);
});

test('a batch applies whole or not at all, and a trial gives the same ids', () => {
  // $0 and $1 stand for what the first and second operations made, and "he" is enough to find
  // hero. The ids aren't known beforehand, so a batch has to be able to refer to its own results.
  const operations = [
    { type: 'add_prop', assetId: 'crate' },
    { type: 'set_path', source: 'campath "In"\nlook target "he"\nfrom 0 1 5\ndolly in 2 3s' },
    { type: 'add_clip', kind: 'object', targetId: '$0', pathId: '$1' },
    { type: 'set_camera', fov: 35 },
  ];
  // A trial reports success, but nothing applied and the revision unchanged.
  const trial = sceneEditBatch(stage(), operations, { validateOnly: true });
  assert.deepEqual([trial.result.ok, trial.result.applied, trial.result.revision], [true, 0, 7]);
  const done = sceneEditBatch(stage(), operations, { revisionAfterApply: 8 });
  // This holds only if new ids don't depend on chance or on the time between the two runs.
  assert.deepEqual(done.result.affectedIds, trial.result.affectedIds);
  const data = done.document.nodes[0]!.data as DirectorScene;
  validateSceneData(data);
  // assert.equal is strict here, so a sound scene must come back as the very same object.
  assert.equal(soundScene(data as unknown as JsonObject), data);
  // The damaged figure goes at the end, so its index is the former length, and the message must
  // name that place.
  const damaged = { ...data, actors: [...data.actors, { ...data.actors[0], pose: 7 }] };
  assert.throws(() => validateSceneData(damaged), {
    code: 'SCENE_DATA_INVALID',
    message: `characters[${data.actors.length}] is damaged`,
  });
  assert.deepEqual(
    [data.fov, data.camPaths![0]!.lookAtTarget, data.operationHistory!.length],
    [35, 'hero', 1],
  );
  assert.match(data.compiledDsl!, /fov 35/);

  // The second operation fails, so the third is never tried and there are two results for three
  // operations.
  const broken = sceneEditBatch(stage(), [
    operations[0],
    { type: 'rename', id: 'nobody', name: 'x' },
    operations[1],
  ]);
  const { results, affectedIds, applied, note } = broken.result;
  assert.deepEqual(
    results.map(({ ok, code }) => [ok, code]),
    [
      [true, undefined],
      [false, 'OBJECT_NOT_FOUND'],
    ],
  );
  // The first operation succeeded by itself, but its prop must not be in the document, nor its id
  // among those affected.
  assert.deepEqual([affectedIds, applied, broken.document.nodes[0]!.data], [[], 0, scene()]);
  assert.match(note!, /not changed/);
  // The nearest counts outside the allowed range, one on each side.
  for (const count of [0, 51]) {
    const { result } = sceneEditBatch(stage(), Array(count).fill(operations[0]));
    assert.equal(result.results[0]!.detail, 'operations must contain 1-50 items');
  }
});

test('what was added first is gone after an undo, and an edit after it takes another way', () => {
  const before = scene();
  const next = (data: DirectorScene, operation: object) =>
    applySceneOperations(stage(data), [operation]).nodes[0]!.data as DirectorScene;
  const source = 'campath "In"\nlook at 0 1 0\nfrom 0 1 5\nhold 1s';
  const after = next(before, { type: 'set_path', source });
  let history = pushHistory(EMPTY_HISTORY, { before, after });
  const undone = stepSceneHistory(after, 'undo', 5, history);
  // Five steps are asked for and one is there, so one is taken and that is no failure. The paths
  // end as an empty list, although the scene began without the member.
  assert.deepEqual([undone.data.camPaths, undone.result.stepsTaken, undone.result.canUndo], [[], 1, false]);
  assert.equal(stepSceneHistory(undone.data, 'redo', 1, undone.history).data.camPaths!.length, 1);
  // An edit after an undo replaces the entry that could have been redone, so the history still has
  // one entry and not two.
  history = pushHistory(undone.history, { before: undone.data, after: before });
  assert.equal(history.entries.length, 1);
  // 21 is just past the limit, and is refused even though the history is far shorter.
  assert.throws(() => stepSceneHistory(before, 'undo', 21, history), /1–20/);
});

test('what is locked stays where it is, and an id that two begin with names neither', () => {
  const crate = { type: 'crate', position: [0, 0, 0], rotationY: 0, scale: 1 } as const;
  const data = scene({
    actors: [{ ...hero, locked: true }],
    props: [
      { id: 'prop_1700', ...crate },
      { id: 'prop_1701', ...crate },
    ],
  });
  // An operation that succeeds has no code, so undefined means that it went through. Each call
  // starts again from the same data.
  const codeOf = (operation: object) => runSceneOperations(data, [operation], 'stage').results[0]!.code;
  assert.equal(codeOf({ type: 'set_transform', id: 'hero', position: [1, 0, 0] }), 'ENTITY_LOCKED');
  // Both props begin with prop_17, so neither may be removed. The full id in the next line is
  // enough.
  assert.equal(codeOf({ type: 'remove', id: 'prop_17' }), 'AMBIGUOUS_ID');
  assert.equal(codeOf({ type: 'remove', id: 'prop_1700' }), undefined);
});

test('agents are told of every operation, and what they are shown can be read', () => {
  // The text for agents is checked against the table of operations, so one added there without a
  // description fails here by name.
  for (const name of Object.keys(SCENE_OPERATIONS))
    assert.ok(DIRECTOR_OPERATIONS.includes(`- ${name} {`), name);
  // The examples are cut out of the text itself and run below, so a change that makes one
  // unreadable is noticed. Their order in the text matters: the path first, then the motion.
  const [campath, motion] = [...DIRECTOR_LANGUAGES.matchAll(/```\n([^`]+)```/g)].map(([, source]) => source);
  // The example model has to stay on one line that begins with {"format, or the search finds
  // nothing.
  const model = JSON.parse(/^\{"format.*$/m.exec(DIRECTOR_LANGUAGES)![0]);
  const operations = [
    { type: 'add_character', id: 'actor-main' },
    { type: 'set_path', source: campath },
    { type: 'set_motion', source: motion },
  ];
  const { results } = runSceneOperations(scene(), operations, 'stage');
  assert.ok(
    results.every(({ ok }) => ok),
    JSON.stringify(results),
  );
  assert.equal(compileCodeModel(model).kind, 'model');
});

const clip = (id: string, pathId: string, start: number, duration: number, enabled = true) => ({
  id,
  pathId,
  start,
  duration,
  enabled,
});

test('things follow their paths, figures their motions, and what is missing is named', () => {
  // A path of one second along the x axis, with a point for each number given.
  const line = (id: string, ...xs: number[]) => ({
    id,
    label: id,
    duration: 1000,
    points: xs.map((x) => ({ position: [x, 0, 0] as const })),
  });
  // The later clip b is listed before a, so the result must not depend on the order in a track.
  const data = scene({
    camPaths: [line('there', 0, 4), line('back', 4, 0)],
    camTimeline: {
      tracks: [
        {
          id: 'way',
          kind: 'object',
          targetId: 'hero',
          orient: 'follow',
          clips: [clip('b', 'back', 1000, 1000), clip('a', 'there', 0, 1000)],
        },
        { id: 'steps', kind: 'anim', targetId: 'hero', clips: [clip('c', 'motion-walk', 0, 4000)] },
        { id: 'view', kind: 'camera', clips: [clip('d', 'gone', 0, 500)] },
      ],
    },
  });
  const at = (ms: number) => {
    const { objects } = evaluateDirectorScene(data, ms);
    const { position, rotationY } = objects.get('hero')!;
    return [position[0], rotationY];
  };
  // Half of the way from 0 to 4 is 2. At 1000 both clips give x = 4, and only the turn to -90
  // shows that the later one has taken over. Long after the end, the figure stays where the last
  // clip left it.
  assert.deepEqual(
    [at(500), at(1000), at(9000)],
    [
      [2, 90],
      [4, -90],
      [0, -90],
    ],
  );
  const { actors, camera, warnings } = evaluateDirectorScene(data, 100);
  assert.ok(actors.get('hero')!.pose.leftHip![0] > 0);
  // The one camera clip names a path that isn't there, so there is no camera, and the warning says
  // which path was missed.
  assert.deepEqual([camera, warnings], [undefined, ['MISSING_PATH:gone']]);
  // One point, no duration and no clip that plays it: a single path with several things to report.
  const short = { ...line('short', 1), duration: 0 };
  const issues = diagnoseDirectorScene({
    ...data,
    camPaths: [...data.camPaths!, short],
    characterGroups: [{ id: 'pair', memberIds: ['hero', 'nobody'] }],
  });
  assert.deepEqual(
    issues.map(({ code }) => code),
    ['MISSING_PATH', 'PATH_POINT_COUNT', 'INVALID_PATH', 'UNREFERENCED_PATH', 'DANGLING_GROUP_MEMBER'],
  );
});

test('what plays the whole of a camera path goes on playing the whole of it', () => {
  const source = (seconds: number) => `campath "In"\nlook at 0 1 0\nfrom 0 1 5\norbit right 90 ${seconds}s`;
  // The first clip gives no duration and the second asks for 1000. Setting the path again under
  // the same id makes it 8 seconds long in place of 4.
  const { data } = runSceneOperations(
    scene(),
    [
      { type: 'set_path', id: 'path', source: source(4) },
      { type: 'add_clip', id: 'whole', kind: 'camera', pathId: 'path', start: 0 },
      { type: 'add_clip', id: 'part', kind: 'camera', pathId: 'path', start: 9000, duration: 1000 },
      { type: 'set_path', id: 'path', source: source(8) },
    ],
    'stage',
  );
  const clips = data.camTimeline!.tracks.flatMap((track) => track.clips);
  // The clip that covered the whole path grows with it to 8000, while the one with a length of its
  // own keeps it.
  assert.deepEqual(
    clips.map(({ duration }) => duration),
    [8000, 1000],
  );
});
