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
