/*
 * Runs the two exported validators over tables of small changes to otherwise valid data. For whole
 * configurations, a builder lays the changes over a minimal one that passes, so a refusal comes
 * down to the change named in the case. For image actions, the cases hold the action maps
 * themselves next to the error code expected. An accepted configuration must merely not throw,
 * while accepted actions must come back as the same object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  validateMediaProductConfiguration,
  validateWorkflowMediaActionCapabilities,
} from './media-products.ts';

/**
 * Spread into the workflow input, the number control and the conditioning input below, which all
 * need a node and a parameter.
 */
const input = { node_id: '1', parameter: 'text' };
const mode = { id: 'text-to-image', operation: 'generate', workflowId: 'bundled:a', requiredSources: [] };
const product = {
  id: 'p',
  label: '',
  kind: 'image',
  backend: 'comfyui',
  workflowId: 'bundled:a',
  dependencies: ['a.safetensors'],
  operations: ['generate'],
  modes: [mode],
};
const binding = { inputs: [{ ...input, value: 'prompt' }] };
/**
 * The spreads are shallow: a changed key replaces the whole value, so a new modes list drops the
 * usual one. The key binding alters 'bundled:a' itself, whereas bindings puts further workflows
 * beside it.
 */
const configuration = (changes: { product?: object; binding?: object; bindings?: object } = {}) => ({
  schemaVersion: 1,
  revision: 3,
  frozenWorkflowManifest: 'config/frozen-comfyui.json',
  workflowBindings: { 'bundled:a': { ...binding, ...changes.binding }, ...changes.bindings },
  products: [{ ...product, ...changes.product }],
});

const variant = (id: string, isDefault: boolean) => ({ id, file: id, modes: ['omni'], default: isDefault });
/**
 * Default is fixed to true, so two of these clash as soon as they share a variant.
 */
const adapter = (...compatibleVariants: string[]) => ({
  id: 'x',
  file: 'x',
  default: true,
  suggestedSteps: 4,
  compatibleVariants,
});
/**
 * Without a step it counts as 1, which makes 0, 1 and 1 a grid of whole numbers that the default
 * 0.5 misses. The case below with step 0.05 leaves that grid and is accepted.
 */
const number = { ...input, classType: 'KSampler', label: 'Steps', minimum: 0, maximum: 1, default: 0.5 };

test('the table of products holds together', () => {
  // Requires the first frame but not the last, which a first-last mode can't do without.
  const video = { ...mode, id: 'first-last', requiredSources: ['first-frame'] };
  const modelVariants = [variant('a', true), variant('b', false)];
  const cases: [valid: boolean, changes: Parameters<typeof configuration>[0]][] = [
    [true, {}],
    [true, { bindings: { 'bundled:b': { extends: 'bundled:a' } } }],
    [false, { bindings: { 'bundled:b': { extends: 'bundled:b' } } }],
    [false, { bindings: { 'bundled:b': { extends: 'bundled:c' } } }],
    [false, { bindings: { 'bundled:b': {} } }],
    [false, { product: { dependencies: [] } }],
    [false, { product: { workflowId: 'bundled:b' } }],
    [false, { product: { conditionedWorkflowId: 'bundled:a' } }],
    [false, { product: { modes: [mode, mode] } }],
    [false, { product: { modes: [video] } }],
    [false, { product: { capabilities: {} } }],
    [true, { product: { modelVariants, optionalAdapters: [adapter('a'), adapter('b')] } }],
    [false, { product: { modelVariants, optionalAdapters: [adapter('a'), adapter('a', 'b')] } }],
    [false, { product: { modelVariants: [variant('a', false)] } }],
    [false, { product: { optionalAdapters: [] } }],
    [false, { binding: { controls: [number] } }],
    [true, { binding: { controls: [{ ...number, step: 0.05 }] } }],
    [false, { binding: { mediaActionCapabilities: { 'image.grid': { ratios: ['0:1'] } } } }],
  ];
  // The changes double as the assertion message, so a failure shows which row it came from. The
  // pattern starts with Error: because a regular expression is matched against the error as a
  // string.
  for (const [valid, changes] of cases) {
    const check = () => validateMediaProductConfiguration(configuration(changes));
    if (valid) assert.doesNotThrow(check, JSON.stringify(changes));
    else assert.throws(check, /^Error: MEDIA_PRODUCT_CONFIGURATION_INVALID$/, JSON.stringify(changes));
  }
});

test('an image action declares what its controls reach', () => {
  const projected = {
    projectionControl: 'projected-reference-conditioning',
    projectionChoices: [{ value: 'equirectangular', label: '全景' }],
    defaultProjection: 'equirectangular',
    conditioningInputs: [{ ...input, classType: 'LoadImage' }],
  };
  // Lacks a step, and is refused for that in its own case; the accepted case adds step 1.
  const yaw = { key: 'sourceYaw', label: 'Yaw', type: 'number', minimum: -180, maximum: 180, default: 0 };
  // An undefined code means that the actions are accepted; otherwise _INVALID is appended to it.
  // The ratio '0:1' keeps its own code here, though a whole configuration reports the same mistake
  // under the general one.
  const cases: [code: string | undefined, actions: object][] = [
    [undefined, { 'image.panorama': { ...projected, sourceControls: [{ ...yaw, step: 1 }] } }],
    ['MEDIA_PRODUCT_CONFIGURATION', { 'image.panorama': { ...projected, sourceControls: [yaw] } }],
    ['MEDIA_PRODUCT_CONFIGURATION', { 'image.panorama': { ...projected, conditioningInputs: undefined } }],
    [
      'MEDIA_PRODUCT_CONFIGURATION',
      { 'image.panorama': { ...projected, projectionControl: 'prompt-guided' } },
    ],
    ['MEDIA_PRODUCT_CONFIGURATION', { 'image.Panorama': {} }],
    ['MEDIA_PRODUCT_CONFIGURATION', {}],
    ['MEDIA_CONTROL_CAPABILITIES', { 'image.grid': { ratios: ['0:1'] } }],
  ];
  for (const [code, actions] of cases) {
    const check = () => validateWorkflowMediaActionCapabilities(actions);
    if (code) assert.throws(check, { message: `${code}_INVALID` });
    else assert.equal(check(), actions);
  }
});
