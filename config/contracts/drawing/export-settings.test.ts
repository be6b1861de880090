/*
 * Checks which scene an export uses and how bad input is refused, then holds the agent contracts
 * against the normaliser and the argument validator. The contract's example serves as the base for
 * the layers that the export schema must take or refuse.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateArguments } from '../agents/tool-arguments.ts';
import {
  DRAWING_ANIMATION_PRESET,
  type DrawingPathLayer,
  defaultDrawingScene,
  drawingAnimationExportContract,
  drawingSceneAgentContract,
  normalizeDrawingScene,
  resolveDrawingAnimationExportSettings,
} from '../drawingAnimation.ts';

const drawing = (drawingScene?: unknown) => ({
  type: 'file',
  data: { customNodeTypeId: DRAWING_ANIMATION_PRESET.id, drawingScene },
});

test('a film is made of the saved drawing, or of a complete one that was handed over', () => {
  const saved = { ...defaultDrawingScene(), duration: 1 };
  // The unknown zoom is to be dropped from the scene, whereas quality beside it is to be kept.
  const given = { ...defaultDrawingScene(), zoom: 2 };
  assert.deepEqual(resolveDrawingAnimationExportSettings(drawing(saved)), { scene: saved });
  assert.deepEqual(
    resolveDrawingAnimationExportSettings(drawing(saved), { scene: given, format: 'mov-alpha', quality: 3 }),
    { scene: defaultDrawingScene(), format: 'mov-alpha', quality: 3 },
  );
  // Undefined settings mean the saved scene, but null is an error and {} does not fall back to it.
  // The last case lacks a scene as well, so it also fixes that the format is checked first.
  const refusals: [node: { type: string; data: object }, settings: unknown, code: string][] = [
    [{ ...drawing(saved), type: 'video' }, undefined, 'DRAWING_SOURCE_NODE_INVALID'],
    [drawing(saved), null, 'DRAWING_EXPORT_SETTINGS_INVALID'],
    [drawing(saved), {}, 'DRAWING_SCENE_REQUIRED'],
    [drawing(), undefined, 'DRAWING_SCENE_REQUIRED'],
    [drawing(saved), { format: 'webm' }, 'DRAWING_EXPORT_FORMAT_INVALID'],
  ];
  for (const [node, settings, code] of refusals) {
    assert.throws(() => resolveDrawingAnimationExportSettings(node, settings), { code });
  }
});

test('what agents are told of a drawing is valid, and each gets a copy', () => {
  const first = drawingSceneAgentContract();
  assert.deepEqual(normalizeDrawingScene(first.example), first.example);
  const required = 'version width height fps duration background layers';
  assert.deepEqual(first.schema.required, required.split(' '));
  // Taken as text before the changes below, which reach into nested objects: a shared part would
  // show up in the second text.
  const untouched = JSON.stringify([drawingSceneAgentContract(), drawingAnimationExportContract()]);
  first.schema.properties.layers!.items = {};
  first.example.layers.pop();
  assert.equal(JSON.stringify([drawingSceneAgentContract(), drawingAnimationExportContract()]), untouched);
});

test('the schema of an export takes what each kind of layer needs', () => {
  const { settingsSchema } = drawingAnimationExportContract();
  const { example } = drawingSceneAgentContract();
  // What is left in `common` is what all layer types share; its type is overwritten for each case.
  const { points, strokeWidth, ...common } = example.layers[0] as DrawingPathLayer;
  // Any error counts as a refusal, so the accepted cases are needed to show that the rest of the
  // settings is valid.
  const accepts = (layer: object) => {
    try {
      validateArguments(settingsSchema, { scene: { ...example, layers: [layer] }, format: 'mp4' });
      return true;
    } catch {
      return false;
    }
  };
  // strokeWidth is required of a path, while a rect may not carry stroke fields. The two-line text
  // has no fontSize, which is optional, so the line break alone makes it fail.
  const cases: [type: string, own: object, isWhole: boolean][] = [
    ['path', { points, strokeWidth }, true],
    ['path', { points }, false],
    ['rect', {}, true],
    ['rect', { points, strokeWidth }, false],
    ['text', { text: 'one line', fontSize: 40 }, true],
    ['text', { text: 'two\nlines' }, false],
    ['text', {}, false],
    ['image', { assetId: 'asset:1' }, true],
    ['image', {}, false],
  ];
  for (const [type, own, isWhole] of cases) {
    assert.equal(accepts({ ...common, type, ...own }), isWhole, `${type} with ${Object.keys(own)}`);
  }
});
