// Which model files a workflow names, and which others ComfyUI has for the same place.
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';

export interface ModelSlot {
  nodeId: string;
  input: string;
  label: string;
  value: string;
  choices: readonly string[];
}

const MODEL_FILE = /\.(?:safetensors|sft|ckpt|gguf|pth?|onnx|bin)$/i;
const isModelName = (value: unknown): value is string => typeof value === 'string' && MODEL_FILE.test(value);

/** Of which nodes ComfyUI has to tell. */
export const modelNodeTypes = (graph: JsonObject): string[] =>
  Object.values(graph)
    .map(objectOf)
    .filter(({ inputs }) => Object.values(objectOf(inputs)).some(isModelName))
    .map((node) => textOf(node.class_type));

/** Only graphs that can be run as they are have such places. */
export function modelSlots(graph: JsonObject, catalogue: JsonObject): ModelSlot[] {
  return Object.entries(graph).flatMap(([nodeId, node]) => {
    if (!isObject(node) || typeof node.class_type !== 'string') return [];
    const { required, optional } = objectOf(objectOf(catalogue[node.class_type]).input);
    const title = textOf(objectOf(node._meta).title) || node.class_type;
    return Object.entries(objectOf(node.inputs)).flatMap(([input, value]) => {
      if (!isModelName(value)) return [];
      const declared = objectOf(required)[input] ?? objectOf(optional)[input];
      const choices = choicesOf(declared).filter(isModelName);
      return choices.length > 0 ? { nodeId, input, label: `${title} · ${input}`, value, choices } : [];
    });
  });
}

/** `[[…names]]`, or `["COMBO", {options: […names]}]` of newer versions. */
function choicesOf(declared: unknown): readonly unknown[] {
  const [kind, settings] = listOf(declared);
  return Array.isArray(kind) ? kind : listOf(objectOf(settings).options);
}

export const slotKey = ({ nodeId, input }: Pick<ModelSlot, 'nodeId' | 'input'>): string =>
  JSON.stringify([nodeId, input]);

/** The graph with the chosen files; a choice that nobody offered is left out. */
export function withModels(
  graph: JsonObject,
  slots: readonly ModelSlot[],
  chosen: Readonly<Record<string, string>>,
): JsonObject {
  const next = structuredClone(graph);
  for (const slot of slots) {
    const choice = chosen[slotKey(slot)];
    if (choice === undefined || !slot.choices.includes(choice)) continue;
    const node = next[slot.nodeId] as { inputs: JsonObject };
    node.inputs[slot.input] = choice;
  }
  return next;
}

export const copyFileName = (title: string, now = Date.now()): string => {
  const stem = title.replaceAll(/[^A-Za-z0-9._-]+/g, '-').replaceAll(/^-+|-+$/g, '');
  return `${stem || 'workflow'}-copy-${now}.json`;
};
