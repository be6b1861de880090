// Each tool that a model is offered takes one argument more: what the call does, in the model's own words, for the user to
// read. The tool itself never sees it.
import type { ActionDescription } from '../../../config/contracts/agents/turn-events.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';

const ARGUMENT = 'action_description';
const COMPOSITIONS = ['oneOf', 'anyOf', 'allOf'] as const;
const DECLARED: JsonObject = Object.freeze({
  type: 'string',
  description: 'One short sentence for the user, in his language.',
});

/** The schema as the tool has registered it. */
export const businessSchema = (schema: unknown): JsonObject =>
  isObject(schema) ? schema : { type: 'object', properties: {}, additionalProperties: true };

/** The schema to declare to a provider. */
export function nativeToolInputSchema(schema: unknown, isBrief = false): JsonObject {
  const business = businessSchema(schema);
  // A function's arguments need the type at their root; the accepted arguments stay the same.
  const rooted =
    business.type === undefined && requiresObject(business) ? { ...business, type: 'object' } : business;
  if (isBrief || !takesDescription(rooted)) return rooted;
  const branches = COMPOSITIONS.filter((name) => Array.isArray(rooted[name])).map((name) => [
    name,
    listOf(rooted[name]).map((branch) => (isObject(branch) ? nativeToolInputSchema(branch) : branch)),
  ]);
  const properties = objectOf(rooted.properties);
  return { ...rooted, ...Object.fromEntries(branches), properties: { ...properties, [ARGUMENT]: DECLARED } };
}

export interface SplitArguments extends ActionDescription {
  params: JsonObject | null;
}

export function splitToolActionDescription(value: unknown, schema: unknown): SplitArguments {
  if (!isObject(value)) return { params: null };
  if (!takesDescription(businessSchema(schema))) return { params: value };
  const { [ARGUMENT]: description, ...params } = value;
  if (!isNonBlank(description)) return { params };
  return { params, actionDescription: description, actionDescriptionSource: 'model-tool-call' };
}

/** A tool that has an argument of that name keeps it as its own. */
function takesDescription(schema: JsonObject): boolean {
  const isOwn =
    (isObject(schema.properties) && Object.hasOwn(schema.properties, ARGUMENT)) ||
    listOf(schema.required).includes(ARGUMENT);
  return (
    !isOwn && COMPOSITIONS.every((name) => listOf(schema[name]).filter(isObject).every(takesDescription))
  );
}

function requiresObject(schema: unknown): boolean {
  if (schema === false) return true;
  if (!isObject(schema)) return false;
  const isEach = (name: 'oneOf' | 'anyOf') => {
    const branches = listOf(schema[name]);
    return branches.length > 0 && branches.every(requiresObject);
  };
  return (
    schema.type === 'object' ||
    isEach('oneOf') ||
    isEach('anyOf') ||
    listOf(schema.allOf).some(requiresObject)
  );
}
