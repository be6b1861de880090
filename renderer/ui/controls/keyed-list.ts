/**
 * Merges the list last drawn with the current one, so that removed items can stay on screen,
 * marked as not open, while they leave. Keys alone decide what stays, leaves or enters, and must
 * be unique within a list.
 */
export type KeyedListEntry<T> = { value: T; open: boolean; entering: boolean };

type Keyed = { key: string };

export function leavingKeys(rendered: readonly Keyed[], items: readonly Keyed[]): string[] {
  const present = new Set(items.map((item) => item.key));
  return rendered.map((item) => item.key).filter((key) => !present.has(key));
}

/** The current items, each led by those that left from just before it; the rest stand at the end. */
export function mergeKeyedList<T extends Keyed>(
  rendered: readonly T[],
  items: readonly T[],
  newest: ReadonlyMap<string, T>,
): KeyedListEntry<T>[] {
  const present = new Set(items.map((item) => item.key));
  const known = new Set(rendered.map((item) => item.key));
  const leavingBefore = new Map<string | undefined, KeyedListEntry<T>[]>();
  let successor: string | undefined;
  // Walked from the end, so the next staying item is already known. From ABC to CA, B is filed
  // under C, which gives b, C, A.
  for (const item of rendered.toReversed()) {
    if (present.has(item.key)) {
      successor = item.key;
      continue;
    }
    const entry = { value: newest.get(item.key) ?? item, open: false, entering: false };
    // Put in front, because the walk runs backwards: before D, first c, then b and c. Items with
    // no staying successor are filed under undefined.
    leavingBefore.set(successor, [entry, ...(leavingBefore.get(successor) ?? [])]);
  }
  return [
    ...items.flatMap((item) => [
      ...(leavingBefore.get(item.key) ?? []),
      { value: item, open: true, entering: !known.has(item.key) },
    ]),
    ...(leavingBefore.get(undefined) ?? []),
  ];
}
