/*
 * Checks how a requested camera is turned into trained phrases, and how a storyboard instruction
 * is divided into shared and sequence parts. The camera tests share one small grid and override
 * single members of it to provoke each refusal. The instruction test runs the same text with and
 * without the legacy flag, so that the flag alone explains the difference.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileStoryboardCameraConditioning, projectStoryboardCameraPose } from './camera-conditioning.ts';
import { scopeStoryboardInstructions } from './storyboard-instructions.ts';

/**
 * Ties go to the earlier entry, so the order in which angles are passed here affects the expected
 * poses.
 */
const phrases = (...angles: number[]) => angles.map((angle) => ({ angle, text: `at ${angle}` }));
const grid = {
  format: 'descriptor-grid-v1',
  quantization: 'nearest',
  prefix: '<sks> ',
  azimuths: phrases(0, 45, 90, 135, 180, -135, -90, -45),
  elevations: phrases(-30, 0, 30),
  distances: { wide: 'wide shot', medium: 'medium shot', close: 'close-up' },
  source: { url: 'https://example.org/angles', revision: 'a'.repeat(40) },
};

test('a camera becomes the phrases of the nearest trained pose', () => {
  // -170 lies 10 degrees from 180 and 35 from -135, so 180 wins. 15 is equally far from 0 and 30,
  // and 0 comes first.
  const camera = { horizontal: -170, vertical: 15, shotSize: 'close' };
  const { prompt, receipt } = compileStoryboardCameraConditioning({ camera, creativePrompt: 'A cat' }, grid);
  assert.equal(prompt, '<sks> at 180 at 0 close-up\nA cat');
  assert.deepEqual(receipt.applied, { horizontal: 180, vertical: 0, shotSize: 'close' });
  assert.equal(receipt.approximate, true);
  // -180 and 180 are the same direction, so the number differs but the pose hasn't changed.
  assert.equal(projectStoryboardCameraPose({ horizontal: -180, vertical: 0 }, grid).horizontalChanged, false);
  assert.equal(projectStoryboardCameraPose({ horizontal: 22.5, vertical: 0 }, grid).azimuth.angle, 0);
});

test('a grid without a source, and a camera that it does not know, are refused', () => {
  // Returns a function, because assert.throws has to make the call itself.
  const compile =
    (camera: object, declaration: object = grid) =>
    () =>
      compileStoryboardCameraConditioning({ camera, creativePrompt: '' }, declaration);
  const camera = { horizontal: 0, vertical: 0, shotSize: 'wide' };
  assert.throws(compile({ ...camera, roll: 1 }), /REQUEST_REQUIRED/);
  // An inherited property name must not pass for a shot size.
  assert.throws(compile({ ...camera, shotSize: 'toString' }), /REQUEST_REQUIRED/);
  assert.throws(compile(camera, { ...grid, source: { url: 'http://example.org' } }), /DECLARATION_INVALID/);
  assert.throws(compile(camera, { ...grid, azimuths: phrases(0, 0) }), /DECLARATION_INVALID/);
});

test('only an old instruction is split by its words', () => {
  const policy = {
    planMaximumLength: 80,
    instructionScope: {
      clauseSeparator: '[,.]',
      sequenceClausePatterns: ['\\bsequence\\b'],
      legacyLayoutPrefixes: ['^3x3 grid of '],
    },
  };
  const text = '3x3 grid of a  red cat, as one sequence, at night';
  const scope = (legacySequence: boolean, value: unknown = text) =>
    scopeStoryboardInstructions(value, { legacySequence }, policy);
  assert.deepEqual(scope(false), {
    sequenceInstruction: text,
    sharedCreativeDirection: text,
    sequenceDirectives: [],
  });
  // The layout prefix is cut from the first clause, whose rest stays shared with its double space
  // collapsed. The clause with "sequence" leaves the shared text entirely. Both directives keep
  // their original wording.
  assert.deepEqual(scope(true), {
    sequenceInstruction: text,
    sharedCreativeDirection: 'a red cat, at night',
    sequenceDirectives: ['3x3 grid of a  red cat', 'as one sequence'],
  });
  // One character more than planMaximumLength allows.
  assert.throws(() => scope(false, 'x'.repeat(81)), /SEQUENCE_INSTRUCTION_INVALID/);
  assert.doesNotThrow(() => scopeStoryboardInstructions('九宫格 一只猫，连续动作', { legacySequence: true }));
});
