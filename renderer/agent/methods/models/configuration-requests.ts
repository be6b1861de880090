// What an agent may ask of the configuration. Keys have no place in it, neither in what it sends nor in what it reads.
import { validateConfigurationChanges } from '../../../../config/contracts/configuration/configuration-changes.ts';
import { redactConfigurationValue } from '../../../../config/contracts/configuration/credentials.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  hasOnly,
  isCount,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  isText,
} from '../../../../config/contracts/json-values.ts';

/**
 * The keys a context may have. A resource without an entry takes an empty context at most, and so
 * does a list that names no resource.
 */
const CONTEXTS: Readonly<Record<string, readonly string[]>> = {
  node: ['projectId', 'canvasId', 'nodeId'],
  media: ['providerId'],
  'mcp-credentials': ['id'],
  workflow: ['id'],
  adapter: ['adapterId'],
};
export const CONFIGURATION_RESOURCES: readonly string[] = [
  ...['node', 'desktop', 'media', 'mcp-credentials', 'workflow', 'adapter', 'comfy-root', 'comfy-args'],
  ...['connection', 'model-roots', 'cosy', 'market', 'products', 'providers', 'mcp'],
];
/** Of the host itself. */
export const HOST_RESOURCES: readonly string[] = ['desktop', 'media', 'mcp-credentials'];

/**
 * This also decides which methods are checked at all: one without an entry passes untouched.
 */
const FIELDS: Readonly<Record<string, readonly string[]>> = {
  'configuration.list': ['resource', 'context'],
  'configuration.read': ['resource', 'context', 'snapshotRef', 'part', 'pointer', 'offset', 'length'],
  'configuration.update': ['resource', 'context', 'snapshotRef', 'changes'],
};
/**
 * In characters. The parameter schemas of the methods state the limits of snapshotRef and pointer
 * once more, so both places have to move together.
 */
const MAX = { context: 512, snapshotRef: 240, pointer: 1024 };
/** Of the text that is read at once. */
export const CONFIGURATION_WINDOW = 4000;

/**
 * Redaction serves as a test here: a value in which it finds nothing to protect is open.
 */
const isOpen = (value: unknown): boolean => redactConfigurationValue(value).protectedPaths.length === 0;
const isShortText = (value: unknown, most: number): value is string =>
  isNonEmptyText(value) && value.length <= most;

/**
 * The keys are checked first, then that each value is a text of 1 to 512 characters, then that
 * none of it would be redacted. An empty object passes.
 */
function isContext(context: unknown, resource: string): boolean {
  return (
    hasOnly(context, CONTEXTS[resource] ?? []) &&
    Object.values(context).every((value) => isShortText(value, MAX.context)) &&
    isOpen(context)
  );
}

/** Methods other than these three are nobody's business here. */
export function validateConfigurationRequest(method: string, params: unknown): void {
  const fields = FIELDS[method];
  if (!fields) return;
  if (!isObject(params) || !hasOnly(params, fields)) throw failure('CONFIGURATION_REQUEST_INVALID');
  const { resource, context, snapshotRef, part, pointer, offset, length, changes } = params;
  if (resource !== undefined && !CONFIGURATION_RESOURCES.some((known) => known === resource)) {
    throw failure('CONFIGURATION_RESOURCE_UNKNOWN');
  }
  // A list without a resource means all of them; a read or an update needs one subject.
  if (resource === undefined && method !== 'configuration.list') {
    throw failure('CONFIGURATION_RESOURCE_REQUIRED');
  }
  if (context !== undefined && !isContext(context, String(resource))) {
    throw failure('CONFIGURATION_CONTEXT_INVALID');
  }
  // A reference that is too long or looks like a credential gets the same answer as a missing one,
  // which sends the caller back to reading.
  const isReference = isShortText(snapshotRef, MAX.snapshotRef) && isOpen(snapshotRef);
  if (snapshotRef !== undefined && !isReference) throw failure('CONFIGURATION_SNAPSHOT_REQUIRED');
  if (![undefined, 'value', 'schema'].includes(part as never)) throw failure('CONFIGURATION_WINDOW_INVALID');
  // As in JSON Pointer, the empty text is the whole document and any other pointer begins with a
  // slash.
  const isPointer =
    isText(pointer) && pointer.length <= MAX.pointer && (pointer === '' || pointer.startsWith('/'));
  if (pointer !== undefined && !isPointer) throw failure('CONFIGURATION_POINTER_INVALID');
  // An offset of 0 is fine, a length of 0 is not: the nextRead of an empty window would start
  // where it had started, without end.
  const isLength = isPositiveWhole(length) && length <= CONFIGURATION_WINDOW;
  if ((offset !== undefined && !isCount(offset)) || (length !== undefined && !isLength)) {
    throw failure('CONFIGURATION_WINDOW_INVALID');
  }
  if (method !== 'configuration.update') return;
  validateConfigurationChanges(changes);
  // Left out, it passed the check above, because a first read has none to give. A write always
  // needs the state it is made on.
  if (snapshotRef === undefined) throw failure('CONFIGURATION_SNAPSHOT_REQUIRED');
}
