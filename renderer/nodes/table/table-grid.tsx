import { useVirtualizer } from '@tanstack/react-virtual';
import { createContext, type KeyboardEvent, memo, useContext, useEffect, useRef } from 'react';
import type { DelimitedTable } from '../../../config/canvas-model/kinds/delimited-table.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { focusQuietly } from '../../ui/surfaces/focus.ts';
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
  /** Of the chosen cell, as in its field. */
  write: (text: string) => void;
  commit: () => void;
  /** Below the last one, to go on in that column. */
  onNewRow: (column: number) => void;
  /** Back to the card. */
  onLeave: () => void;
}

/** What is being written in that cell: each letter draws its field anew, not the thousands of cells around it. */
export const CellDraftContext = createContext<NodeDraft<string> | null>(null);

const ROW_HEIGHT = 27;
const OVERSCAN = 6;
const ARROWS: Readonly<Record<string, readonly [down: number, across: number]>> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
};

/**
 * Draws the rows in sight. A press chooses a cell, a double one writes in it. By keys: the arrows choose another cell,
 * letters write in it anew, Enter writes on, Delete empties it.
 */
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

  const stay = () => {
    setWriting(false);
    focusQuietly(scroller.current);
  };
  /** Answers whether there is such a cell. */
  const moveTo = (row: number, column: number): boolean => {
    const isThere = row >= HEADER_ROW && row < rows.length && column >= 0 && column < columns.length;
    if (!isThere) return false;
    onPlace({ row, column });
    if (row !== HEADER_ROW) virtual.scrollToIndex(row);
    return true;
  };
  /** Beyond the end of a row the next one begins, and beyond the last one a new one. */
  const tabFrom = ({ row, column }: TablePlace, step: number) => {
    const isMoved = moveTo(row, column + step) || moveTo(row + step, step > 0 ? 0 : columns.length - 1);
    if (!isMoved && step > 0) props.onNewRow(0);
    else if (!isMoved) stay();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (event.target !== event.currentTarget || !canEdit || !place || ctrlKey || metaKey || altKey) return;
    const arrow = Object.hasOwn(ARROWS, key) ? ARROWS[key] : undefined;
    if (arrow) moveTo(place.row + arrow[0], place.column + arrow[1]);
    else if (key === 'Tab') tabFrom(place, shiftKey ? -1 : 1);
    else if (key === 'Enter' || key === 'F2') setWriting(true);
    else if (key === 'Delete' || key === 'Backspace') {
      props.write('');
      props.commit();
    } else if (key === 'Escape') props.onLeave();
    else if (key.length === 1) {
      props.write(key);
      setWriting(true);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const cell = (text: string, at: TablePlace) => {
    const isChosen = place?.row === at.row && place.column === at.column;
    return {
      'data-chosen': isChosen || undefined,
      onClick: () => {
        if (!canEdit || (isChosen && isWriting)) return;
        onPlace(at);
        focusQuietly(scroller.current);
      },
      onDoubleClick: () => {
        if (!canEdit) return;
        onPlace(at);
        setWriting(true);
      },
      children:
        isChosen && isWriting && canEdit ? (
          <CellField
            text={text}
            onMove={(down) => moveTo(at.row + down, at.column) || stay()}
            onEnter={() => moveTo(at.row + 1, at.column) || props.onNewRow(at.column)}
            onTab={(step) => tabFrom(at, step)}
            onLeave={stay}
            onEnd={() => setWriting(false)}
          />
        ) : (
          text
        ),
    };
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its keys go from cell to cell
    <div ref={scroller} className="table-grid nowheel" tabIndex={-1} onKeyDown={onKeyDown}>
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
  onMove: (down: number) => void;
  onEnter: () => void;
  onTab: (step: number) => void;
  onLeave: () => void;
  /** The focus is elsewhere already. */
  onEnd: () => void;
}

const CELL_KEYS: ReadonlySet<string> = new Set(['Enter', 'Tab', 'Escape', 'ArrowUp', 'ArrowDown']);

/** Enter and the arrows go on below and above, Tab beside; after the last row both begin another. Escape leaves the cell as it was. */
function CellField({ text, onMove, onEnter, onTab, onLeave, onEnd }: CellFieldProps) {
  const t = useTranslate();
  const { value, write, commit, drop } = useContext(CellDraftContext)!;
  const isLeft = useRef(false);
  // Whoever scrolls or zooms away leaves it as well, and no blur tells of that.
  useEffect(() => commit, [commit]);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    const { key, shiftKey } = event;
    if (isComposing(event.nativeEvent) || !CELL_KEYS.has(key)) return;
    event.preventDefault();
    isLeft.current = true;
    if (key === 'Escape') {
      drop();
      onLeave();
      return;
    }
    commit();
    if (key === 'Tab') onTab(shiftKey ? -1 : 1);
    else if (key === 'Enter' && !shiftKey) onEnter();
    else onMove(key === 'ArrowDown' ? 1 : -1);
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
