// The change from one state of a canvas document to a later one, for a receiver that holds the earlier one. Window and
// store prove to each other by a digest which text they mean, so the result has that text to the letter: nodes and edges
// travel whole, and members keep their order.
import type { CanvasDocument } from '../canvas-document.ts';
import { isSameText, listOf, objectOf } from '../json-values.ts';

/** The members of the later state in their order. One that is named alone is as it was. */
export type DocumentDelta = readonly MemberChange[];

type MemberChange = { name: string } & ({ value?: unknown } | { list: readonly ListPart[] });

/** A stretch of the earlier list, or entries that are new or changed. */
type ListPart = { from: number; count: number } | { entries: unknown[] };

export function documentDelta(before: CanvasDocument, after: CanvasDocument): DocumentDelta {
  return Object.entries(after).flatMap(([name, value]): MemberChange[] => {
    if (value === undefined) return [];
    const old = Object.hasOwn(before, name) ? before[name] : undefined;
    if (Array.isArray(old) && Array.isArray(value) && old !== value) {
      return [{ name, list: listParts(old, value) }];
    }
    return [isSameText(old, value) ? { name } : { name, value }];
  });
}

export function applyDocumentDelta(before: CanvasDocument, delta: DocumentDelta): CanvasDocument {
  const members = delta.map((change) => {
    const { name } = change;
    if ('value' in change) return [name, change.value];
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
    if (next < before.length && isSameText(before[next], entry)) {
      if (last && 'from' in last && last.from + last.count === next) last.count += 1;
      else parts.push({ from: next, count: 1 });
    } else if (last && 'entries' in last) last.entries.push(entry);
    else parts.push({ entries: [entry] });
    if (isAt(next, id)) next += 1;
  }
  return parts;
}

function joinParts(before: readonly unknown[], parts: readonly ListPart[]): unknown[] {
  return parts.flatMap((part) =>
    'entries' in part ? part.entries : before.slice(part.from, part.from + part.count),
  );
}
