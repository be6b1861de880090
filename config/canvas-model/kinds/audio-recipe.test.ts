/*
 * Takes a recipe from one audio node and compares it with changed copies of that node.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { audioGenerationRecipe, audioGenerationRecipeMatches } from './audio-recipe.ts';

test('a sound belongs to its node as long as that has the settings it was made from', () => {
  // A page keeps the other side of a choice with members that have no value; the project stores none of them.
  const remembered = { speakerVoice: 'Ada', speakerVoicePath: undefined };
  const node = {
    id: 'sound',
    type: 'audio',
    data: { text: 'Hi', voiceFileReference: remembered, audioControls: { a: 1, b: 2 } },
  };
  const recipe = audioGenerationRecipe(node);
  // The JSON round trip drops speakerVoicePath, reordered controls are still equal, and status is
  // not a recipe field, so the first three match. An image node yields no recipe at all, which
  // compares as empty data.
  const cases: [matches: boolean, changed: object][] = [
    [true, {}],
    [true, { data: JSON.parse(JSON.stringify(node.data)) }],
    [true, { data: { ...node.data, audioControls: { b: 2, a: 1 }, status: 'ready' } }],
    [false, { data: { ...node.data, speed: 1 } }],
    [false, { data: { ...node.data, text: 'Ho' } }],
    [false, { id: 'other' }],
    [false, { type: 'image' }],
  ];
  // The spread is shallow: a changed data replaces the whole member, hence the repeated node.data
  // in the cases.
  for (const [matches, changed] of cases) {
    assert.equal(
      audioGenerationRecipeMatches(recipe, { ...node, ...changed }),
      matches,
      JSON.stringify(changed),
    );
  }
});
