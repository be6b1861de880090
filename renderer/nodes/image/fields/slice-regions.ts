// Regions into which a picture is cut, and the edges that they share. A region is never empty, and together they cover the
// picture.
import type { SliceRegion } from '../../../../config/contracts/media/image-action-settings.ts';

export interface SliceDivider {
  axis: 'horizontal' | 'vertical';
  /** Where it lies, in the units of the regions. */
  place: number;
  /** From where to where it reaches along the other side. */
  from: number;
  to: number;
  /** The regions above or left of it, by their number in the list. */
  before: readonly number[];
  after: readonly number[];
}

type Along = { start: 'x' | 'y'; length: 'width' | 'height'; cells: 'columns' | 'rows' };
const SIDES: Readonly<Record<SliceDivider['axis'], Along>> = {
  horizontal: { start: 'y', length: 'height', cells: 'rows' },
  vertical: { start: 'x', length: 'width', cells: 'columns' },
};

/** No cell gets thinner than `least`. */
export function moveSliceDivider(
  regions: readonly SliceRegion[],
  { axis, place: former, before, after }: Omit<SliceDivider, 'from' | 'to'>,
  position: number,
  least = 1,
): SliceRegion[] {
  const { start, length, cells } = SIDES[axis];
  const lower = Math.max(...before.map((index) => regions[index]![start] + least * regions[index]![cells]));
  const upper = Math.min(
    ...after.map(
      (index) => regions[index]![start] + regions[index]![length] - least * regions[index]![cells],
    ),
  );
  const place = lower > upper ? former : Math.max(lower, Math.min(upper, position));
  return regions.map((region, index) => {
    if (before.includes(index)) return { ...region, [length]: place - region[start] };
    if (!after.includes(index)) return region;
    return { ...region, [start]: place, [length]: region[start] + region[length] - place };
  });
}

/** Regions whose edges meet on one line are moved together, or they would leave a gap. */
export function sliceDividers(regions: readonly SliceRegion[]): SliceDivider[] {
  return (['horizontal', 'vertical'] as const).flatMap((axis) => {
    const { start, length } = SIDES[axis];
    const other = SIDES[axis === 'horizontal' ? 'vertical' : 'horizontal'];
    const places = new Set(regions.map((region) => region[start]).filter((place) => place > 0));
    return [...places].flatMap((place) => {
      const touching = regions.flatMap((region, index) => {
        const isBefore = region[start] + region[length] === place;
        if (!isBefore && region[start] !== place) return [];
        const from = region[other.start];
        return [{ index, isBefore, from, to: from + region[other.length] }];
      });
      return connected(touching).map((group) => ({
        axis,
        place,
        from: Math.min(...group.map(({ from }) => from)),
        to: Math.max(...group.map(({ to }) => to)),
        before: group.filter(({ isBefore }) => isBefore).map(({ index }) => index),
        after: group.filter(({ isBefore }) => !isBefore).map(({ index }) => index),
      }));
    });
  });
}

interface Touching {
  index: number;
  isBefore: boolean;
  from: number;
  to: number;
}

/** Stretches of one line without a gap between them. */
function connected(touching: readonly Touching[]): Touching[][] {
  const groups: Touching[][] = [];
  let end = Number.NEGATIVE_INFINITY;
  for (const each of touching.toSorted((one, other) => one.from - other.from)) {
    if (each.from <= end) groups.at(-1)!.push(each);
    else groups.push([each]);
    end = Math.max(end, each.to);
  }
  return groups;
}

/** One region for each cell, so that every line can be moved. */
export function sliceGrid(columns: number, rows: number, scale: number): SliceRegion[] {
  const at = (index: number, count: number) => Math.round((index * scale) / count);
  return Array.from({ length: columns * rows }, (_, cell) => {
    const [column, row] = [cell % columns, Math.floor(cell / columns)];
    const [x, y] = [at(column, columns), at(row, rows)];
    const size = { width: at(column + 1, columns) - x, height: at(row + 1, rows) - y };
    return { x, y, ...size, columns: 1, rows: 1 };
  });
}
