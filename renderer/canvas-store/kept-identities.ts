// A document that was read from JSON is all new objects, while cards, pictures and look-ups tell a change by the
// object. So every part of it that is known already gives way to the object that the page has.
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';

type JsonRecord = Record<string, unknown>;
interface Entry {
  id: string;
}

/**
 * The same document, text for text. Known documents are searched in their order. Members in another order count as
 * different, since the digest of a document depends on it.
 */
export function keepIdentities(received: CanvasDocument, known: readonly CanvasDocument[]): CanvasDocument {
  const kept: JsonRecord = { ...received };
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
  const [newest = [], ...older] = known;
  let tables: Map<unknown, Entry>[] | undefined;
  const kept = received.map((entry, index) => {
    // Most entries stand where they stood; a table of ids is made only for the others.
    const there = newest[index];
    if (there?.id === entry?.id && isSameText(there, entry)) return there!;
    tables ??= [newest, ...older].map((entries) => new Map(entries.map((old) => [old.id, old])));
    return keepFirst(
      entry,
      tables.map((table) => table.get(entry?.id)),
    );
  });
  return known.find((entries) => sameItems(entries, kept)) ?? kept;
}

/** The first candidate that is the same; else the value with the members that it shares with the first one. */
function keepFirst<Value>(value: Value, candidates: readonly unknown[]): Value {
  for (const candidate of candidates) if (isSameText(candidate, value)) return candidate as Value;
  const [first] = candidates;
  return typeof value === 'object' && value !== null && !Array.isArray(value) && isRecord(first)
    ? (keepMembers(value as JsonRecord, first) as Value)
    : value;
}

function keepMembers(value: JsonRecord, known: JsonRecord): JsonRecord {
  const entries = Object.entries(value).map(([name, member]) => {
    const old = Object.hasOwn(known, name) ? known[name] : undefined;
    return [name, isSameText(old, member) ? old : member];
  });
  return Object.fromEntries(entries);
}

/** Whether both have the same JSON text. Runs over the whole document for each change, so it makes no lists. */
function isSameText(one: unknown, other: unknown): boolean {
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
  const names = Object.keys(other);
  let count = 0;
  for (const name in one) {
    if (name !== names[count]) return false;
    count += 1;
    const mine = (one as JsonRecord)[name];
    const theirs = (other as JsonRecord)[name];
    if (mine !== theirs && !isSameText(mine, theirs)) return false;
  }
  return count === names.length;
}

const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const sameItems = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((item, index) => item === other[index]);
