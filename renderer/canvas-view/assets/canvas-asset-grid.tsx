import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

export interface CanvasAssetGridProps<Item> {
  items: readonly Item[];
  itemKey(item: Item): string;
  children(item: Item): ReactNode;
  className: string;
  /** Another one brings the list back to its top. */
  resetKey: string;
  minItemWidth?: number;
  estimateHeight?: number;
  actionUiId?: string;
}

interface Layout {
  columns: number;
  gap: number;
  isReady: boolean;
}

const MOST_PLAIN = 24;
const NOT_MEASURED: Layout = { columns: 1, gap: 0, isReady: false };

/** A scrolling list of any length: only what is in sight is drawn, and the row that has the focus. */
export function CanvasAssetGrid<Item>(props: CanvasAssetGridProps<Item>) {
  const { items, itemKey, children, className, resetKey, minItemWidth, estimateHeight = 76 } = props;
  const grid = useRef<HTMLDivElement>(null);
  const [{ columns, gap, isReady }, setLayout] = useState(NOT_MEASURED);
  const [focusedRow, setFocusedRow] = useState<number | null>(null);

  useLayoutEffect(() => {
    const element = grid.current!;
    const measure = () => {
      const next = layoutOf(element, minItemWidth);
      setLayout((before) =>
        before.columns === next.columns && before.gap === next.gap && before.isReady === next.isReady
          ? before
          : next,
      );
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [minItemWidth]);

  const rowCount = Math.ceil(items.length / columns);
  const rangeExtractor = useCallback(
    (range: Range) => {
      const seen = defaultRangeExtractor(range);
      if (focusedRow === null || focusedRow >= range.count || seen.includes(focusedRow)) return seen;
      return [...seen, focusedRow].sort((one, other) => one - other);
    },
    [focusedRow],
  );
  const virtualizer = useVirtualizer({
    count: rowCount,
    getScrollElement: () => grid.current,
    estimateSize: () => estimateHeight,
    getItemKey: (row) => `${columns}:${itemKey(items[row * columns]!)}`,
    gap,
    overscan: 1,
    rangeExtractor,
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for what is listed
  useEffect(() => {
    grid.current!.scrollTop = 0;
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
      className={className}
      data-action-ui-id={props.actionUiId}
      data-assets-count={items.length}
      data-render-window={shown.join('-')}
      onFocus={({ target }) => {
        const row = target.closest<HTMLElement>('[data-asset-virtual-row]');
        if (row) setFocusedRow(Number(row.dataset.index));
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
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
              data-asset-virtual-row=""
              data-index={row.index}
              style={{
                position: 'absolute',
                insetInline: 0,
                top: row.start,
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

function layoutOf(element: HTMLElement, minItemWidth: number | undefined): Layout {
  const style = getComputedStyle(element);
  const pixels = (value: string) => Number.parseFloat(value) || 0;
  const gap = pixels(style.rowGap);
  const between = pixels(style.columnGap) || gap;
  const width = Math.max(
    1,
    (element.clientWidth || 600) - pixels(style.paddingLeft) - pixels(style.paddingRight),
  );
  const columns = minItemWidth ? Math.max(1, Math.floor((width + between) / (minItemWidth + between))) : 1;
  return { columns, gap, isReady: element.clientWidth > 0 && element.clientHeight > 0 };
}
