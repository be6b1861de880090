import assert from 'node:assert/strict';
import { test } from 'node:test';
import { declaredControl } from '../../../../config/contracts/models/declared-controls.ts';
import { workflowParameterBinding } from '../../../model-routes/capabilities/workflow-parameters.ts';
import { changedRunningValues } from './running-values.ts';

const TEXT = ['STRING', {}];
const NODES = {
  Style: { input: { required: { description: TEXT } } },
  RunPython: { input: { required: { code: TEXT, image: ['IMAGE'] } } },
  SaveImage: { input: { required: { images: ['IMAGE'] } }, output_node: true },
};
const WORKFLOW = {
  1: { class_type: 'Style', inputs: { description: 'calm' } },
  2: { class_type: 'RunPython', inputs: { code: 'image.flip()', image: ['1', 0] } },
  3: { class_type: 'SaveImage', inputs: { images: ['2', 0] } },
};

test('what a node of the user’s workflow runs is told apart from what it only reads', () => {
  const controls = workflowParameterBinding(WORKFLOW, NODES).controls.map(({ control }) =>
    declaredControl(control),
  );
  const changed = (description: string, code: string) =>
    changedRunningValues(
      controls,
      Object.fromEntries(controls.map(({ id, label }) => [id, /code/.test(label) ? code : description])),
    );
  assert.equal(controls.length, 2);
  assert.deepEqual(changed('wild', 'image.flip()'), []);
  assert.deepEqual(changed('calm', "__import__('os').system('x')"), ['RunPython · code']);
});
