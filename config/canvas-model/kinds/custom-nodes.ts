// Custom nodes: what a definition may declare, and when two definitions are the same registered function.
import { isTextUpTo } from '../../contracts/json-values.ts';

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

function trimmed(value: unknown): string {
  return String(value ?? '').trim();
}
