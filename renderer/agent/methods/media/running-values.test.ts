/*
 * Checks that a new text for a workflow input that runs code is reported, while one for an input
 * that is merely read is not. Both tests derive their controls from the same small workflow. The
 * first passes the controls on directly; the second goes through the schema of a card's settings,
 * and then compares plain card data with what is stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { declaredControl } from '../../../../config/contracts/models/declared-controls.ts';
import { workflowParameterBinding } from '../../../model-routes/capabilities/workflow-parameters.ts';
import { schemaFor } from '../../../model-routes/node-parameters/parameter-schema.ts';
import { bringsWorkflowText, changedRunningValues, runningValuesBySchema } from './running-values.ts';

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
  // Values are keyed by control id, so the label decides which of the two gets the code; the other
  // one gets the description.
  const changed = (description: string, code: string) =>
    changedRunningValues(
      controls,
      Object.fromEntries(controls.map(({ id, label }) => [id, /code/.test(label) ? code : description])),
    );
  assert.equal(controls.length, 2);
  // "wild" differs from the workflow's "calm", but nothing runs a description, and the code is
  // still the workflow's own.
  assert.deepEqual(changed('wild', 'image.flip()'), []);
  assert.deepEqual(changed('calm', "__import__('os').system('x')"), ['RunPython · code']);
});

test('neither as a setting of its card nor with its data does such a text come to a node', () => {
  const controls = workflowParameterBinding(WORKFLOW, NODES).controls.map(({ control }) =>
    declaredControl(control),
  );
  const schema = schemaFor({ kind: 'image', controls, value: {}, route: {} } as never);
  const idOf = (input: string) => controls.find(({ label }) => label.endsWith(input))!.id;
  const [code, description] = ['code', 'description'].map(idOf) as [string, string];
  assert.deepEqual(runningValuesBySchema(schema, { [code]: 'import os' }), ['RunPython · code']);
  assert.deepEqual(runningValuesBySchema(schema, { [code]: 'image.flip()', [description]: 'wild' }), []);

  const stored = { mediaControls: { [code]: 'image.flip()' } };
  // Here the stored data count, not the workflow's default, and whether the input runs its text
  // isn't asked.
  assert.equal(bringsWorkflowText({ mediaControls: { [code]: 'import os' } }, stored), true);
  assert.equal(bringsWorkflowText(stored, stored), false);
  // The number 7 is no text, and "sharpness" lacks the form of a workflow input's id, so neither
  // counts.
  assert.equal(bringsWorkflowText({ mediaControls: { [code]: 7, sharpness: 'high' } }, stored), false);
});
