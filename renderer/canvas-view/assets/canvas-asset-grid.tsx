/*
 * Draws a long list or grid by keeping only the needed lines in the page. It first measures the
 * element and whatever scrolls around it, which gives the column count; items are then grouped
 * into lines, and the virtualizer works with those lines, not with items. Lines that hold the
 * focus or a pinned item are added to the ones in sight. Before the measurements are usable, a
 * short list is drawn plainly. A new resetKey scrolls back, forgets the focus and measures again.
 */
import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

export interface CanvasAssetGridProps<Item> {
  items: readonly Item[];
  itemKey(item: Item): string;
  children(item: Item): ReactNode;
  className?: string;
  /** Of each line of items. */
  rowClassName?: string;
  /** Another one brings the list back to its top. */
  resetKey: string;
  /** Without one, each item has a line of its own. */
  minItemWidth?: number;
  /** In pixels; for items whose height follows their width, a function of that. */
  estimateHeight?: number | ((columnWidth: number) => number);
  /** Otherwise the nearest element around it that scrolls does. */
  scrollSelf?: boolean;
  /** What stays drawn when it is out of sight. */
  pinnedKeys?: readonly string[];
  actionUiId?: string;
  /** Where it isn't the number of items. */
  count?: number;
  id?: string;
}

interface Layout {
  width: number;
  columns: number;
  gap: number;
  /** From the top of what scrolls. */
  margin: number;
  /**
   * False while the element or its scroller has no size, as when the panel is not displayed.
   */
  isReady: boolean;
}

/**
 * Up to this many items are all drawn while there is no usable layout; a longer list goes through
 * the virtualizer even then.
 */
const MOST_PLAIN = 24;
const NOT_MEASURED: Layout = { width: 600, columns: 1, gap: 0, margin: 0, isReady: false };

