// Holds the arguments of a tool call to the schema that the tool declares. The first violation is told by its place, never
// with the value.
import { isFiniteNumber, isObject, type JsonObject, listOf, objectOf } from '../json-values.ts';

type Schema = JsonObject;

/**
 * Keeps a message short when an enum or a record has very many names; `allowed` marks the cut with
 * an ellipsis.
 */
const MOST_NAMED = 40;

const NESTED =
  'Return an actual unquoted JSON {type}, not a JSON-encoded string; re-serialize the structured arguments.';

/** Throws an error whose message is the first violation. */
export function validateArguments(schema: unknown, value: unknown, label = 'params'): void {
  // A missing schema or a boolean asks nothing of the value, so `checkList` and `checkRecord` can
  // hand over `items` and `additionalProperties` as they find them.
  if (typeof schema !== 'object' || schema === null) return;
  const rules = schema as Schema;
  // The combining keywords come before the value's own type and bounds, so their violation is the
  // one told when both fail.
  for (const part of listOf(rules.allOf)) validateArguments(part, value, label);
  if (isObject(rules.if)) {
    // A failed `if` is no violation: its message is dropped and only chooses the branch.
    const branch = violation(rules.if, value, label) === undefined ? rules.then : rules.else;
    if (branch !== undefined) validateArguments(branch, value, label);
  }
  if (Array.isArray(rules.oneOf)) requireVariant('oneOf', rules.oneOf, value, label);
  if (Array.isArray(rules.anyOf)) requireVariant('anyOf', rules.anyOf, value, label);
  requireType(rules.type, value, label);
  const text = JSON.stringify(value);
  // Compared as JSON text, so lists and records match by content and not by identity.
  const equals = (other: unknown) => JSON.stringify(other) === text;
  const isListed = !Array.isArray(rules.enum) || rules.enum.some(equals);
  ensure(isListed, `${label}: value is not in enum${allowed(listOf(rules.enum))}`);
  // Asks for the key and not for its value, since `const: null` is a rule too.
  ensure(!Object.hasOwn(rules, 'const') || equals(rules.const), `${label}: value does not match const`);
  // Only the keywords for the value's own kind apply: `minLength: 2` lets the number 7 pass,
  // unless `type` has refused it already.
  if (typeof value === 'string') checkText(rules, value, label);
  else if (typeof value === 'number') checkNumber(rules, value, label);
  else if (Array.isArray(value)) checkList(rules, value, label);
  else if (isObject(value)) checkRecord(rules, value, label);
}

/** As `validateArguments`, with the caller's code in front of the message. */
export function validateToolArguments(
  schema: unknown,
  value: unknown,
  label = 'arguments',
  prefix = 'tool_arguments_invalid',
): void {
  // The message is caught and thrown anew as `prefix:message`, with no space after the colon.
  const found = violation(schema, value, label);
  if (found !== undefined) throw new Error(`${prefix}:${found}`);
}

/**
 * Whole numbers are told as `integer`, even where a schema says `number`; `requireType` evens that
 * out.
 */
export function schemaType(value: unknown): string {
  if (value === null) return 'null';
  if (Array.isArray(value)) return 'array';
  if (typeof value === 'number') return Number.isInteger(value) ? 'integer' : 'number';
  return typeof value;
}

/** Whether a record carries every member for which the schema has a single value. */
export function matchesDeclaredDiscriminator(schema: unknown, value: unknown): boolean {
  if (!isObject(schema) || !isObject(value) || !isObject(schema.properties)) return false;
  const declared = Object.entries(schema.properties).flatMap(([name, rule]): [string, unknown][] => {
    if (!isObject(rule)) return [];
    if (Object.hasOwn(rule, 'const')) return [[name, rule.const]];
    return Array.isArray(rule.enum) && rule.enum.length === 1 ? [[name, rule.enum[0]]] : [];
  });
  // A schema that declares no single value matches nothing; without the length check `every` would
  // let it match each record.
  return (
    declared.length > 0 &&
    declared.every(([name, expected]) => JSON.stringify(value[name]) === JSON.stringify(expected))
  );
}

