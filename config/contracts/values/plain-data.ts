// Data that is exactly what its text would be: no holes, no getters, no classes, nothing that JSON would change on its way. What is
// kept to be put back later, or compared with what somebody claims, has to be that.
import { isFiniteNumber, isText, type JsonObject } from '../json-values.ts';
import { isPlainObject } from './plain-json.ts';

type Member = PropertyDescriptor | undefined;

const isPlainMember = (member: Member): member is PropertyDescriptor & { value: unknown } =>
  member?.enumerable === true && 'value' in member;

const memberOf = (container: object, key: PropertyKey): Member =>
  Object.getOwnPropertyDescriptor(container, key);

const isLeaf = (value: unknown): boolean =>
  value === null || typeof value === 'string' || typeof value === 'boolean';

/** A list without holes and without members of its own. */
export function isDenseList(value: unknown): value is unknown[] {
  if (!Array.isArray(value)) return false;
  const keys = Reflect.ownKeys(value);
  return (
    keys.length === value.length + 1 &&
    keys.every((key, index) =>
      index === value.length
        ? key === 'length'
        : key === String(index) && isPlainMember(memberOf(value, key)),
    )
  );
}

const isPlainRecord = (value: unknown): value is JsonObject =>
  isPlainObject(value) &&
  Reflect.ownKeys(value).every((key) => isText(key) && isPlainMember(memberOf(value, key)));

/** What a layer of a clip may say besides, in records of either form. */
const LAYER = ['layerTransform', 'keyframes', 'mask'];
const FRAMED = ['rotationDeg', 'flipX', 'flipY', 'fitMode', 'blendMode', 'crop'];

/** A plain record with these members and no others, none of them absent. */
export function hasExactKeys(
  value: unknown,
  allowed: readonly string[],
  required: readonly string[] = [],
): value is JsonObject {
  if (!isPlainRecord(value)) return false;
  const isFrame = allowed.includes('opacity') && allowed.includes('width');
  const more = allowed.includes('layerTransform') ? LAYER : isFrame ? FRAMED : [];
  const names = new Set([...allowed, ...more]);
  return (
    Object.entries(value).every(([name, member]) => names.has(name) && member !== undefined) &&
    required.every((name) => Object.hasOwn(value, name))
  );
}

/** The order of a record's members doesn't count. What isn't plain data equals nothing but itself. */
export function strictJsonEqual(one: unknown, other: unknown): boolean {
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) {
    return Object.is(one, other);
  }
  if (Array.isArray(one) || Array.isArray(other)) {
    return (
      isDenseList(one) &&
      isDenseList(other) &&
      one.length === other.length &&
      one.every((item, index) => strictJsonEqual(item, other[index]))
    );
  }
  if (!isPlainRecord(one) || !isPlainRecord(other)) return false;
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => Object.hasOwn(other, name) && strictJsonEqual(one[name], other[name]))
  );
}

/** A deep copy that fails where JSON would have changed anything. Members without a value are left out. */
export const copyPlainJson = <Value>(value: Value): Value => copied(value, '$', new Set()) as Value;

function copied(value: unknown, name: string, above: Set<object>): unknown {
  if (isLeaf(value)) return value;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new Error(`timeline history source is not finite JSON at ${name}`);
    return value;
  }
  if (typeof value !== 'object' || value === null || above.has(value)) {
    throw new Error('timeline history source is not JSON data');
  }
  above.add(value);
  const copy = Array.isArray(value) ? copiedList(value, name, above) : copiedRecord(value, name, above);
  above.delete(value);
  return copy;
}

function copiedList(list: unknown[], name: string, above: Set<object>): unknown[] {
  if (!isDenseList(list) || list.includes(undefined)) {
    throw new Error('timeline history source array is not dense JSON');
  }
  return list.map((item, index) => copied(item, `${name}[${index}]`, above));
}

function copiedRecord(record: object, name: string, above: Set<object>): JsonObject {
  if (!isPlainObject(record)) throw new Error('timeline history source is not a plain JSON object');
  if (!isPlainRecord(record)) throw new Error('timeline history source property is not JSON data');
  const members = Object.entries(record).filter(([, value]) => value !== undefined);
  return Object.fromEntries(members.map(([key, value]) => [key, copied(value, `${name}.${key}`, above)]));
}

export function assertPlainJson(value: unknown): void {
  if (isLeaf(value) || isFiniteNumber(value)) return;
  const members = isDenseList(value) ? value : isPlainRecord(value) ? Object.values(value) : undefined;
  if (!members) throw new Error('value is not plain JSON data');
  for (const member of members) assertPlainJson(member);
}
