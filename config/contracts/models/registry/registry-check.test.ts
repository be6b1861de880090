/*
 * Tests the validation of a registry by breaking the example one value at a time and comparing the
 * field that the error names. One helper builds the broken registry and another turns the outcome
 * into a comparable value. The same kind of change is then tried on a registry taken as a part, to
 * show which rules are dropped there and which one stays.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureOf } from '../../failure.ts';
import { emptyModelProductConfiguration } from '../model-product.ts';
import { exampleRegistry } from './example-registry.ts';
import { validateModelProductConfiguration } from './registry-check.ts';

type Registry = Record<string, unknown>;

/**
 * Undefined means that the value passed. A registry error gives only its field, while any other
 * code stays visible before a colon, so an error of the runtime policy without a field ends in
 * that colon.
 */
function fieldOf(value: unknown, fragment = false): unknown {
  try {
    validateModelProductConfiguration(value, { fragment });
    return undefined;
  } catch (error) {
    const { code, values } = failureOf(error);
    return code === 'MODEL_PRODUCT_CONFIGURATION_INVALID' ? values.field : `${code}:${values.field ?? ''}`;
  }
}

/** The example with one value in another's place. */
function changed(path: string, value: unknown): Registry {
  // A new example for each call, so the cases do not build on one another.
  const registry: Registry = exampleRegistry();
  const keys = path.split('.');
  // Array indexes work as plain property names, so `artifacts.0.id` leads to the first artifact.
  // The path is split at dots, so a key that contains one cannot be reached.
  const parent = keys.slice(0, -1).reduce<Registry>((record, key) => record[key] as Registry, registry);
  // Undefined removes the key, which lets a case test a missing member and not just one without a
  // value.
  if (value === undefined) delete parent[keys.at(-1)!];
  else parent[keys.at(-1)!] = value;
  return registry;
}

test('a registry is complete, a part of one need not be', () => {
  assert.equal(fieldOf(exampleRegistry()), undefined);
  assert.equal(fieldOf(emptyModelProductConfiguration(5)), undefined);
  // All collections are missing. Taken as a whole registry it fails at `artifacts`, the first name
  // in COLLECTIONS; taken as a part it passes.
  const part = { schemaVersion: 2, revision: 0 };
  assert.deepEqual([fieldOf(part), fieldOf(part, true)], ['artifacts', undefined]);
});

// One change can break several rules, and the expected field is the one met first. With `ink` as
// the primary artifact of `painter`, both the role of the product and the match of its alias are
// wrong, and the product's field is told.
test('the first broken rule is told by its field', () => {
  const mode = 'capabilityProfiles.0.modes.0';
  const controls = 'capabilityProfiles.0.controls';
  const binding = 'executionProfiles.0.templateBindings.text-to-image';
  // With a step of 3 from 0 to 9 the slider stops at 0, 3, 6 and 9, so the default of 4 used below
  // lies between two stops.
  const slider = { id: 'a', label: 'a', type: 'number', widget: 'slider', minimum: 0, maximum: 9, step: 3 };
  // The indexes follow the example's default names: artifacts 0 and 1 are the product weights, 2
  // and 3 the two encoders, 4 the LoRA. Some cases work through another record: raising the
  // minimum of `width` to 1000 breaks the preset that sets it to 512.
  const cases: [field: string, path: string, value: unknown][] = [
    ['schemaVersion/revision', 'revision', 1.5],
    ['configuration.notes', 'notes', []],
    ['artifacts.id', 'artifacts.0.id', 'constructor'],
    ['products.id', 'products.1.id', 'painter'],
    ['artifact.file', 'artifacts.0.files', [null]],
    ['artifact.file.relativePath', 'artifacts.0.files.0.relativePath', 'a/../b'],
    ['artifact.file.relativePath', 'artifacts.0.files.0.relativePath', 'C:/b'],
    ['artifact.file.runtimeCategories', 'artifacts.0.files.0.runtimeCategories', ['vae', 'vae']],
    ['MODEL_WEIGHT_INSPECTION_RULE_INVALID:inspection.format', 'artifacts.0.files.0.inspection', {}],
    ['mode.allowEmptyPrompt', `${mode}.allowEmptyPrompt`, false],
    ['mode.preferredForPromptEffects', `${mode}.preferredForPromptEffects`, true],
    ['mode.mediaActionId', `${mode}.mediaActionId`, 'image.Grid'],
    ['mode.outputs', `${mode}.outputs`, []],
    ['mode.input', `${mode}.inputs.0.maximum`, -1],
    ['control.sliderDefaultGrid', `${controls}.0`, { ...slider, default: 4 }],
    ['control.configurationDefault', `${controls}.0.valueSource`, 'configuration'],
    ['control.randomizeOnZero', `${controls}.1.randomizeOnZero`, true],
    ['parameterPresets.control', 'capabilityProfiles.0.controls.1.hidden', true],
    ['parameterPresets.value', 'capabilityProfiles.0.controls.1.minimum', 1000],
    ['component.alternativeArtifactIds', 'componentSets.0.components.0.artifactId', 'encoder-small'],
    ['component.alternativeKind', 'artifacts.3.componentKind', 'picture'],
    ['component.alternativeRuntimePolicy', 'executionProfiles.0.runtimePolicy', undefined],
    ['execution.runtimeClaim', 'executionProfiles.0.runtimeVerified', false],
    ['MODEL_RUNTIME_POLICY_INVALID:', 'executionProfiles.0.runtimePolicy.requirements', []],
    ['execution.templateArtifactId', `${binding}.artifactBindings.0.artifactId`, 'nothing'],
    ['execution.reuseMode', binding, { reuseMode: 'text-to-image' }],
    [
      'execution.mediaActionCapabilities',
      `${binding}.mediaActionCapabilities`,
      { 'image.grid': { ratios: ['0:1'] } },
    ],
    [
      'execution.singleCameraConditioning',
      `${binding}.parameterBindings`,
      [{ format: 'trained-camera-descriptor-v1' }],
    ],
    ['lora.artifactRole', 'loras.0.artifactId', 'encoder'],
    ['product.primaryRole', 'products.0.primaryArtifactId', 'ink'],
    ['product.duplicatePrimary', 'products.1.primaryArtifactId', 'painter-weight'],
    ['alias.primaryMismatch', 'aliases.0.primaryArtifactId', 'ink'],
    ['disabledProductIds', 'disabledProductIds', ['painter', 'painter']],
    ['disabledProductId', 'disabledProductIds', ['nobody']],
  ];
  // The path is the assertion message, so a failing case can be told from others that expect the
  // same field.
  for (const [field, path, value] of cases) assert.equal(fieldOf(changed(path, value)), field, path);
});

test('a part of a registry may name what lies elsewhere', () => {
  // These changes break rules that need the other records: `ink` has the role `lora`, `nobody` is
  // no product, and without artifacts no reference to one can be found. In a part, such records
  // may lie elsewhere.
  const elsewhere: [path: string, value: unknown][] = [
    ['products.0.primaryArtifactId', 'ink'],
    ['aliases.0.primaryArtifactId', 'ink'],
    ['disabledProductIds', ['nobody']],
    ['artifacts', undefined],
  ];
  for (const [path, value] of elsewhere) assert.equal(fieldOf(changed(path, value), true), undefined, path);
  // Both products are in the part itself, so their shared weight is an error there too.
  assert.equal(
    fieldOf(changed('products.1.primaryArtifactId', 'painter-weight'), true),
    'product.duplicatePrimary',
  );
});