/**
 * Turns the throw into a value for those places where a failure isn't final: `if`, the variants,
 * and the prefixed message.
 */
function violation(schema: unknown, value: unknown, label: string): string | undefined {
  try {
    validateArguments(schema, value, label);
    return undefined;
  } catch (error) {
    return (error as Error).message;
  }
}

function requireVariant(
  keyword: 'oneOf' | 'anyOf',
  variants: unknown[],
  value: unknown,
  label: string,
): void {
  // All variants are tried, because `oneOf` has to know whether more than one passes.
  const results = variants.map((schema) => ({ schema, message: violation(schema, value, label) }));
  const failed = results.filter(({ message }) => message !== undefined);
  const passed = results.length - failed.length;
  if (keyword === 'oneOf' ? passed === 1 : passed > 0) return;
  // Only the variant that the value claims to be can say what is wrong with it.
  const [meant, ...others] = failed.filter(({ schema }) => matchesDeclaredDiscriminator(schema, value));
  // At most three different messages. None are left when `oneOf` fails because every variant
  // passed, and then the fixed text below stands in.
  const messages = [...new Set(failed.map(({ message }) => message))].filter(Boolean).slice(0, 3);
  // If two failed variants both fit the value's discriminator, neither is preferred and the
  // messages are joined.
  const detail = meant && !others.length ? meant.message : messages.join('; ') || 'no schema variant matched';
  throw new Error(`${label}: ${keyword} mismatch (${detail})`);
}

function requireType(declared: unknown, value: unknown, label: string): void {
  if (typeof declared !== 'string' && !Array.isArray(declared)) return;
  // Makes a list of a single name as well as of several.
  const names = [declared].flat();
  const actual = schemaType(value);
  // 2 passes for `number` and for `integer`, 2.5 only for `number`.
  if (names.includes(actual) || (actual === 'integer' && names.includes('number'))) return;
  const expected = `${label}: expected ${names.join(',')}`;
  const isNested = names.length === 1 && (names[0] === 'array' || names[0] === 'object');
  // Only a string given where a single `array` or `object` was wanted is parsed. `[1]` parses, so
  // it gets the short message; `[1,` doesn't, and gets the longer one with the place of the fault.
  const broken = isNested && typeof value === 'string' ? jsonFault(value) : undefined;
  if (!broken) throw new Error(expected);
  throw new Error(
    `${expected}; received a string containing invalid nested JSON${broken.place}. ` +
      `${NESTED.replace('{type}', String(names[0]))} No host action ran for this rejected call.`,
  );
}

function jsonFault(text: string): { place: string } | undefined {
  try {
    JSON.parse(text);
    return undefined;
  } catch (error) {
    // The place is read from the engine's message; where that names none, it is left out.
    const position = /at position (\d+)/.exec((error as Error).message)?.[1];
    return { place: position === undefined ? '' : ` at position ${position}` };
  }
}

function checkText(rules: Schema, value: string, label: string): void {
  within(rules.minLength, rules.maxLength, value.length, `${label}: length must be`);
  const { pattern } = rules;
  const expression = typeof pattern === 'string' ? expressionOf(pattern) : undefined;
  // A pattern without anchors may match anywhere in the text.
  ensure(!expression || expression.test(value), `${label}: pattern mismatch (${pattern})`);
}

/** Servers of tools write some, such as `^[\w-.]+$`, that only the older reading takes. What none takes rules nothing out. */
function expressionOf(pattern: string): RegExp | undefined {
  // `[\w-.]` is a syntax error under the `u` flag, so the plain reading is the second try.
  for (const flags of ['u', '']) {
    try {
      return new RegExp(pattern, flags);
    } catch {}
  }
  return undefined;
}

