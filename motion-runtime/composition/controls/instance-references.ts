// How the components of a document hold each other.
import { isObject } from '../../../config/contracts/json-values.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';

export interface InstanceReference {
  $instance: string;
}

type Instances = MotionProDocument['instances'];

/**
 * Copying starts at depth 0, so depth 32 still passes and 33 throws. This also ends the copying of
 * components that hold each other in a circle.
 */
const MAX_DEPTH = 32;

export const isReference = (value: unknown): value is InstanceReference =>
  isObject(value) && typeof value.$instance === 'string';

/**
 * Looks at a single value or the direct items of a list; references deeper inside plain objects
 * are not found.
 */
const referencesIn = (value: unknown): InstanceReference[] =>
  (Array.isArray(value) ? value : [value]).filter(isReference);

/** With all that it holds. */
export function removeInstance(instances: Instances, id: string): void {
  if (!Object.hasOwn(instances, id)) return;
  const { values } = instances[id]!;
  // The entry goes before its children are visited, so a circle of references ends at the check
  // above.
  delete instances[id];
  for (const { $instance } of Object.values(values).flatMap(referencesIn))
    removeInstance(instances, $instance);
}

/** With all that it holds; answers the name of the copy. */
export function copyInstance(instances: Instances, id: string, depth = 0): string {
  if (depth > MAX_DEPTH) throw new Error('控件子实例的嵌套深度过大。');
  if (!Object.hasOwn(instances, id)) throw new Error('控件子实例已不存在。');
  const copy = structuredClone(instances[id]!);
  // Each reference gets a copy of its own, so a child that is referenced twice is copied twice.
  // Other fields beside $instance are kept.
  const copied = (value: unknown): unknown =>
    isReference(value) ? { ...value, $instance: copyInstance(instances, value.$instance, depth + 1) } : value;
  for (const [name, value] of Object.entries(copy.values)) {
    copy.values[name] = Array.isArray(value) ? value.map(copied) : copied(value);
  }
  const name = crypto.randomUUID();
  instances[name] = copy;
  return name;
}
