// The change from one state of a canvas document to a later one, for a receiver that holds the earlier one. Window and
// store prove to each other by a digest which text they mean, so the result has that text to the letter: members keep their
// order. What stays as it is isn't sent, however deep it lies: the card of a film may hold thousands of clips.
import type { CanvasDocument } from '../canvas-document.ts';
import { isObject, isSameText, type JsonObject, listOf, objectOf } from '../json-values.ts';

/** The members of the later state in their order. One that is named alone is as it was. */
export type DocumentDelta = readonly MemberChange[];

type MemberChange = { name: string } & (Change | { value?: never });

type Change = { value: unknown } | { list: readonly ListPart[] } | { members: DocumentDelta };

/** A stretch of the earlier list, entries that are new, or one of the earlier list that has changed. */
type ListPart =
  { from: number; count: number } | { entries: unknown[] } | { changed: number; members: DocumentDelta };

export const documentDelta = (before: CanvasDocument, after: CanvasDocument): DocumentDelta =>
  memberChanges(before, after);

export const applyDocumentDelta = (before: CanvasDocument, delta: DocumentDelta): CanvasDocument =>
  withMembers(before, delta) as CanvasDocument;

function memberChanges(before: JsonObject, after: JsonObject): DocumentDelta {
  return Object.entries(after).flatMap(([name, value]): MemberChange[] => {
    if (value === undefined) return [];
    const old = Object.hasOwn(before, name) ? before[name] : undefined;
    return [isSameText(old, value) ? { name } : { name, ...changeOf(old, value) }];
  });
}

function changeOf(old: unknown, value: unknown): Change {
  if (Array.isArray(old) && Array.isArray(value)) return { list: listParts(old, value) };
  return isObject(old) && isObject(value) ? { members: memberChanges(old, value) } : { value };
}

function withMembers(before: JsonObject, delta: DocumentDelta): JsonObject {
  const members = delta.map((change) => {
    const { name } = change;
    if ('value' in change) return [name, change.value];
    if ('members' in change) return [name, withMembers(objectOf(before[name]), change.members)];
    return [name, 'list' in change ? joinParts(listOf(before[name]), change.list) : before[name]];
  });
  return Object.fromEntries(members);
}

function listParts(before: readonly unknown[], after: readonly unknown[]): ListPart[] {
  const parts: ListPart[] = [];
  const isAt = (index: number, id: unknown) => index < before.length && objectOf(before[index]).id === id;
  let places: Map<unknown, number> | undefined;
  /** Where the next entry stood, as long as none moved. */
  let next = 0;
  for (const entry of after) {
    const { id } = objectOf(entry);
    if (!isAt(next, id)) {
      places ??= new Map(before.map((old, index) => [objectOf(old).id, index]));
      next = places.get(id) ?? next;
    }
    const last = parts.at(-1);
    const old = before[next];
    // A step of a history takes the place of another one, and most of what it says is the same.
    const isReplaced = isAt(next, id) || before.length === after.length;
    if (next < before.length && isSameText(old, entry)) {
      if (last && 'from' in last && last.from + last.count === next) last.count += 1;
      else parts.push({ from: next, count: 1 });
    } else if (isReplaced && isObject(old) && isObject(entry)) {
      parts.push({ changed: next, members: memberChanges(old, entry) });
    } else if (last && 'entries' in last) last.entries.push(entry);
    else parts.push({ entries: [entry] });
    if (isAt(next, id)) next += 1;
  }
  return parts;
}

function joinParts(before: readonly unknown[], parts: readonly ListPart[]): unknown[] {
  return parts.flatMap((part) => {
    if ('entries' in part) return part.entries;
    if ('changed' in part) return [withMembers(objectOf(before[part.changed]), part.members)];
    return before.slice(part.from, part.from + part.count);
  });
}
