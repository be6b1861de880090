// A node of a custom kind is a file that carries its definition along: another profile may not know the kind.
import {
  type CustomNodeDataType,
  customNodeContract,
  normalizeCustomNodeFormats,
} from '../../../config/canvas-model/kinds/custom-nodes.ts';
import type { CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { createCanvasNode, type NewNodeOptions } from '../edits/node-factory.ts';
import type { CustomNodeDefinition } from './custom-node-definition.ts';

/**
 * Turns the definition of a custom kind into plain fields of a file node's data, and such fields
 * back into a definition. Both ways pass through customNodeFunction, which cuts texts to length,
 * filters port types and fills in defaults, so either side gets the full form. The names written
 * by customNodeSnapshotFields are those that customNodeDefinitionFromNode reads, so a field added
 * to one needs its counterpart in the other.
 */
const { dataTypes, previewKinds, maxPorts, textLimits } = customNodeContract;
const MAX_SNAPSHOT_ID = 240;
/** As large as the card makes itself. */
const NODE_SIZE = { width: 350, height: 320 };

type AnyDefinition = Partial<Record<keyof CustomNodeDefinition, unknown>>;

/** What a kind of node does, in its full form, whatever a node, a file or an earlier version says of it. */
export const customNodeFunction = (definition: AnyDefinition) => ({
  description: cut(definition.description, textLimits.description),
  instruction: cut(definition.instruction, textLimits.instruction),
  inputTypes: portTypes(definition.inputTypes),
  outputTypes: portTypes(definition.outputTypes),
  formats: normalizeCustomNodeFormats(definition.formats),
  previewKind: previewKinds.find((kind) => kind === definition.previewKind) ?? 'none',
});

export function customNodeSnapshotFields(definition: AnyDefinition) {
  const { description, instruction, formats, previewKind, inputTypes, outputTypes } =
    customNodeFunction(definition);
  return {
    customNodeTypeId: cut(definition.id, MAX_SNAPSHOT_ID),
    customNodeDescription: description,
    customNodeInstruction: instruction,
    customNodeFormats: formats,
    customNodePreviewKind: previewKind,
    customNodeInputTypes: inputTypes,
    customNodeOutputTypes: outputTypes,
  };
}

export function createCustomNodeFileNode(
  definition: CustomNodeDefinition,
  position?: Point,
  data: JsonObject = {},
  options?: NewNodeOptions,
): CanvasNode {
  const { name } = definition;
  const node = createCanvasNode('file', position, data, options);
  // The definition's fields are spread last, so a title, name, status or snapshot field in the
  // passed data can't override them.
  return {
    ...node,
    size: { ...NODE_SIZE },
    data: { ...node.data, title: name, name, status: 'missing', ...customNodeSnapshotFields(definition) },
  };
}

export function customNodeDefinitionFromNode(data: NodeData): CustomNodeDefinition | undefined {
  const id = cut(data.customNodeTypeId, MAX_SNAPSHOT_ID);
  // The id is trimmed first, so one of spaces alone also means that the node carries no
  // definition.
  if (id === '') return undefined;
  const does = customNodeFunction({
    description: data.customNodeDescription,
    instruction: data.customNodeInstruction,
    formats: data.customNodeFormats,
    previewKind: data.customNodePreviewKind,
    inputTypes: data.customNodeInputTypes,
    outputTypes: data.customNodeOutputTypes,
  });
  // The snapshot holds no dates or enabled state, so these get fixed values. A blank title falls
  // through to the name, and a blank name to the id.
  return {
    id,
    name: cut(data.title, textLimits.name) || cut(data.name, textLimits.name) || id,
    ...does,
    enabled: true,
    createdAt: 0,
    updatedAt: 0,
  };
}

/**
 * Trimming comes before cutting, so leading spaces don't use up the length.
 */
const cut = (text: unknown, length: number): string => textOf(text).trim().slice(0, length);

function portTypes(types: unknown): CustomNodeDataType[] {
  // A missing list becomes one asset port, while an empty list stays empty.
  if (!Array.isArray(types)) return ['asset'];
  // Unknown types are dropped before the limit applies, so they take no port's place. Duplicates
  // stay, as separate ports.
  return types.filter((type) => dataTypes.includes(type)).slice(0, maxPorts);
}
