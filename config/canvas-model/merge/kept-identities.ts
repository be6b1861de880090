// A document that was read from JSON is all new objects, while cards, pictures and look-ups tell a change by the
// object. So every part of it that is known already gives way to the object that the page has.
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { isObject, isSameText, type JsonObject } from '../../contracts/json-values.ts';

interface Entry {
  id: string;
}

/**
 * The same document, text for text. Known documents are searched in their order. Members in another order count as
 * different, since the digest of a document depends on it.
 */
export function keepIdentities(received: CanvasDocument, known: readonly CanvasDocument[]): CanvasDocument {
  const kept: JsonObject = { ...received };
  for (const [name, value] of Object.entries(received)) {
    const candidates = known.map((document) => document[name]);
    kept[name] =
      (name === 'nodes' || name === 'edges') && Array.isArray(value)
        ? keepEntries(value, candidates as Entry[][])
        : keepFirst(value, candidates);
  }
  return kept as CanvasDocument;
}

function keepEntries(received: Entry[], known: Entry[][]): Entry[] {
  if (known.includes(received)) return received;
  const tables: Map<unknown, Entry>[] = [];
  /** Most entries stand where they stood; a table of ids is made only for the others. */
  const find = (at: number, index: number, id: unknown) => {
    const there = known[at]![index];
    if (there?.id === id) return there;
    tables[at] ??= new Map(known[at]!.map((old) => [old.id, old]));
    return tables[at].get(id);
  };
  const kept = received.map((entry, index) => {
    const there = known[0]?.[index];
    if (there === entry || isSameText(there, entry)) return there!;
    return keepFirst(
      entry,
      known.map((_, at) => find(at, index, entry?.id)),
    );
  });
  return known.find((entries) => sameItems(entries, kept)) ?? kept;
}

/** The first candidate that is the same; else the value with the members that it shares with the first one. */
function keepFirst<Value>(value: Value, candidates: readonly unknown[]): Value {
  for (const candidate of candidates) if (isSameText(candidate, value)) return candidate as Value;
  const [first] = candidates;
  return isObject(value) && isObject(first) ? (keepMembers(value, first) as Value) : value;
}

function keepMembers(value: JsonObject, known: JsonObject): JsonObject {
  const entries = Object.entries(value).map(([name, member]) => {
    const old = Object.hasOwn(known, name) ? known[name] : undefined;
    return [name, isSameText(old, member) ? old : member];
  });
  return Object.fromEntries(entries);
}

const sameItems = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((item, index) => item === other[index]);
