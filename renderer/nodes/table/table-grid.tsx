import { useVirtualizer } from '@tanstack/react-virtual';
import { createContext, type KeyboardEvent, memo, useContext, useEffect, useRef } from 'react';
import type { DelimitedTable } from '../../../config/canvas-model/kinds/delimited-table.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import type { NodeDraft } from '../frame/use-node-draft.ts';
import { HEADER_ROW, type TablePlace } from './table-edits.ts';
import './table-grid.css';

export interface TableGridProps {
  label: string;
  table: DelimitedTable;
  /** The cell that the tools of the card mean. */
  place: TablePlace | null;
  canEdit: boolean;
  /** That cell is being written. */
  isWriting: boolean;
  onWriting: (isWriting: boolean) => void;
  onPlace: (place: TablePlace) => void;
}

/** What is being written in that cell: each letter draws its field anew, not the thousands of cells around it. */
export const CellDraftContext = createContext<NodeDraft<string> | null>(null);

const ROW_HEIGHT = 27;
const OVERSCAN = 6;

/** Draws the rows in sight. A press chooses a cell, a double one writes in it. */
export const TableGrid = memo(function TableGrid(props: TableGridProps) {
  const { label, table, place, canEdit, isWriting, onWriting: setWriting, onPlace } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const { columns, rows } = table;
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN,
  });
  const shown = virtual.getVirtualItems();
  const above = shown[0]?.start ?? 0;
  const below = virtual.getTotalSize() - (shown.at(-1)?.end ?? 0);

  const moveTo = (row: number, column: number) => {
    const isThere = row >= HEADER_ROW && row < rows.length && column >= 0 && column < columns.length;
    if (isThere) onPlace({ row, column });
    else setWriting(false);
  };
  const cell = (text: string, at: TablePlace) => {
    const isChosen = place?.row === at.row && place.column === at.column;
    return {
      'data-chosen': isChosen || undefined,
      onClick: () => canEdit && onPlace(at),
      onDoubleClick: () => {
        if (!canEdit) return;
        onPlace(at);
        setWriting(true);
      },
      children:
        isChosen && isWriting && canEdit ? (
          <CellField
            text={text}
            onMove={(down, across) => moveTo(at.row + down, at.column + across)}
            onEnd={() => setWriting(false)}
          />
        ) : (
          text
        ),
    };
  };
  return (
    <div ref={scroller} className="table-grid nowheel">
      <table aria-label={label} aria-rowcount={rows.length + 1}>
        <thead>
          <tr>
            {columns.map((name, column) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: columns have no other identity
              <th key={column} scope="col" {...cell(name, { row: HEADER_ROW, column })} />
            ))}
          </tr>
        </thead>
        <tbody>
          {above > 0 && <tr style={{ height: above }} />}
          {shown.map(({ index }) => (
            <tr key={index} aria-rowindex={index + 2}>
              {rows[index]!.map((text, column) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: cells have no other identity
                <td key={column} {...cell(text, { row: index, column })} />
              ))}
            </tr>
          ))}
          {below > 0 && <tr style={{ height: below }} />}
        </tbody>
      </table>
    </div>
  );
});

interface CellFieldProps {
  text: string;
  onMove: (down: number, across: number) => void;
  onEnd: () => void;
}

/** Enter goes on below, Tab beside; Escape leaves the cell as it was. */
function CellField({ text, onMove, onEnd }: CellFieldProps) {
  const t = useTranslate();
  const { value, write, commit, drop } = useContext(CellDraftContext)!;
  const isLeft = useRef(false);
  // Whoever scrolls or zooms away leaves it as well, and no blur tells of that.
  useEffect(() => commit, [commit]);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    const { key, shiftKey } = event;
    if (isComposing(event.nativeEvent) || !['Enter', 'Tab', 'Escape'].includes(key)) return;
    event.preventDefault();
    isLeft.current = true;
    if (key === 'Escape') {
      drop();
      onEnd();
      return;
    }
    commit();
    const step = shiftKey ? -1 : 1;
    onMove(key === 'Enter' ? step : 0, key === 'Tab' ? step : 0);
  };
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: the user asked for this field
      autoFocus
      className="nodrag"
      aria-label={t('单元格')}
      data-own-escape=""
      value={value}
      onChange={(event) => write(event.currentTarget.value)}
      onFocus={({ currentTarget: field }) => {
        // A row that moves takes its field along, in the midst of a word.
        field.setSelectionRange(value === text ? 0 : value.length, value.length);
      }}
      onKeyDown={onKeyDown}
      onBlur={() => {
        if (isLeft.current) return;
        commit();
        onEnd();
      }}
    />
  );
}
