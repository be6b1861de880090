// What a model reads of what it has changed or made: which cards that are, and where they stand. It wrote the rest itself, and what
// proves the change to the project is nothing to it.
import {
  type JsonObject,
  listOf,
  objectOf,
  pick,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';

const PROOFS = ['projectId', 'canonicalRevision', 'ledgerId', 'historyRef', 'hostReceipt'];
const OF_CARD = ['id', 'type', 'position', 'size', 'parentId'];
/** Of a medium: where its file lies, and by which way it came. */
const OF_FILE = [
  'backend',
  'status',
  'placedOnCanvas',
  'promptId',
  'comfyHistoryRef',
  'sha256',
  'size',
  'mediaUrl',
  'outputPath',
  'outputs',
  'response',
];

/** Of any result. */
export const withoutProofs = (data: JsonObject): JsonObject =>
  data.ledgerId === undefined && data.hostReceipt === undefined
    ? data
    : Object.fromEntries(Object.entries(data).filter(([name]) => !PROOFS.includes(name)));

export function changedCards({ document, ...data }: JsonObject): JsonObject {
  const cards = listOf(objectOf(document).nodes)
    .map(objectOf)
    .map((node) => withoutAbsent({ ...pick(node, OF_CARD), title: objectOf(node.data).title }));
  const changed = Object.entries(withoutProofs(data)).filter(
    ([name, value]) => (!Array.isArray(value) || value.length > 0) && name !== 'updatedNodeIds',
  );
  return { ...Object.fromEntries(changed), ...(cards.length > 0 && { cards }) };
}

/** Nothing for one that isn't there yet: its record says what can be done about it. */
export function madeMedium(data: JsonObject): JsonObject | undefined {
  if (data.status !== 'succeeded' || data.placedOnCanvas !== true || !data.nodeId) return undefined;
  const { transform } = objectOf(data.response);
  const { settings, outputDimensions: dimensions } = objectOf(transform);
  const told = Object.entries(withoutProofs(data)).filter(([name]) => !OF_FILE.includes(name));
  return withoutAbsent({ ...Object.fromEntries(told), settings, dimensions });
}
