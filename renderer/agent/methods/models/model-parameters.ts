// What a call says of a model at more length: how it is to be run, and the program that runs it.
import { ADAPTER_MANIFEST_SCHEMA } from '../../../../config/contracts/models/adapter-manifest.ts';
import { GENERATION_OPERATIONS } from '../../../../config/contracts/models/generation-operations.ts';
import {
  byName,
  closed,
  described,
  flag,
  list,
  number,
  object,
  oneOf,
  optional,
  record,
  text,
  textLike,
  textUpTo,
} from '../../../../config/contracts/schema.ts';

/**
 * An id or name has at least one character and at most 240.
 */
const NAME = textUpTo(240, 1);

/**
 * One entry ties one slot of the mode to one card. Kind and role are required beside the inputId,
 * so a caller has to read the declaration of the slot first.
 */
const BOUND_INPUT = closed({
  inputId: described(NAME, 'Exact mode.inputs[].id'),
  kind: described(NAME, 'Exact declared slot kind'),
  role: described(NAME, 'Exact declared slot role'),
  sourceNodeId: described(NAME, 'Existing canvas node ID; never an asset ID or path'),
  includeAudio: described(
    optional(flag),
    'For a video reference only: false leaves out its soundtrack and keeps its pictures and separate audio references.',
  ),
});

/**
 * The strengths are keyed by control id, as in { id: "film-look", strengths: { model: 0.8 } },
 * where "model" must be a control that this LoRA declares.
 */
const CHOSEN_LORA = closed({
  id: described(NAME, 'Registered LoRA id, not artifact id'),
  enabled: optional(flag),
  strengths: described(
    optional(byName(number)),
    'By the declared strength control ids; there are no strength or loraId fields.',
  ),
});

/**
 * These are the parameters of model.product_compile. Only productId and modeId are required. The
 * digest must be exactly 64 lower-case hexadecimal digits, so a shortened or upper-case one does
 * not match. At most 256 inputs and 64 LoRAs are taken. What stands inside parameters, clipContext
 * and storyboardGrid is not described here, only that each is an object.
 */
export const MODEL_INVOCATION = {
  productId: NAME,
  modeId: NAME,
  expectedConfigurationDigest: optional(textLike(/^[0-9a-f]{64}$/)),
  parameters: optional(object),
  inputs: described(
    optional(list(BOUND_INPUT, 0, 256)),
    'Bind declared input slots to actual canvas node IDs, not asset IDs.',
  ),
  loras: optional(list(CHOSEN_LORA, 0, 64)),
  clipContext: optional(object),
  storyboardGrid: optional(object),
};

/** Whoever keeps it checks it whole. */
export const ADAPTER_PARAMETER = record({
  $schema: oneOf(ADAPTER_MANIFEST_SCHEMA),
  id: text,
  family: text,
  kind: oneOf('image', 'video', 'audio', '3d', 'llm'),
  label: optional(text),
  formats: described(list(text, 1), 'Extensions of model files.'),
  operations: list(oneOf(...GENERATION_OPERATIONS), 1),
  match: described(
    record({ filePatterns: optional(list(text)), pathPatterns: optional(list(text)) }),
    'Which model files it runs.',
  ),
  runtime: described(
    record({
      transport: oneOf('stdio-json', 'loopback-http'),
      command: optional(text),
      args: optional(list(text)),
      cwd: optional(text),
      endpoint: optional(text),
    }),
    'stdio-json: command is the whole path of an interpreter, args names the script. loopback-http: endpoint is an address of this machine.',
  ),
  conditioning: optional(list(object)),
  voiceCatalog: optional(object),
  capabilities: optional(object),
});
