// How a record is said: once, as a schema. Its type (`Of`), its check (`holds`, `required`) and its reading (`read`) follow
// from it, and JSON Schema for callers that can't run it. Members that a schema doesn't name are allowed, and stay. Neither
// check nor reading copies what is sound, so that unchanged parts of a document stay the same objects.
import {
  isCount,
  isFiniteNumber,
  isLabelUpTo,
  isNonEmptyText,
  isObject,
  type JsonObject,
} from './json-values.ts';

export interface Schema<T> {
  /** Whether the value is exactly what was said, limits included. */
  readonly test: (value: unknown) => boolean;
  /** The value as far as it is of the right kind; limits don't count. */
  readonly known: (value: unknown) => T | undefined;
  /** The code of the first part that breaks its rule, where that part has one of its own. */
  readonly fault?: (value: unknown) => string | undefined;
  /** The same as JSON Schema, as far as that can say it. */
  readonly json?: JsonObject;
}

export interface Optional<T> extends Schema<T | undefined> {
  readonly mayBeAbsent: true;
}

/** The type that a schema says. */
export type Of<Said> = Said extends Schema<infer T> ? T : never;

export type Members = Readonly<Record<string, Schema<unknown>>>;
type Absentable<M> = { [Name in keyof M]: M[Name] extends Optional<unknown> ? Name : never }[keyof M];
type Plain<T> = { [Name in keyof T]: T[Name] };
export type RecordOf<M> = Plain<
  { readonly [Name in keyof Omit<M, Absentable<M>>]: Of<M[Name]> } & {
    readonly [Name in keyof Pick<M, Absentable<M>>]?: Of<M[Name]>;
  }
>;

export const holds = <T>(schema: Schema<T>, value: unknown): value is T => schema.test(value);

/** The value, or the code of what is wrong with it: that of the part at fault, or the given one. */
export function required<T>(schema: Schema<T>, value: unknown, code: string): T {
  if (holds(schema, value)) return value;
  throw new Error(schema.fault?.(value) ?? code);
}

/**
 * For what is stored or came from elsewhere and is shown as far as it can be: a member of another kind counts as absent, a
 * part of a list as not there. What stays is the value itself where nothing is wrong with it.
 */
export const read = <T>(schema: Schema<T>, value: unknown): T | undefined => schema.known(value);

const kind = <T>(test: (value: unknown) => value is T, json: JsonObject): Schema<T> => ({
  test,
  known: (value) => (test(value) ? value : undefined),
  json,
});

export const text = kind((value): value is string => typeof value === 'string', { type: 'string' });
export const number = kind(isFiniteNumber, { type: 'number' });
export const flag = kind((value): value is boolean => typeof value === 'boolean', { type: 'boolean' });
export const object = kind<JsonObject>(isObject, { type: 'object' });
/** Whatever JSON holds. Who uses it checks it. */
export const anything: Schema<unknown> = { test: (value) => value !== undefined, known: (value) => value };
/** The same where callers are told what to send: whoever takes it converts it, or has rules of its own for it. */
export const loose = <T>(): Schema<T> => ({ test: () => true, known: (value) => value as T | undefined });

export const oneOf = <const Value extends string | number | boolean | null>(...values: readonly Value[]) =>
  kind((value): value is Value => values.includes(value as Value), {
    ...(values.every((value) => typeof value === 'string') && { type: 'string' }),
    enum: values,
  });

/** A rule beyond the kind of a value, perhaps in the words of JSON Schema as well. Reading doesn't ask for it. */
export const where = <T>(schema: Schema<T>, rule: (value: T) => boolean, json?: JsonObject): Schema<T> => ({
  test: (value) => schema.test(value) && rule(value as T),
  known: schema.known,
  fault: schema.fault,
  json: { ...schema.json, ...json },
});

export const filledText: Schema<string> = where(text, isNonEmptyText, { minLength: 1 });

/** What callers are told of it besides. */
export const described = <Said extends Schema<unknown>>(schema: Said, description: string): Said => ({
  ...schema,
  json: { ...schema.json, description },
});

export const textUpTo = (most: number, least = 0): Schema<string> =>
  where(text, ({ length }) => length >= least && length <= most, {
    ...(least > 0 && { minLength: least }),
    maxLength: most,
  });
export const labelUpTo = (most: number): Schema<string> =>
  where(text, (value) => isLabelUpTo(value, most), { minLength: 1, maxLength: most });
export const textLike = (pattern: RegExp): Schema<string> =>
  where(text, (value) => pattern.test(value), { pattern: pattern.source });
export const between = (minimum: number, maximum: number): Schema<number> =>
  where(number, (value) => value >= minimum && value <= maximum, { minimum, maximum });
export const atLeast = (minimum: number): Schema<number> =>
  where(number, (value) => value >= minimum, { minimum });
export const above = (limit: number): Schema<number> =>
  where(number, (value) => value > limit, { exclusiveMinimum: limit });
export const wholeBetween = (least: number, most: number): Schema<number> =>
  where(between(least, most), Number.isSafeInteger, { type: 'integer' });
