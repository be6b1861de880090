import { useRef } from 'react';

interface Row {
  readonly id: string;
  readonly disabled?: boolean;
  /** It came while the list was open. */
  readonly isLate?: boolean;
}

/** What goes is put out of use, and what comes stands last. */
export function rowsInPlace<Item extends Row>(
  before: readonly (Item | '-')[],
  now: readonly (Item | '-')[],
): (Item | '-')[] {
  const current = new Map(now.flatMap((row) => (row === '-' ? [] : [[row.id, row]])));
  const kept = before.map((row) => {
    if (row === '-') return row;
    const same = current.get(row.id);
    current.delete(row.id);
    return same ? { ...same, isLate: row.isLate } : { ...row, disabled: true };
  });
  return [...kept, ...[...current.values()].map((row) => ({ ...row, isLate: true }))];
}

/** Nobody presses what has just moved under his pointer: while the list is open, its rows stay where they are. */
export function useRowsInPlace<Item extends Row>(
  isOpen: boolean,
  rows: readonly (Item | '-')[],
): readonly (Item | '-')[] {
  const shown = useRef({ isOpen: false, rows });
  const { current: before } = shown;
  shown.current = { isOpen, rows: isOpen && before.isOpen ? rowsInPlace(before.rows, rows) : rows };
  return shown.current.rows;
}