/** A list of any length: only what is in sight is drawn, the line that has the focus, and what is pinned. */
export function CanvasAssetGrid<Item>(props: CanvasAssetGridProps<Item>) {
  const { items, itemKey, children, className, rowClassName, resetKey, minItemWidth } = props;
  const { estimateHeight = 76, scrollSelf = false, pinnedKeys = [] } = props;
  const grid = useRef<HTMLDivElement>(null);
  const [layout, setLayout] = useState(NOT_MEASURED);
  // The number of a line, not of an item, so it is cleared when another list is shown.
  const [focusedRow, setFocusedRow] = useState<number | null>(null);
  const { width, columns, gap, margin, isReady } = layout;
  const scroller = useCallback(
    () => grid.current && (scrollSelf ? grid.current : scrollingAround(grid.current)),
    [scrollSelf],
  );

  // Runs before the browser paints, so the measured columns replace the assumed single one without
  // a flash.
  useLayoutEffect(() => {
    const element = grid.current!;
    const around = scroller()!;
    const measure = () => {
      const next = layoutOf(element, around, minItemWidth);
      // Returns the former object when nothing differs, which lets React skip the render that each
      // call of the observer would cause.
      setLayout((before) =>
        (Object.keys(next) as (keyof Layout)[]).every((key) => next[key] === before[key]) ? before : next,
      );
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    observer.observe(around);
    window.addEventListener('resize', measure);
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', measure);
    };
  }, [minItemWidth, scroller]);

  const pinned = new Set(pinnedKeys);
  const kept = new Set(
    pinned.size > 0
      ? items.flatMap((item, at) => (pinned.has(itemKey(item)) ? Math.floor(at / columns) : []))
      : [],
  );
  // Without this, scrolling the focused line out of sight would remove it and lose the focus.
  if (focusedRow !== null) kept.add(focusedRow);
  const rowCount = Math.ceil(items.length / columns);
  // With a width of 600, a gap of 10 and 4 columns this is (600 - 30) / 4 = 142.5.
  const columnWidth = (width - gap * (columns - 1)) / columns;
  const virtualizer = useVirtualizer({
    count: rowCount,
    getScrollElement: scroller,
    estimateSize: () => (typeof estimateHeight === 'number' ? estimateHeight : estimateHeight(columnWidth)),
    // The column count is part of the key, so heights measured for lines of another make-up are
    // not reused. The first item of the line supplies the rest.
    getItemKey: (row) => `${columns}:${itemKey(items[row * columns]!)}`,
    gap,
    overscan: 1,
    scrollMargin: margin,
    // Adds the kept lines without duplicates and drops those past the end of a list that got
    // shorter. The order must rise, since the first and last are read below as the ends of what is
    // drawn.
    rangeExtractor: (range: Range) =>
      [...new Set([...defaultRangeExtractor(range), ...[...kept].filter((row) => row < range.count)])].sort(
        (one, other) => one - other,
      ),
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for what is listed
  useEffect(() => {
    const around = scroller()!;
    // Goes up to where the list begins, never down: with a margin of 250, a position of 900
    // becomes 250 and one of 100 stays.
    around.scrollTop = scrollSelf ? 0 : Math.min(around.scrollTop, margin);
    setFocusedRow(null);
    virtualizer.measure();
  }, [resetKey]);

  const isPlain = !isReady && items.length <= MOST_PLAIN;
  const rows = isPlain ? [] : virtualizer.getVirtualItems();
  const last = rows.at(-1);
  const shown = isPlain
    ? [0, items.length]
    : [(rows[0]?.index ?? 0) * columns, Math.min(items.length, last ? (last.index + 1) * columns : 0)];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only follows the focus of what it holds
    <div
      ref={grid}
      id={props.id}
      className={className}
      data-action-ui-id={props.actionUiId}
      data-assets-count={props.count ?? items.length}
      data-render-window={shown.join('-')}
      onFocus={({ target }) => {
        // Items drawn plainly have no such line around them and leave the state alone.
        const row = target.closest<HTMLElement>('[data-asset-virtual-row]');
        if (row) setFocusedRow(Number(row.dataset.index));
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Focus that moves within the list also blurs; only leaving it lets the line go.
        if (!currentTarget.contains(relatedTarget)) setFocusedRow(null);
      }}
    >
      {isPlain ? (
        items.map((item) => <div key={itemKey(item)}>{children(item)}</div>)
      ) : (
        <div style={{ position: 'relative', height: Math.max(1, virtualizer.getTotalSize()) }}>
          {rows.map((row) => (
            <div
              key={row.key}
              ref={virtualizer.measureElement}
              className={rowClassName}
              data-asset-virtual-row=""
              data-index={row.index}
              style={{
                position: 'absolute',
                insetInline: 0,
                top: row.start - margin,
                display: 'grid',
                gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
                columnGap: gap,
              }}
            >
              {items.slice(row.index * columns, (row.index + 1) * columns).map((item) => (
                <div key={itemKey(item)}>{children(item)}</div>
              ))}
            </div>
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * Starts from the parent, so the element itself never counts, and ends at the root of the document
 * when nothing around it scrolls.
 */
function scrollingAround(element: HTMLElement): HTMLElement {
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(around).overflowY)) return around;
  }
  return document.documentElement;
}

function layoutOf(element: HTMLElement, scroller: HTMLElement, minItemWidth: number | undefined): Layout {
  const style = getComputedStyle(element);
  // Values such as normal are no numbers and count as 0.
  const pixels = (value: string) => Number.parseFloat(value) || 0;
  const gap = pixels(style.rowGap);
  const between = pixels(style.columnGap) || gap;
  const width = Math.max(
    1,
    (element.clientWidth || 600) - pixels(style.paddingLeft) - pixels(style.paddingRight),
  );
  // Each column but the last needs a gap, so one gap is added to both sides: a width of 600 with
  // items of 120 and a gap of 10 gives 610 / 130, hence 4. An item wider than the list still gets
  // one column.
  const columns = minItemWidth ? Math.max(1, Math.floor((width + between) / (minItemWidth + between))) : 1;
  // Changes with scrolling; adding scrollTop below undoes that. A list 50 below the top edge after
  // scrolling 200 has a margin of 250.
  const above = element.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
  return {
    width,
    columns,
    gap,
    margin: scroller === element ? 0 : Math.round(above + scroller.scrollTop),
    isReady: element.clientWidth > 0 && scroller.clientHeight > 0,
  };
}
