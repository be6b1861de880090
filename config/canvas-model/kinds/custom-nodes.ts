// Custom nodes: what a definition may declare, and when two definitions are the same registered function.
import { isNonBlank, isTextUpTo } from '../../contracts/json-values.ts';
import type { NodeData } from '../../contracts/node-data/node-data.ts';
import type { NodePortDefinition, NodePorts } from './node-kind.ts';

/** The limits of custom nodes; every process reads this one table. */
export const customNodeContract = {
  dataTypes: [
    'frame',
    'video',
    'camera',
    'asset',
    'script',
    'audio',
    'depth-image',
    'depth-video',
    'normal',
    'mask',
    'pose',
    'metadata',
  ],
  previewKinds: ['image', 'video', 'audio', 'text', 'json', 'depth', 'model', 'html', 'none'],
  maxPorts: 40,
  maxFormats: 40,
  textLimits: { id: 200, name: 80, description: 1000, instruction: 4000 },
} as const;

export type CustomNodeDataType = (typeof customNodeContract.dataTypes)[number];
export type CustomNodePreviewKind = (typeof customNodeContract.previewKinds)[number];

/** What these rules read of a definition. */
export interface CustomNodeDefinition {
  formats?: unknown;
  name?: string;
  description?: string;
  instruction?: string;
  previewKind?: string;
  inputTypes?: readonly string[];
  outputTypes?: readonly string[];
}

const MAX_FORMAT_LENGTH = 80;
const FORMAT = /^[a-z0-9][a-z0-9+_-]*(?:\.[a-z0-9][a-z0-9+_-]*)*$/;

/** File extensions, written alike and sorted; of too many, the first in that order stay. */
export function normalizeCustomNodeFormats(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const formats = value
    .filter((format) => isTextUpTo(format, MAX_FORMAT_LENGTH))
    .map((format) =>
      format
        .trim()
        .toLowerCase()
        .replace(/^\*?\./, ''),
    )
    .filter((format) => FORMAT.test(format));
  return [...new Set(formats)].sort().slice(0, customNodeContract.maxFormats);
}

/**
 * Two definitions with one key are the same registered function. Documented ones are compared by what they do,
 * whatever they are called; without documentation the name has to tell them apart.
 */
export function customNodeRegistrationKey(definition: CustomNodeDefinition): string {
  const description = trimmed(definition.description);
  const instruction = trimmed(definition.instruction);
  return JSON.stringify({
    formats: normalizeCustomNodeFormats(definition.formats),
    description,
    instruction,
    name: description || instruction ? '' : trimmed(definition.name),
    previewKind: definition.previewKind || 'none',
    inputTypes: definition.inputTypes ?? ['asset'],
    outputTypes: definition.outputTypes ?? ['asset'],
  });
}

const DATA_TYPES: readonly unknown[] = customNodeContract.dataTypes;

export const isPortList = (types: unknown): types is string[] =>
  Array.isArray(types) &&
  types.length <= customNodeContract.maxPorts &&
  types.every((type) => DATA_TYPES.includes(type));

/** The typed ports that the definition declared; a side that it left open has the common ones. */
export function customNodePorts(data: NodeData, common: NodePorts): NodePorts | undefined {
  if (!isNonBlank(data.customNodeTypeId)) return undefined;
  const description = data.customNodeInstruction ?? '';
  return {
    inputs: declaredPorts(data.customNodeInputTypes, 'in', description) ?? common.inputs,
    outputs: declaredPorts(data.customNodeOutputTypes, 'out', description) ?? common.outputs,
  };
}

function declaredPorts(
  types: unknown,
  side: 'in' | 'out',
  description: string,
): NodePortDefinition[] | undefined {
  if (types === undefined) return undefined;
  if (!isPortList(types)) throw new Error('CUSTOM_NODE_PORT_TYPES_INVALID');
  const label = side === 'in' ? '输入' : '输出';
  return types.map((type, index) => ({
    id: `custom-${side}-${index}`,
    name: `${type} ${label}`,
    dataType: type,
    description,
  }));
}

function trimmed(value: unknown): string {
  return String(value ?? '').trim();
}
