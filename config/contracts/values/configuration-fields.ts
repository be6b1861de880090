// Reads the definitions by which settings describe themselves: which fields a value has now, what fills them, and what a
// change of one does to the others. It checks nothing; whoever owns a definition does.
import { clone, isObject, type JsonObject, listOf, objectOf } from '../json-values.ts';

export { equalJson as configurationValueEqual } from '../json-values.ts';

type Fields = Record<string, JsonObject>;

/** The definitions that hold for a value, its conditional ones among them. */
export function configurationProperties(schema: JsonObject, value: JsonObject = {}): Fields {
  const fields = { ...objectOf(schema.properties) } as Fields;
  const known = { ...value };
  for (const [name, field] of Object.entries(fields)) {
    if (known[name] === undefined && Object.hasOwn(objectOf(field), 'default')) known[name] = field.default;
  }
  for (const branch of listOf(schema.allOf).map(objectOf)) {
    const chosen = objectOf(holds(objectOf(branch.if), known) ? branch.then : branch.else);
    for (const [name, field] of Object.entries(objectOf(chosen.properties))) {
      fields[name] = { ...fields[name], ...objectOf(field) };
    }
  }
  return fields;
}

/** The value with what it leaves out, as far as the definition knows it. */
export function configurationDefaults(
  schema: JsonObject,
  value: JsonObject = {},
  { requiredOnly = false } = {},
): JsonObject {
  const filled = clone(value);
  const required = listOf(schema.required);
  for (const [name, field] of Object.entries(configurationProperties(schema, filled))) {
    if (filled[name] !== undefined || (requiredOnly && !required.includes(name))) continue;
    const source = ['const', 'default'].find((member) => Object.hasOwn(field, member));
    if (source) filled[name] = clone(field[source]);
  }
  return filled;
}

/** Sets a field, or removes it; a choice that this makes impossible falls back to its default. */
export function updateConfigurationField(
  schema: JsonObject,
  value: JsonObject,
  key: string,
  next?: unknown,
): JsonObject {
  const { [key]: _, ...others } = clone(value);
  const updated: JsonObject = next === undefined ? others : { ...clone(value), [key]: clone(next) };
  for (const [name, field] of Object.entries(configurationProperties(schema, updated))) {
    const isImpossible =
      name !== key &&
      Object.hasOwn(updated, name) &&
      Array.isArray(field.enum) &&
      !field.enum.includes(updated[name]);
    if (isImpossible && Object.hasOwn(field, 'default')) updated[name] = clone(field.default);
  }
  return updated;
}

/** A definition for a record that comes without one. */
export function configurationRecordSchema(value: unknown): JsonObject {
  if (Array.isArray(value)) return { type: 'array', prefixItems: value.map(configurationRecordSchema) };
  if (value === null) return { type: 'null' };
  if (!isObject(value)) return { type: typeof value };
  const properties: Fields = {};
  for (const [name, member] of Object.entries(value)) properties[name] = configurationRecordSchema(member);
  if (properties.id) properties.id.readOnly = true;
  // A record that declares a control is edited with that control.
  if (properties.default && typeof value.type === 'string') {
    for (const name of ['type', 'minimum', 'maximum']) {
      if (value[name] !== undefined) properties.default[name] = value[name];
    }
    if (Array.isArray(value.choices)) {
      properties.default.enum = value.choices.map((choice) => objectOf(choice).value);
    }
  }
  return { type: 'object', properties };
}

function holds(condition: JsonObject, value: JsonObject): boolean {
  return (
    listOf(condition.required).every((name) => Object.hasOwn(value, String(name))) &&
    Object.entries(objectOf(condition.properties)).every(
      ([name, field]) => Object.hasOwn(objectOf(field), 'const') && value[name] === objectOf(field).const,
    )
  );
}
