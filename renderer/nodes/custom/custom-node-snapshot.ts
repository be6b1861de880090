// A node of a custom kind is a file that carries its definition along: another profile may not know the kind.
import {
  type CustomNodeDataType,
  customNodeContract,
  normalizeCustomNodeFormats,
} from '../../../config/canvas-model/kinds/custom-nodes.ts';
import type { CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { createCanvasNode, type NewNodeOptions } from '../../canvas-engine/edits/node-factory.ts';
import type { CustomNodeDefinition } from './custom-node-definition.ts';

const { dataTypes, previewKinds, maxPorts, textLimits } = customNodeContract;
/**
 * Longest id that a node carries. Writing and reading back both cut at this length, so a longer id
 * comes back shortened.
 */
const MAX_SNAPSHOT_ID = 240;
/** As large as the card makes itself. */
const NODE_SIZE = { width: 350, height: 320 };

/**
 * Takes unknown values because it serves both directions: createCustomNodeFileNode passes a
 * definition, customNodeDefinitionFromNode passes whatever a node holds. Both thus go through the
 * same limits and defaults.
 */
export function customNodeSnapshotFields(definition: Partial<Record<keyof CustomNodeDefinition, unknown>>) {
  return {
    customNodeTypeId: cut(definition.id, MAX_SNAPSHOT_ID),
    customNodeDescription: cut(definition.description, textLimits.description),
    customNodeInstruction: cut(definition.instruction, textLimits.instruction),
    customNodeFormats: normalizeCustomNodeFormats(definition.formats),
    customNodePreviewKind: previewKinds.find((kind) => kind === definition.previewKind) ?? 'none',
    customNodeInputTypes: portTypes(definition.inputTypes),
    customNodeOutputTypes: portTypes(definition.outputTypes),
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
  // The order of the spreads matters: title, name, status and the snapshot fields come last and
  // win over the same keys in the caller's data. The size is copied, so that no two nodes share
  // one object.
  return {
    ...node,
    size: { ...NODE_SIZE },
    data: { ...node.data, title: name, name, status: 'missing', ...customNodeSnapshotFields(definition) },
  };
}

/**
 * Rebuilds a definition from the node alone, without asking a registry. The node carries neither
 * the switch nor the times, so the result is enabled and has 0 for both times.
 */
export function customNodeDefinitionFromNode(data: NodeData): CustomNodeDefinition | undefined {
  // An id that is empty after trimming, such as one of blanks, gives no definition.
  if (cut(data.customNodeTypeId, MAX_SNAPSHOT_ID) === '') return undefined;
  const fields = customNodeSnapshotFields({
    id: data.customNodeTypeId,
    description: data.customNodeDescription,
    instruction: data.customNodeInstruction,
    formats: data.customNodeFormats,
    previewKind: data.customNodePreviewKind,
    inputTypes: data.customNodeInputTypes,
    outputTypes: data.customNodeOutputTypes,
  });
  const id = fields.customNodeTypeId;
  // The name falls back from title to name to id. It can't end up empty, as the id was checked
  // above.
  return {
    id,
    name: cut(data.title, textLimits.name) || cut(data.name, textLimits.name) || id,
    description: fields.customNodeDescription,
    instruction: fields.customNodeInstruction,
    inputTypes: fields.customNodeInputTypes,
    outputTypes: fields.customNodeOutputTypes,
    formats: fields.customNodeFormats,
    previewKind: fields.customNodePreviewKind,
    enabled: true,
    createdAt: 0,
    updatedAt: 0,
  };
}

/**
 * Trims before it cuts, so leading blanks don't use up the length.
 */
const cut = (text: unknown, length: number): string => textOf(text).trim().slice(0, length);

function portTypes(types: unknown): CustomNodeDataType[] {
  // Anything but an array becomes a single asset port, while an empty array stays empty.
  if (!Array.isArray(types)) return ['asset'];
  // Unknown types go before the limit applies, so they take no place from valid ones: ['frame',
  // 'smell'] gives ['frame'].
  return types.filter((type) => dataTypes.includes(type)).slice(0, maxPorts);
}
