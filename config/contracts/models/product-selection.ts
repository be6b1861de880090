// What a node remembers of the model product that it generates with.
import { byName, flag, list, type Of, object, optional, record, text } from '../schema.ts';
import { CONTROL_VALUE } from './model-controls.ts';

const VALUES = byName(CONTROL_VALUE);

const LORA = record({
  id: text,
  /** Only false switches it off. */
  enabled: optional(flag),
  strengths: optional(VALUES),
});

/** Which connected node feeds which input of the mode. */
const INPUT = record({
  inputId: optional(text),
  role: text,
  kind: text,
  sourceNodeId: text,
  /** Of a film: only false leaves its sound out. */
  includeAudio: optional(flag),
});

/** What an earlier version has stored may lack some of it. */
export const STORED_SELECTION = record({
  productId: optional(text),
  modeId: optional(text),
  /** Of the configuration that the values were chosen for. */
  expectedConfigurationDigest: optional(text),
  parameters: optional(VALUES),
  loras: optional(list(LORA)),
  inputs: optional(list(INPUT)),
  /** Of a clip: what else its run makes, and what it goes on from. */
  clipContext: optional(object),
});

export type SelectedLora = Of<typeof LORA>;
export type SelectedInput = Of<typeof INPUT>;
export type StoredSelection = Of<typeof STORED_SELECTION>;
export type ModelProductSelection = StoredSelection &
  Required<Pick<StoredSelection, 'productId' | 'modeId' | 'parameters' | 'loras'>>;
