/*
 * Checks how the text of a canvas becomes the first shots of a storyboard, by passing what
 * scriptedShots returns through withScriptedShots and then reading the plan.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { scriptedShots, withScriptedShots } from './scripted-shots.ts';
import { storyboardShotPlan } from './storyboard-shots.ts';

const canvas = (...nodes: object[]) => ({ nodes, edges: [] }) as unknown as CanvasDocument;
/**
 * Blank lines part the text into six shots.
 */
const script = { id: 's', type: 'text', data: { text: 'one\n\ntwo\n\nthree\n\nfour\n\nfive\n\nsix' } };

test('a storyboard begins with the shots of the canvas, until somebody lays out another', () => {
  const settings = withScriptedShots({}, scriptedShots(canvas(script)));
  // Both 2 × 3 and 3 × 2 leave no empty cell; the tie goes to the wider grid.
  assert.deepEqual([settings.columns, settings.rows], [3, 2]);
  assert.deepEqual(
    storyboardShotPlan(settings).map(({ description }) => description),
    ['one', 'two', 'three', 'four', 'five', 'six'],
  );
  // Listed out of order on purpose: the shots must follow the start times. Clips with words also
  // displace the script.
  const clips = [5, 0].map((startTime) => ({ type: 'clip', data: { startTime, prompt: `at ${startTime}` } }));
  const ofClips = withScriptedShots({}, scriptedShots(canvas(script, ...clips)));
  assert.deepEqual(
    storyboardShotPlan(ofClips).map(({ description }) => description),
    ['at 0', 'at 5'],
  );
  const chosen = { columns: 2, rows: 2 };
  // The very same object comes back, not a copy, when a grid was chosen.
  assert.equal(withScriptedShots(chosen, scriptedShots(canvas(script))), chosen);
  assert.deepEqual(withScriptedShots({}, scriptedShots(canvas())), {});
  // More clips and longer words than a plan can hold, so both cuts are needed for the plan to pass
  // its own length check.
  const many = Array.from({ length: 60 }, (_, at) => ({
    type: 'clip',
    data: { startTime: at, prompt: 'x'.repeat(3000) },
  }));
  assert.equal(storyboardShotPlan(withScriptedShots({}, scriptedShots(canvas(...many)))).length, 25);
});
