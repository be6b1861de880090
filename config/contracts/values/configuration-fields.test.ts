/*
 * Runs one schema, whose "allOf" narrows dtype while device is "cpu", through reading fields,
 * filling defaults and changing a value. A separate case derives a schema from a record that
 * declares a control.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  configurationDefaults,
  configurationProperties,
  configurationRecordSchema,
  updateConfigurationField,
} from './configuration-fields.ts';

const schema = JSON.parse(`{
  "properties": {
    "device": { "enum": ["cpu", "cuda"], "default": "cpu" },
    "dtype": { "enum": ["float16", "float32"], "default": "float16" },
    "note": { "default": "" }
  },
  "required": ["device", "dtype"],
  "allOf": [
    {
      "if": { "properties": { "device": { "const": "cpu" } } },
      "then": { "properties": { "dtype": { "enum": ["float32"], "default": "float32" } } }
    }
  ]
}`);

test('a default decides about the fields that hang on it', () => {
  // No value is given, so device counts as its default "cpu"; the branch then holds and its
  // members replace those of dtype.
  assert.deepEqual(configurationProperties(schema).dtype, { enum: ['float32'], default: 'float32' });
  assert.deepEqual(configurationDefaults(schema, {}, { requiredOnly: true }), {
    device: 'cpu',
    dtype: 'float32',
  });
  // Null counts as a value: it is kept, and as it isn't "cpu" the branch stays out and dtype gets
  // "float16".
  assert.deepEqual(configurationDefaults(schema, { device: null }), {
    device: null,
    dtype: 'float16',
    note: '',
  });
});

test('a change takes impossible choices along, and adds none', () => {
  const onGraphicsCard = { device: 'cuda', dtype: 'float16' };
  assert.deepEqual(updateConfigurationField(schema, onGraphicsCard, 'device', 'cpu'), {
    device: 'cpu',
    dtype: 'float32',
  });
  // Without a next value the key is removed, and device isn't filled in although it has a default.
  assert.deepEqual(updateConfigurationField(schema, { dtype: 'float32' }, 'dtype'), {});
});

test('a record that declares a control has its default edited with that control', () => {
  const control = {
    id: 'steps',
    type: 'number',
    default: 8,
    minimum: 1,
    choices: [{ value: 8 }, { value: 20 }],
  };
  const { properties } = configurationRecordSchema(control) as { properties: Record<string, object> };
  // The enum comes from the values of the choices; the control has no maximum, so none is copied.
  assert.deepEqual(properties.default, { type: 'number', minimum: 1, enum: [8, 20] });
  assert.deepEqual(properties.id, { type: 'string', readOnly: true });
});
