// Changes to a configuration as a list: what may stand in it, how it is applied, and whether it took effect. Secrets are
// out of its reach.
import { failure } from '../failure.ts';
import { clone, equalJson, hasOnly, isObject } from '../json-values.ts';
import { isUnsafeName } from '../values/plain-json.ts';
import { isSecretContainer, redactConfigurationValue } from './credentials.ts';
import { listIndex, pointerSegments, pointerTo, readConfigurationPointer } from './json-pointer.ts';

export type ConfigurationChange =
  { op: 'set'; path: string; value: unknown } | { op: 'remove'; path: string };

const MEMBERS = ['op', 'path', 'value'];

export function validateConfigurationChanges(changes: unknown): ConfigurationChange[] {
  if (!Array.isArray(changes) || changes.length === 0) throw failure('CONFIGURATION_CHANGES_REQUIRED');
  for (const change of changes) validateChange(change);
  return changes as ConfigurationChange[];
}

function validateChange(change: unknown): void {
  if (!hasOnly(change, MEMBERS) || (change.op !== 'set' && change.op !== 'remove')) {
    throw failure('CONFIGURATION_CHANGE_INVALID');
  }
  const names = pointerSegments(change.path);
  const name = names.pop();
  if (name === undefined) throw failure('CONFIGURATION_POINTER_INVALID');
  const { value } = change;
  if (change.op === 'remove') {
    if (value !== undefined) throw failure('CONFIGURATION_CHANGE_INVALID');
    return;
  }
  if (value === undefined) throw failure('CONFIGURATION_CHANGE_VALUE_REQUIRED');
  refuseUnsafeNames(value);
  const place = { name, withinSecrets: names.some(isSecretContainer) };
  if (redactConfigurationValue(value, place).protectedPaths.length > 0) {
    throw failure('CONFIGURATION_CREDENTIAL_FIELD_PROTECTED');
  }
}

function refuseUnsafeNames(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  for (const [name, member] of Object.entries(value)) {
    if (isUnsafeName(name)) throw failure('CONFIGURATION_POINTER_PROTECTED');
    refuseUnsafeNames(member);
  }
}

/** All changes or none; the base stays as it is. */
export function applyConfigurationChanges<Value>(base: Value, changes: unknown): Value {
  const root = { value: clone(base) as unknown };
  for (const change of validateConfigurationChanges(changes)) {
    const { path } = change;
    const isTouched = (secret: string) => secret === path || secret.startsWith(`${path}/`);
    if (redactConfigurationValue(root.value).protectedPaths.some(isTouched)) {
      throw failure('CONFIGURATION_CREDENTIAL_FIELD_PROTECTED');
    }
    applyChange(root.value, change);
  }
  return root.value as Value;
}

function applyChange(root: unknown, change: ConfigurationChange): void {
  const names = pointerSegments(change.path);
  const name = names.pop()!;
  const parent = readConfigurationPointer(root, names.reduce(pointerTo, ''));
  const sets = change.op === 'set';
  if (Array.isArray(parent)) {
    const index = listIndex(name, { length: parent.length, mayAppend: sets });
    if (sets) parent[index] = clone(change.value);
    else parent.splice(index, 1);
    return;
  }
  if (!isObject(parent) || (!sets && !Object.hasOwn(parent, name))) {
    throw failure('CONFIGURATION_POINTER_NOT_FOUND');
  }
  if (sets) parent[name] = clone(change.value);
  else delete parent[name];
}

/** Whether a value holds at each changed place what was expected there. */
export function configurationChangesMatch(
  actual: unknown,
  expected: unknown,
  changes: readonly ConfigurationChange[],
): boolean {
  return changes.every(({ path }) => {
    const parent = pointerSegments(path).slice(0, -1).reduce(pointerTo, '');
    // The places in a list shift when others come and go, so it is compared whole.
    const place = Array.isArray(valueAt(expected, parent)) ? parent : path;
    return equalJson(valueAt(actual, place), valueAt(expected, place));
  });
}

/** Nothing for a place that isn't there. JSON holds no such value, so the two are told apart. */
function valueAt(value: unknown, pointer: string): unknown {
  try {
    return readConfigurationPointer(value, pointer);
  } catch {
    return undefined;
  }
}
