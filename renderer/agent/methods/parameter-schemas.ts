// How models describe to a provider what a call takes, in pieces that several tools share.
import { COLLECTIONS } from '../../../config/contracts/models/model-product.ts';

export type Schema = Readonly<Record<string, unknown>>;

export const text = (maxLength: number, minLength = 0): Schema => ({
  type: 'string',
  ...(minLength > 0 && { minLength }),
  maxLength,
});
export const whole = (minimum: number, maximum: number): Schema => ({ type: 'integer', minimum, maximum });
export const numberIn = (minimum: number, maximum: number): Schema => ({ type: 'number', minimum, maximum });
export const list = (items: Schema, maxItems: number, minItems = 1): Schema => ({
  type: 'array',
  items,
  ...(minItems > 0 && { minItems }),
  maxItems,
});
/** No members but these. */
export const closed = (properties: Schema, required: readonly string[] = []): Schema => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
  additionalProperties: false,
});
export const FLAG: Schema = { type: 'boolean' };
export const NUMBER: Schema = { type: 'number' };
export const ANY_OBJECT: Schema = { type: 'object' };
const ABOVE_ZERO: Schema = { type: 'number', exclusiveMinimum: 0 };
const oneOf = (...values: readonly string[]): Schema => ({ type: 'string', enum: values });

export const HOST_ABSOLUTE_PATH_SCHEMA: Schema = {
  ...text(4096, 1),
  pattern: '^(?:[A-Za-z]:[\\\\/]|/|\\\\\\\\)',
  description:
    'Actual absolute host path, never an invented path. Workspace tools use relative paths; this runtime field uses absolute paths.',
};
export const SHORT_TEXT_LIST_SCHEMA = list(text(160, 1), 32, 0);
const MEDIA_OPERATION = oneOf('generate', 'edit', 'voice-change');
export const MEDIA_OPERATIONS_SCHEMA = list(MEDIA_OPERATION, 32);

const range = (bound: Schema) =>
  closed({ minimum: bound, maximum: bound, step: ABOVE_ZERO, unit: text(80) }, ['minimum', 'maximum']);
export const NUMERIC_RANGE_SCHEMA = range(NUMBER);
export const POSITIVE_RANGE_SCHEMA = range(ABOVE_ZERO);

const OPTION = closed({ value: text(80, 1), label: text(80, 1) }, ['value', 'label']);
export const CONTROL_OPTIONS_SCHEMA = list(OPTION, 32);
const CONTROL = closed(
  {
    key: { type: 'string', pattern: '^[a-z][A-Za-z0-9_]{0,47}$' },
    label: text(80, 1),
    type: oneOf('number', 'select', 'text', 'boolean'),
    minimum: NUMBER,
    maximum: NUMBER,
    step: ABOVE_ZERO,
    unit: text(80),
    integer: FLAG,
    options: CONTROL_OPTIONS_SCHEMA,
    maxLength: whole(1, 1000),
    default: { type: ['number', 'string', 'boolean'] },
    when: closed({ key: { type: 'string' }, value: FLAG }, ['key', 'value']),
  },
  ['key', 'label', 'type'],
);
export const CONTROL_DECLARATIONS_SCHEMA = list(CONTROL, 16, 0);
export const TAG_LIST_SCHEMA: Schema = { ...list(text(40, 1), 32), uniqueItems: true };

export const PACKAGE_RELATIVE_PATH_SCHEMA: Schema = {
  ...text(160, 1),
  pattern: '^(?!/)(?!(?:.*/)?\\.{1,2}(?:/|$))[^\\\\\\u0000:*?]+$',
};
const PATHS = list(PACKAGE_RELATIVE_PATH_SCHEMA, 16);
const COMPONENT_ROLE = oneOf(
  'model',
  'text-encoder',
  'vae',
  'audio-tokenizer',
  'adapter',
  'diffusion',
  'controlnet',
  'upscale',
);
const METADATA = closed(
  { path: PACKAGE_RELATIVE_PATH_SCHEMA, values: { type: 'object', minProperties: 1, maxProperties: 32 } },
  ['path', 'values'],
);
const COMPONENT = closed({ path: PACKAGE_RELATIVE_PATH_SCHEMA, role: COMPONENT_ROLE, weights: PATHS }, [
  'path',
  'role',
  'weights',
]);
export const MODEL_PACKAGE_LAYOUT_SCHEMA = closed(
  {
    schemaVersion: { type: 'integer', enum: [1] },
    metadata: list(METADATA, 16),
    components: list(COMPONENT, 16),
    requiredFiles: list(PACKAGE_RELATIVE_PATH_SCHEMA, 32, 0),
  },
  ['schemaVersion', 'metadata', 'components'],
);
export const MODEL_OPERATION_TARGET_SCHEMA = closed({ modelId: text(120, 1), operation: MEDIA_OPERATION }, [
  'modelId',
]);

const NAME = text(240, 1);
const BOUND_INPUT = closed(
  {
    inputId: { ...NAME, description: 'Exact mode.inputs[].id' },
    kind: { ...NAME, description: 'Exact declared slot kind' },
    role: { ...NAME, description: 'Exact declared slot role' },
    sourceNodeId: { ...NAME, description: 'Existing canvas node ID; never an asset ID or path' },
    includeAudio: {
      ...FLAG,
      description:
        'For a video reference only: false leaves out its soundtrack and keeps its pictures and separate audio references.',
    },
  },
  ['inputId', 'kind', 'role', 'sourceNodeId'],
);
const CHOSEN_LORA = closed(
  {
    id: { ...NAME, description: 'Registered LoRA id, not artifact id' },
    enabled: FLAG,
    strengths: {
      type: 'object',
      additionalProperties: NUMBER,
      description: 'By the declared strength control ids; there are no strength or loraId fields.',
    },
  },
  ['id'],
);
export const MODEL_PRODUCT_INVOCATION_SCHEMA: Schema = {
  type: 'object',
  properties: {
    productId: NAME,
    modeId: NAME,
    expectedConfigurationDigest: { type: 'string', pattern: '^[0-9a-f]{64}$' },
    parameters: ANY_OBJECT,
    inputs: {
      ...list(BOUND_INPUT, 256, 0),
      description: 'Bind declared input slots to actual canvas node IDs, not asset IDs.',
    },
    loras: list(CHOSEN_LORA, 64, 0),
    clipContext: ANY_OBJECT,
    storyboardGrid: ANY_OBJECT,
  },
  required: ['productId', 'modeId'],
};
export const MODEL_PRODUCT_CONFIGURATION_SCHEMA = closed(
  {
    schemaVersion: { type: 'integer', enum: [2] },
    revision: { type: 'integer', minimum: 0 },
    ...Object.fromEntries(COLLECTIONS.map((name) => [name, { type: 'array', items: ANY_OBJECT }])),
    disabledProductIds: { type: 'array', items: NAME },
    bundledFragments: { type: 'array', items: { type: 'string' } },
  },
  ['schemaVersion', 'revision'],
);
