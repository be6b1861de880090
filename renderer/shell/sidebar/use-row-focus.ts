import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect } from 'react';
import { rovingTarget } from '../../ui/surfaces/roving.ts';

const ROW = '.sidebar-row';
const CONTROL = 'button:not(:disabled)';

/**
 * A long tree must not stand between the keyboard and the rest of the window: Tab visits one row of it, the arrow keys
 * go from row to row, and to the sides they open and close a project. Answers what takes the keys.
 */
export function useRowFocus(tree: RefObject<HTMLElement | null>): (event: KeyboardEvent) => void {
  // Rows come and go with each change of the sidebar.
  useLayoutEffect(() => leaveOneTabStop(tree.current!));
  useEffect(() => {
    const element = tree.current!;
    const onFocus = () => leaveOneTabStop(element);
    element.addEventListener('focusin', onFocus);
    return () => element.removeEventListener('focusin', onFocus);
  }, [tree]);

  return (event) => {
    const rows = rowsOf(event.currentTarget);
    const at = rows.findIndex(holdsFocus);
    const next = rovingTarget(event.key, at, rows.length);
    const isOpen = { ArrowLeft: 'true', ArrowRight: 'false' }[event.key];
    const toggle = isOpen && rows[at]?.querySelector<HTMLElement>(`[aria-expanded="${isOpen}"]`);
    if (at < 0 || (next === undefined && !toggle)) return;
    event.preventDefault();
    if (toggle) toggle.click();
    else controlOf(rows[next!]!)?.focus();
  };
}

const rowsOf = (tree: Element): Element[] => [...tree.querySelectorAll(ROW)].filter(controlOf);
const controlOf = (row: Element): HTMLElement | null =>
  row.querySelector<HTMLElement>(`${CONTROL}.sidebar-row-name`) ?? row.querySelector<HTMLElement>(CONTROL);
const holdsFocus = (row: Element): boolean => row.contains(document.activeElement);

function leaveOneTabStop(tree: Element): void {
  const rows = rowsOf(tree);
  const stop = rows.find(holdsFocus) ?? rows.find((row) => row.querySelector('[aria-current]')) ?? rows[0];
  for (const row of rows) {
    for (const control of row.querySelectorAll('button')) control.tabIndex = row === stop ? 0 : -1;
  }
}
