// Decides which calls of an agent the user confirms first: every deletion, every command of the system, and moves of many
// things at once. It is the same in the page and on the server.
import { isNonBlank, isObject, isText, type JsonObject, listOf, textOf } from '../json-values.ts';
import { type OperationTargets, PRODUCT_APPROVAL_RULES as RULES } from './product-approval-rules.ts';
import { trustChanges } from './trust-changes.ts';
import { workspaceCommandApproval } from './workspace-command-approval.ts';

export interface DeletionTarget {
  readonly domain: string;
  readonly id: string;
}

/**
 * The pattern is anchored at both ends, so the verb may be followed by nothing but one of these
 * objects: `deleteFile` and `batch_delete_nodes` match, `removeBackground` doesn't.
 */
const OBJECTS = '(?:(?:file|folder|node|asset|page|clip|track|object|layer)s?|entities)';
const DELETING_NAME = new RegExp(
  `^(?:(?:batch[_-]?)?(?:delete|remove|purge)(?:[_-]?${OBJECTS})?|(?:delete|remove)[_-]?batch)$`,
  'i',
);
/** What a method that deletes by its name calls its targets. */
const TARGET_PARAMETERS = [
  'path',
  'paths',
  'assetId',
  'nodeId',
  'conversationId',
  'pluginId',
  'connectorId',
  'name',
  'id',
  ...RULES.targetIdFields,
];

/**
 * The order of the checks decides. A call that is only validated never asks, and deletions and
 * calls that must ask each time come before the exemption of the two canvas methods, so a
 * `canvas.edit` that deletes still asks while one that only moves many nodes doesn't.
 */
export function productApprovalRequired(method: string, parameters: JsonObject = {}): boolean {
  if (isOnlyValidated(method, parameters)) return false;
  if (productDeletionRequired(method, parameters)) return true;
  if (mustAskEachTime(method, parameters)) return true;
  if (method === 'canvas.edit' || method === 'canvas.arrange') return false;
  if (productApprovalHint(method)) return true;
  if (movedTargets(method, parameters).size >= RULES.threshold) return true;
  if (!RULES.targetActionMethod.test(method)) return false;
  const targets = RULES.targetIdFields.flatMap((name) => listOf(parameters[name]).filter(isNonBlank));
  // Ids are counted once across all the fields, so naming the same target in two of them doesn't
  // bring a call nearer to the threshold.
  return new Set(targets).size >= RULES.threshold;
}

/** Allowed once, it isn't allowed for the rest of a request. */
export function mustAskEachTime(method: string, parameters: JsonObject = {}): boolean {
  return (
    Object.hasOwn(workspaceCommandApproval, method) ||
    RULES.singleMethods.includes(method) ||
    trustChanges(method, parameters).length > 0
  );
}

/** Told by the method's name alone. */
export function productApprovalHint(method: string): boolean {
  return RULES.batchMethod.test(method);
}

/**
 * Checks for validation itself, since `productDeletionTargets` relies on it without passing
 * through `productApprovalRequired`.
 */
export function productDeletionRequired(method: string, parameters: JsonObject = {}): boolean {
  if (isOnlyValidated(method, parameters)) return false;
  return deletesByName(method) || operationsOf(parameters).some(isDeletion);
}

/**
 * Empty when the call deletes nothing, otherwise at least one entry: an operation without a
 * recognisable target is shown written out, and a call without any is shown by its parameters or,
 * if it has none, by its method.
 */
export function productDeletionTargets(method: string, parameters: JsonObject = {}): DeletionTarget[] {
  if (!productDeletionRequired(method, parameters)) return [];
  const named = operationsOf(parameters)
    .filter(isDeletion)
    .flatMap((operation) => {
      const targets = targetsOf(operation, shapeFor(method, operation));
      return targets.length > 0 ? targets : [{ domain: 'operation', id: written(operation) }];
    });
  const direct = deletesByName(method)
    ? TARGET_PARAMETERS.flatMap((name) => {
        const value = parameters[name];
        // `nodeId` becomes `node` and `assetIds` becomes `asset`, while a plain `id` stays, as the
        // pattern wants a capital I.
        const domain = name.replace(/Ids?$/, '');
        return (Array.isArray(value) ? value : [value]).filter(isNonBlank).map((id) => ({ domain, id }));
      })
    : [];
  // A target named both by an operation and by the parameters is listed once, in the place where
  // it was first found.
  const targets = new Map<string, DeletionTarget>();
  for (const target of [...named, ...direct]) {
    const key = keyOf(target);
    if (!targets.has(key)) targets.set(key, target);
  }
  // Nobody can agree to what he isn't told.
  return targets.size > 0 ? [...targets.values()] : [{ domain: 'call', id: written(parameters) || method }];
}

const written = (values: JsonObject): string =>
  Object.entries(values)
    .map(([name, value]) => `${name}: ${isText(value) ? value : JSON.stringify(value)}`)
    .join(', ');

/**
 * Only the boolean `true` counts, and only for methods known to validate; otherwise the flag alone
 * would let any call skip the question.
 */
function isOnlyValidated(method: string, { validateOnly }: JsonObject): boolean {
  return validateOnly === true && RULES.validationMethods.includes(method);
}

function deletesByName(method: string): boolean {
  // Only the part after the last dot is judged, so `canvas.node.delete` is tested as `delete`.
  // Splitting gives at least one part, even without a dot.
  return DELETING_NAME.test(method.split('.').at(-1)!);
}

/** All of them, also those of batches within batches. */
export function operationsOf({ operations }: JsonObject): JsonObject[] {
  // An operation comes before those nested in it, so a deletion hidden deep in a batch is found
  // too.
  return listOf(operations)
    .filter(isObject)
    .flatMap((operation) => [operation, ...operationsOf(operation)]);
}

/** However it is spelled, and by either name: those who carry operations out differ in which they read. */
export const isOfType = ({ op, type }: JsonObject, types: readonly string[]): boolean =>
  [op, type].some((name) => types.includes(textOf(name).replaceAll(/[._-]/g, '').toLowerCase()));
const isDeletion = (operation: JsonObject) => isOfType(operation, RULES.deletedTypes);
const keyOf = ({ domain, id }: DeletionTarget) => `${domain}:${id}`;

function movedTargets(method: string, parameters: JsonObject): Set<string> {
  const moved = operationsOf(parameters)
    .filter((operation) => isOfType(operation, RULES.movedTypes))
    .flatMap((operation) => targetsOf(operation, shapeFor(method, operation, true)));
  return new Set(moved.map(keyOf));
}

/**
 * The first matching entry wins, so the order of the rules matters. With `moves`, an entry that
 * lists `moveFields` matches only if the operation sets one of them.
 */
function shapeFor(method: string, operation: JsonObject, moves = false): OperationTargets | undefined {
  return RULES.operationTargets.find(
    ({ types, methods, moveFields }) =>
      isOfType(operation, types) &&
      (!methods || methods.includes(method)) &&
      (!moves || !moveFields || moveFields.some((name) => operation[name] !== undefined)),
  );
}

function targetsOf(operation: JsonObject, shape: OperationTargets | undefined): DeletionTarget[] {
  if (!shape) return [];
  const { idFields, arrayFields, domain } = shape;
  // The id fields are alternatives, of which the first filled one counts; the array fields add up.
  const first = idFields.map((name) => operation[name]).find(isNonBlank);
  const listed = arrayFields.flatMap((name) => listOf(operation[name]).filter(isNonBlank));
  return [...(first === undefined ? [] : [first]), ...listed].map((id) => ({ domain, id }));
}