function checkNumber(rules: Schema, value: number, label: string): void {
  const { exclusiveMinimum: above, exclusiveMaximum: below, multipleOf } = rules;
  ensure(Number.isFinite(value), `${label}: expected a finite number`);
  ensure(!isFiniteNumber(above) || value > above, `${label}: must be > ${above}`);
  ensure(!isFiniteNumber(below) || value < below, `${label}: must be < ${below}`);
  within(rules.minimum, rules.maximum, value, `${label}: must be`);
  // Zero would divide below, so such a step is ignored.
  if (!isFiniteNumber(multipleOf) || multipleOf <= 0) return;
  const quotient = value / multipleOf;
  // Leaves room for rounding, which grows with the quotient. 0.3 / 0.1 gives 2.9999999999999996,
  // about 4e-16 from 3, and the tolerance there is about 2.7e-15; 0.35 / 0.1 lies about 0.5 from a
  // whole number and fails.
  const tolerance = 4 * 2 ** -52 * Math.max(1, Math.abs(quotient));
  const isMultiple = Number.isFinite(quotient) && Math.abs(quotient - Math.round(quotient)) <= tolerance;
  ensure(isMultiple, `${label}: must be a multiple of ${multipleOf}`);
}

function checkList(rules: Schema, value: unknown[], label: string): void {
  within(rules.minItems, rules.maxItems, value.length, `${label}: item count must be`);
  // Equal items share one JSON text, so a repeated one makes the set smaller than the list.
  const isUnique =
    rules.uniqueItems !== true || new Set(value.map((item) => JSON.stringify(item))).size === value.length;
  ensure(isUnique, `${label}: items must be unique`);
  if (Array.isArray(rules.items)) return;
  // The index goes into the label, which is how a nested fault gets a place such as `params.a[1]`.
  for (const [index, item] of value.entries()) validateArguments(rules.items, item, `${label}[${index}]`);
}

function checkRecord(rules: Schema, value: JsonObject, label: string): void {
  within(
    rules.minProperties,
    rules.maxProperties,
    Object.keys(value).length,
    `${label}: property count must be`,
  );
  // Only own members count, so a required `toString` isn't met by the inherited one. Missing
  // members are told before faults in those that are there.
  for (const name of listOf(rules.required)) {
    ensure(Object.hasOwn(value, String(name)), `${label}.${name}: required`);
  }
  const properties = objectOf(rules.properties);
  for (const [name, schema] of Object.entries(properties)) {
    // An absent optional member is passed over; its schema would otherwise be held against
    // undefined.
    if (Object.hasOwn(value, name)) validateArguments(schema, value[name], `${label}.${name}`);
  }
  const { additionalProperties: others } = rules;
  for (const name of Object.keys(value).filter((name) => !Object.hasOwn(properties, name))) {
    ensure(
      others !== false,
      `${label}.${name}: additional property is not allowed${allowed(Object.keys(properties))}`,
    );
    // Reached unless `others` is false. If it is a schema, each undeclared member is held to it.
    validateArguments(others, value[name], `${label}.${name}`);
  }
}

/**
 * Both bounds are inclusive, and one that isn't given is ignored. The caller's words end before
 * the sign: `params: item count must be` becomes `params: item count must be >= 2`.
 */
function within(minimum: unknown, maximum: unknown, actual: number, message: string): void {
  ensure(!isFiniteNumber(minimum) || actual >= minimum, `${message} >= ${minimum}`);
  ensure(!isFiniteNumber(maximum) || actual <= maximum, `${message} <= ${maximum}`);
}

/** What would have done, for whoever tries again. */
function allowed(values: readonly unknown[]): string {
  const shown = values.slice(0, MOST_NAMED).map(String).join(', ');
  // With nothing to name, the message ends without brackets.
  if (shown === '') return '';
  return ` (allowed: ${shown}${values.length > MOST_NAMED ? ', …' : ''})`;
}

/**
 * The first failed condition ends the whole walk, so the order of these calls decides which
 * violation is told.
 */
function ensure(condition: boolean, message: string): void {
  if (!condition) throw new Error(message);
}
