// Finds the rectangles that meet another one without looking at all of them.

export interface Rect {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface RectIndex<Item> {
  /** In no particular order. Touching counts as meeting. */
  query(rect: Rect): Item[];
}

interface Branch<Item> extends Rect {
  items: Item[];
  /** Made once somebody looks for a part of them: of a large canvas one sees a corner first. */
  halves?: readonly [Branch<Item>, Branch<Item>];
}

const MAX_LEAF_ITEMS = 12;

export function createRectIndex<Item extends Rect>(items: readonly Item[]): RectIndex<Item> {
  const root = items.length > 0 ? branchOf([...items]) : undefined;
  return Object.freeze({
    query(rect: Rect) {
      const found: Item[] = [];
      if (root) collect(root, rect, found);
      return found;
    },
  });
}

const MAX_CHANGES = 256;

/** An index with a few items replaced, without building it anew. */
export function changedRectIndex<Item extends Rect>(
  base: RectIndex<Item>,
  removed: ReadonlySet<Item>,
  added: readonly Item[],
  all: () => readonly Item[],
): RectIndex<Item> {
  const before = changesOf.get(base) as unknown as Changes<Item> | undefined;
  const changes: Changes<Item> = {
    base: before?.base ?? base,
    removed: new Set([...(before?.removed ?? []), ...removed]),
    added: [...(before?.added.filter((item) => !removed.has(item)) ?? []), ...added],
  };
  if (changes.removed.size > MAX_CHANGES) return createRectIndex(all());
  const index: RectIndex<Item> = Object.freeze({
    query: (rect: Rect) => [
      ...changes.base.query(rect).filter((item) => !changes.removed.has(item)),
      ...changes.added.filter((item) => rectsMeet(item, rect)),
    ],
  });
  changesOf.set(index, changes as unknown as Changes<never>);
  return index;
}

interface Changes<Item> {
  base: RectIndex<Item>;
  removed: ReadonlySet<Item>;
  added: readonly Item[];
}
/** Changes add up on the index that was built, so that queries stay flat. */
const changesOf = new WeakMap<object, Changes<never>>();

export function rectsMeet(one: Rect, other: Rect): boolean {
  return (
    one.left <= other.right && one.right >= other.left && one.top <= other.bottom && one.bottom >= other.top
  );
}

/** Half of it, or so much that it fills a good part of the view. An edge tells nobody what stands there. */
export function showsMuchOf(view: Rect, rect: Rect): boolean {
  const width = Math.min(view.right, rect.right) - Math.max(view.left, rect.left);
  const height = Math.min(view.bottom, rect.bottom) - Math.max(view.top, rect.top);
  const areaOf = ({ left, top, right, bottom }: Rect) => (right - left) * (bottom - top);
  return width > 0 && height > 0 && width * height >= Math.min(areaOf(rect) / 2, areaOf(view) / 4);
}

export const containsRect = (outer: Rect, inner: Rect): boolean =>
  outer.left <= inner.left &&
  outer.top <= inner.top &&
  outer.right >= inner.right &&
  outer.bottom >= inner.bottom;

export const grownRect = (rect: Rect, by: number): Rect => ({
  left: rect.left - by,
  top: rect.top - by,
  right: rect.right + by,
  bottom: rect.bottom + by,
});

export function unionOf(rects: readonly Rect[]): Rect {
  const union = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const { left, top, right, bottom } of rects) {
    if (left < union.left) union.left = left;
    if (top < union.top) union.top = top;
    if (right > union.right) union.right = right;
    if (bottom > union.bottom) union.bottom = bottom;
  }
  return union;
}

const branchOf = <Item extends Rect>(items: Item[]): Branch<Item> => ({ ...unionOf(items), items });

function halvesOf<Item extends Rect>({ items, left, top, right, bottom }: Branch<Item>) {
  const middle = Math.floor(items.length / 2);
  if (right - left >= bottom - top) splitAt(items, middle, (item) => item.left + item.right);
  else splitAt(items, middle, (item) => item.top + item.bottom);
  return [branchOf(items.slice(0, middle)), branchOf(items.slice(middle))] as const;
}

function collect<Item extends Rect>(branch: Branch<Item>, rect: Rect, found: Item[]): void {
  if (!rectsMeet(branch, rect)) return;
  const { items } = branch;
  if (containsRect(rect, branch)) {
    for (const item of items) found.push(item);
  } else if (items.length <= MAX_LEAF_ITEMS) {
    for (const item of items) if (rectsMeet(item, rect)) found.push(item);
  } else {
    branch.halves ??= halvesOf(branch);
    for (const half of branch.halves) collect(half, rect, found);
  }
}

/** Puts the smallest ones before the index. Sorting all of them would cost much more on large canvases. */
function splitAt<Item>(items: Item[], index: number, keyOf: (item: Item) => number): void {
  let low = 0;
  let high = items.length - 1;
  while (low < high) {
    const pivot = keyOf(items[(low + high) >> 1]!);
    let left = low;
    let right = high;
    while (left <= right) {
      while (keyOf(items[left]!) < pivot) left += 1;
      while (keyOf(items[right]!) > pivot) right -= 1;
      if (left > right) break;
      const item = items[left]!;
      items[left] = items[right]!;
      items[right] = item;
      left += 1;
      right -= 1;
    }
    if (index <= right) high = right;
    else if (index >= left) low = left;
    else return;
  }
}
