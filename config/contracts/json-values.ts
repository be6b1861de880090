// Tests for values that came out of JSON, shared by every rule that reads outside data.

export type JsonObject = Record<string, unknown>;

/** A JSON object: never a list, never null. */
export function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** An object without any member but these. */
export const hasOnly = (value: unknown, keys: readonly string[]): value is JsonObject =>
  isObject(value) && Object.keys(value).every((key) => keys.includes(key));

export function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

export const isNotNegative = (value: unknown): value is number => isFiniteNumber(value) && value >= 0;

export function isWholeNumber(value: unknown): value is number {
  return Number.isInteger(value);
}

/** A whole number from 0. */
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/** A whole number from 1. */
export const isPositiveWhole = (value: unknown): value is number => isCount(value) && value >= 1;

export const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean';

export const isText = (value: unknown): value is string => typeof value === 'string';

export function isNonBlank(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

export function isNonEmptyText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

export function isTextUpTo(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength;
}

/** A text of one line that one can show: not empty, and without blanks at its ends. */
export const isLabelUpTo = (value: unknown, maxLength: number): value is string =>
  isNonEmptyText(value) && value.length <= maxLength && value.trim() === value && !hasControlCharacter(value);

/** A SHA-256 as this program writes it. */
export const isDigest = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-f0-9]{64}$/.test(value);

/** One that people wrote: its letters may be of either case. */
export const isWrittenDigest = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-f0-9]{64}$/i.test(value);

/** Holds for a member that is missing, and for one that passes the test. */
export function isAbsentOr<T>(value: unknown, test: (value: unknown) => value is T): value is T | undefined {
  return value === undefined || test(value);
}

type Present<Fields> = {
  [Name in keyof Fields as undefined extends Fields[Name] ? never : Name]: Fields[Name];
} & {
  [Name in keyof Fields as undefined extends Fields[Name] ? Name : never]?: Exclude<Fields[Name], undefined>;
};

/** The names and values that are present. */
export function withoutAbsent<Fields extends object>(fields: Fields): Present<Fields> {
  const present = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(present) as Present<Fields>;
}

/** Those of the named members that are present. */
export function pick<From extends object, Name extends keyof From & string>(
  from: From,
  names: readonly Name[],
): Partial<Pick<From, Name>> {
  const present = names.filter((name) => from[name] !== undefined);
  return Object.fromEntries(present.map((name) => [name, from[name]])) as Partial<Pick<From, Name>>;
}

/** What a text holds as JSON; nothing for one that is none. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Reads of outside data: a value of another kind counts as an empty one. */
export function objectOf(value: unknown): JsonObject {
  return isObject(value) ? value : {};
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** All texts that stand in a value, however deep. */
export const textsIn = (value: unknown): string[] =>
  isText(value) ? [value] : Object.values(Object(value)).flatMap(textsIn);

/** Control characters are U+0000 to U+001F and U+007F. */
export function hasControlCharacter(text: string): boolean {
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 32 || unit === 127) return true;
  }
  return false;
}

/** A deep copy as JSON would store it: what JSON cannot hold is dropped. */
export function clone<T>(value: T): T {
  return JSON.parse(JSON.stringify(value)) as T;
}

/** Deep equality in which the order of an object's members does not count. */
export function equalJson(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (Array.isArray(left) && Array.isArray(right)) {
    return left.length === right.length && left.every((element, index) => equalJson(element, right[index]));
  }
  if (!isObject(left) || !isObject(right)) return false;
  const members = Object.keys(left);
  return (
    members.length === Object.keys(right).length &&
    members.every((member) => Object.hasOwn(right, member) && equalJson(left[member], right[member]))
  );
}

/**
 * Whether both have the same JSON text: here the order of members counts. Runs over whole canvases for each change, so it
 * makes few lists.
 */
export function isSameText(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false;
  if (Array.isArray(one)) {
    if (!Array.isArray(other) || one.length !== other.length) return false;
    for (let index = 0; index < one.length; index += 1) {
      if (!isSameText(one[index], other[index])) return false;
    }
    return true;
  }
  if (Array.isArray(other)) return false;
  const mine = one as JsonObject;
  const theirs = other as JsonObject;
  const names = Object.keys(theirs);
  let at = 0;
  for (const name in mine) {
    const value = mine[name];
    if (name !== names[at]) {
      // JSON leaves out a member that has no value.
      if (value === undefined) continue;
      while (at < names.length && names[at] !== name && theirs[names[at]!] === undefined) at += 1;
      if (name !== names[at]) return false;
    }
    at += 1;
    if (value !== theirs[name] && !isSameText(value, theirs[name])) return false;
  }
  while (at < names.length && theirs[names[at]!] === undefined) at += 1;
  return at === names.length;
}
