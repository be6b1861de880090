/*
 * Checks how a drawing with declared changeable layers is read, edited and rescaled. One valid
 * file with a box and a title serves both tests. Each fault is spread over a copy of it, so a
 * refusal can only come from the field that was swapped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  readMotionParameterFile,
  rescaleMotionSceneDuration,
  updateExistingMotionSceneLayer,
} from './motion-parameter-file.ts';

const pose = { x: 100, y: 100, rotation: 0, scale: 1, opacity: 1, easing: 'linear' };
const layer = (id: string, type: string) => ({
  id,
  type,
  name: id,
  width: 50,
  height: 50,
  color: '#112233',
  ...(type === 'text' && { text: 'Hello', fontSize: 20 }),
  keyframes: [
    { ...pose, time: 0 },
    { ...pose, time: 3 },
  ],
});
const file = {
  version: 1,
  scene: {
    version: 1,
    width: 640,
    height: 360,
    fps: 24,
    duration: 4,
    background: '#ffffff',
    layers: [layer('box', 'rect'), layer('title', 'text')],
  },
  textLayerIds: ['title'],
  componentLayerId: 'box',
};

test('only declared layers of the right kind may be changed', () => {
  assert.equal(readMotionParameterFile({ ...file, textLayerIds: [] }).componentLayerId, 'box');
  // The title is a text and so cannot be the component; the box is a rect and so cannot be a text
  // layer.
  for (const fault of [{ componentLayerId: 'title' }, { textLayerIds: ['box'] }, { version: 2 }]) {
    assert.throws(() => readMotionParameterFile({ ...file, ...fault }), /motion_layers_undeclared/);
  }
  assert.throws(() => readMotionParameterFile([]), /motion_parameter_file_invalid/);
  const { scene } = readMotionParameterFile(file);
  assert.throws(() => updateExistingMotionSceneLayer(scene, 'gone', { text: 'x' }), /motion_layer_gone/);
});

test('a drawing of another length keeps its rhythm', () => {
  const { scene } = readMotionParameterFile(file);
  const lastOf = (duration: number) =>
    rescaleMotionSceneDuration(scene, duration).layers[0]?.keyframes.at(-1)?.time;
  // The last keyframe lies at 3 of 4 seconds: 3 × 2/4 = 1.5 and 3 × 8/4 = 6.
  assert.deepEqual([lastOf(2), lastOf(8)], [1.5, 6]);
});