/** A whole number from 0. */
export const count: Schema<number> = where(number, isCount, { type: 'integer', minimum: 0 });

export const optional = <T>(schema: Schema<T>): Optional<T> => ({
  test: (value) => value === undefined || schema.test(value),
  known: schema.known,
  fault: (value) => (value === undefined ? undefined : schema.fault?.(value)),
  json: schema.json,
  mayBeAbsent: true,
});

/** A member that older records may lack, or hold in another form: read, it has this value then. */
export const otherwise = <T>(value: T, schema: Schema<T>): Schema<T> => ({
  ...schema,
  known: (given) => schema.known(given) ?? value,
});

/** Has the failure of this part named by a code of its own. */
export const coded = <Said extends Schema<unknown>>(code: string, schema: Said): Said => ({
  ...schema,
  fault: (value: unknown) => (schema.test(value) ? undefined : (schema.fault?.(value) ?? code)),
});

export function record<const M extends Members>(members: M): Schema<RecordOf<M>> & { readonly members: M } {
  const names = Object.keys(members);
  const schemas = Object.values(members);
  const required = names.filter((name) => !('mayBeAbsent' in members[name]!));
  return {
    members,
    json: {
      type: 'object',
      properties: Object.fromEntries(names.map((name, index) => [name, schemas[index]!.json ?? {}])),
      ...(required.length > 0 && { required }),
    },
    test(value) {
      if (!isObject(value)) return false;
      for (let index = 0; index < names.length; index += 1) {
        if (!schemas[index]!.test(value[names[index]!])) return false;
      }
      return true;
    },
    known(value) {
      if (!isObject(value)) return undefined;
      let sound = value;
      for (let index = 0; index < names.length; index += 1) {
        const name = names[index]!;
        const given = value[name];
        const known = schemas[index]!.known(given);
        if (known === undefined && !('mayBeAbsent' in schemas[index]!)) return undefined;
        if (known === given) continue;
        if (sound === value) sound = { ...value };
        sound[name] = known;
      }
      return sound as RecordOf<M>;
    },
    fault(value) {
      if (!isObject(value)) return undefined;
      const index = names.findIndex((name, at) => !schemas[at]!.test(value[name]));
      return index < 0 ? undefined : schemas[index]!.fault?.(value[names[index]!]);
    },
  };
}

/** A record that may hold nothing else. */
export function closed<const M extends Members>(members: M): Schema<RecordOf<M>> & { readonly members: M } {
  const open = record(members);
  return {
    ...open,
    json: { ...open.json, additionalProperties: false },
    test: (value) =>
      open.test(value) && Object.keys(value as object).every((name) => Object.hasOwn(members, name)),
  };
}

export const list = <T>(
  schema: Schema<T>,
  least = 0,
  most = Number.POSITIVE_INFINITY,
): Schema<readonly T[]> => ({
  test: (value) =>
    Array.isArray(value) && value.length >= least && value.length <= most && value.every(schema.test),
  known(value) {
    if (!Array.isArray(value)) return undefined;
    const known = value.map(schema.known);
    if (known.every((each, index) => each === value[index] && each !== undefined)) return value;
    return known.filter((each) => each !== undefined);
  },
  fault: (value) => (Array.isArray(value) ? faultAmong(schema, value) : undefined),
  json: {
    type: 'array',
    items: schema.json ?? {},
    ...(least > 0 && { minItems: least }),
    ...(Number.isFinite(most) && { maxItems: most }),
  },
});

function faultAmong(schema: Schema<unknown>, values: readonly unknown[]): string | undefined {
  const index = values.findIndex((each) => !schema.test(each));
  return index < 0 ? undefined : schema.fault?.(values[index]);
}

/** Records or values by names of any kind. */
export const byName = <T>(schema: Schema<T>): Schema<Readonly<Record<string, T>>> => ({
  test: (value) => isObject(value) && Object.values(value).every(schema.test),
  known(value) {
    if (!isObject(value)) return undefined;
    const entries = Object.entries(value).map(([name, each]) => [name, schema.known(each)] as const);
    if (entries.every(([name, each]) => each === value[name])) return value as Record<string, T>;
    return Object.fromEntries(entries.filter(([, each]) => each !== undefined)) as Record<string, T>;
  },
  fault: (value) => (isObject(value) ? faultAmong(schema, Object.values(value)) : undefined),
  json: { type: 'object', additionalProperties: schema.json ?? {} },
});

/** One of them; for reading, the first that knows the value. */
export const either = <const Some extends readonly Schema<unknown>[]>(
  ...schemas: Some
): Schema<Of<Some[number]>> => {
  const test = (value: unknown) => schemas.some((schema) => schema.test(value));
  return {
    test,
    known(value) {
      if (test(value)) return value as Of<Some[number]>;
      for (const schema of schemas) {
        const known = schema.known(value);
        if (known !== undefined) return known as Of<Some[number]>;
      }
      return undefined;
    },
    json: { anyOf: schemas.map(({ json = {} }) => json) },
  };
};
