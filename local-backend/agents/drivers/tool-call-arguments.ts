// The arguments of a tool call as the model meant them, held to the schema of the tool.
import { validateArguments } from '../../../config/contracts/agents/tool-arguments.ts';
import type { ActionDescription } from '../../../config/contracts/agents/turn-events.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { businessSchema, nativeToolInputSchema, splitToolActionDescription } from './action-description.ts';
import { escapeJsonControlCharacters, jsonSyntaxCandidates } from './json-repair.ts';

export interface ParsedArguments extends ActionDescription {
  readonly params: JsonObject | null;
  readonly validation: { readonly ok: boolean; readonly error?: string };
}

const MAX_DEPTH = 24;

/**
 * `schema` is missing for a tool that nobody knows: then any object will do. An answer that was cut off may only be read as
 * it stands: with its end made up, half a list of edits would be carried out as if it were all.
 */
export function parseArguments(raw: string, schema?: unknown, { isCutOff = false } = {}): ParsedArguments {
  let error = 'invalid tool arguments';
  let described: ActionDescription = {};
  const candidates = isCutOff ? [raw, escapeJsonControlCharacters(raw)] : jsonSyntaxCandidates(raw);
  for (const candidate of candidates) {
    try {
      const value: unknown = JSON.parse(candidate);
      if (!isObject(value)) throw new Error('arguments must be an object');
      const { params: first, ...description } = splitToolActionDescription(value, schema);
      described = description;
      const normalized = normalizeSchemaWrappedValue(nativeToolInputSchema(schema), first);
      const { params, ...inner } = splitToolActionDescription(normalized, schema);
      described = { ...described, ...inner };
      validateArguments(businessSchema(schema), params, 'params');
      return { params, validation: { ok: true }, ...described };
    } catch (thrown) {
      error = messageOf(thrown);
    }
  }
  if (isCutOff) error = `the reply was cut off inside these arguments, nothing was run: ${error}`;
  return { params: null, validation: { ok: false, error }, ...described };
}

/** Some gateways hand the arguments on as one text named "__raw". */
function normalizeSchemaWrappedValue(schema: JsonObject, given: unknown): unknown {
  const value = coerceJsonStringsBySchema(schema, given);
  if (!isObject(value) || Object.keys(value).join() !== '__raw' || !isText(value.__raw)) return value;
  for (const candidate of jsonSyntaxCandidates(value.__raw)) {
    const unwrapped = parsedJson(candidate);
    if (!isObject(unwrapped)) continue;
    const coerced = coerceJsonStringsBySchema(schema, unwrapped);
    if (isValid(schema, coerced)) return coerced;
  }
  return value;
}

/** Numbers, lists and objects that came as texts, where the schema wants the thing itself. */
export function coerceJsonStringsBySchema(schema: unknown, value: unknown, depth = 0): unknown {
  if (!isObject(schema) || depth > MAX_DEPTH) return value;
  const variants = [schema.oneOf, schema.anyOf].find(Array.isArray) as unknown[] | undefined;
  if (variants) return asVariant(variants, value, depth);
  const { type } = schema;
  if (isText(value))
    return fromText(type, value, (parsed) => coerceJsonStringsBySchema(schema, parsed, depth + 1));
  if (type === 'array' && Array.isArray(value)) {
    return value.map((item) => coerceJsonStringsBySchema(schema.items, item, depth + 1));
  }
  if (type !== 'object' || !isObject(value) || !isObject(schema.properties)) return value;
  const { properties } = schema;
  const entries = Object.entries(value).map(([name, member]) => [
    name,
    Object.hasOwn(properties, name) ? coerceJsonStringsBySchema(properties[name], member, depth + 1) : member,
  ]);
  return Object.fromEntries(entries);
}

function fromText(type: unknown, text: string, coerceWithin: (value: unknown) => unknown): unknown {
  const trimmed = text.trim();
  if (type === 'boolean' && /^(?:true|false)$/i.test(trimmed)) return trimmed.toLowerCase() === 'true';
  if ((type === 'integer' || type === 'number') && trimmed !== '') {
    const number = Number(trimmed);
    return Number.isFinite(number) && (type === 'number' || Number.isInteger(number)) ? number : text;
  }
  const isNested =
    (type === 'array' && trimmed.startsWith('[')) || (type === 'object' && trimmed.startsWith('{'));
  const parsed = isNested ? parsedJson(trimmed) : undefined;
  return parsed === undefined ? text : coerceWithin(parsed);
}

function asVariant(variants: readonly unknown[], value: unknown, depth: number): unknown {
  for (const variant of variants) {
    const coerced = coerceJsonStringsBySchema(variant, value, depth + 1);
    if (isValid(variant, coerced)) return coerced;
  }
  if (!isObject(value) || Object.hasOwn(value, 'type')) return value;
  // Left out by some gateways: which variant is meant is clear where only one takes the rest.
  const completed = variants.flatMap((variant) => {
    const only = onlyType(variant);
    const coerced = only && coerceJsonStringsBySchema(variant, { ...value, type: only }, depth + 1);
    return coerced && isValid(variant, coerced) ? [coerced] : [];
  });
  return completed.length === 1 ? completed[0] : value;
}

function onlyType(variant: unknown): string | undefined {
  const type = isObject(variant) && isObject(variant.properties) ? variant.properties.type : undefined;
  const values = isObject(type) ? listOf(type.enum) : [];
  return values.length === 1 && isText(values[0]) ? values[0] : undefined;
}

function isValid(schema: unknown, value: unknown): boolean {
  try {
    validateArguments(schema, value, 'params');
    return true;
  } catch {
    return false;
  }
}
