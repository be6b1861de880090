/*
 * Checks stagePlan with one scene whose answers can be worked out by hand, then with the default
 * scene and a damaged one. The scene spreads the default node data and moves the actor, so the id
 * actor-main comes from those defaults.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultPluginNodeData } from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { DirectorScene } from '../../../../config/contracts/plugins/director/scene.ts';
import { stagePlan } from './stage-plan.ts';

test('the plan of a stage shows where everything stands, where cameras look, and follows a step back', () => {
  const first = defaultPluginNodeData('3d-director-stage') as unknown as DirectorScene;
  const scene: DirectorScene = {
    ...first,
    actors: [{ ...first.actors[0]!, position: [12, 0, -3] }],
    cameras: [
      { id: 'side', position: [-4, 1, 0], lookAt: [0, 1, 0], cameraRotation: [0, 0, 0], fov: 50 },
      { id: 'front', position: [0, 1, 5], lookAt: [0, 1, 0], cameraRotation: [0, 0, 0], fov: 50 },
    ],
    operationHistory: [{ createdAt: 1000 }],
  };
  const { marks, box, changedAt } = stagePlan(scene);
  const find = (id: string) => marks.find((mark) => mark.id === id)!;
  // The height, 0 here, is dropped: x stays 12 and z becomes y, -3.
  assert.deepEqual([find('actor-main').x, find('actor-main').y], [12, -3]);
  // The side camera looks along positive x, a quarter turn clockwise, and the front one straight
  // to the back.
  assert.deepEqual([find('side').turn, find('front').turn], [90, 0]);
  assert.ok(
    marks.every(({ x, y }) => x > box.x && x < box.x + box.width && y > box.y && y < box.y + box.height),
  );
  assert.equal(changedAt, 1000);
  // The default scene must give other marks, or a step back could not be seen on the card.
  assert.notDeepEqual(stagePlan(first).marks, marks);
  // A damaged card is still a card.
  assert.deepEqual(stagePlan({ actors: [{ id: 'a' }] } as never).marks, []);
});
