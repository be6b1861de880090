/*
 * Shows a field of small buttons on which a grid size is picked by its last cell. Pointer and
 * keyboard focus set a preview that covers the size from the props, and leaving takes it away.
 * Just a click reports a size, so moving across the cells changes no settings.
 */
import { useState } from 'react';
import { useTranslate } from '../../../i18n/language.tsx';
import './grid-size-picker.css';

export interface GridSizePickerProps {
  columns?: number;
  rows?: number;
  maximumColumns: number;
  maximumRows: number;
  disabled?: boolean;
  actionPrefix: string;
  /**
   * Columns come first here, although the action ids and keys name the row first.
   */
  onChange: (columns: number, rows: number) => void;
}

/** The cell under the pointer is the last one of the grid. */
export function GridSizePicker(props: GridSizePickerProps) {
  const { maximumColumns, maximumRows, disabled, actionPrefix, onChange } = props;
  const t = useTranslate();
  // Null means that no cell is pointed at or focused, and the size from the props shows again.
  const [hovered, setHovered] = useState<{ columns: number; rows: number } | null>(null);
  // The hovered size wins as a pair. If the props have no size either, the maximum is used and all
  // cells light up.
  const { columns = maximumColumns, rows = maximumRows } = hovered ?? props;
  // Row by row, to match the CSS grid: with 5 columns, index 7 is column 3, row 2.
  const cells = Array.from({ length: maximumRows * maximumColumns }, (_, index) => ({
    column: (index % maximumColumns) + 1,
    row: Math.floor(index / maximumColumns) + 1,
  }));
  return (
    <div className="grid-size-picker" data-action-ui-id={`${actionPrefix}.picker`}>
      <p>
        <b>{t('自定义宫格')}</b>
        <span aria-live="polite">{t('{columns} × {rows}（列 × 行）', { columns, rows })}</span>
      </p>
      <div
        className="grid-size-cells"
        style={{ gridTemplateColumns: `repeat(${maximumColumns}, 1fr)` }}
        onPointerLeave={() => setHovered(null)}
      >
        {cells.map(({ column, row }) => (
          <button
            key={`${row}:${column}`}
            type="button"
            aria-label={t('{columns}列 × {rows}行', { columns: column, rows: row })}
            data-action-ui-id={`${actionPrefix}.grid-cell-${row}x${column}`}
            data-active={(column <= columns && row <= rows) || undefined}
            // The cell that has the keyboard is the size that one reads.
            data-initial-focus={(column === props.columns && row === props.rows) || undefined}
            disabled={disabled}
            onPointerEnter={() => setHovered({ columns: column, rows: row })}
            onFocus={() => setHovered({ columns: column, rows: row })}
            onBlur={() => setHovered(null)}
            onClick={() => onChange(column, row)}
          />
        ))}
      </div>
    </div>
  );
}
