import type { KeyboardEvent } from 'react';
import { useState } from 'react';
import { rovingTarget } from '../surfaces/roving.ts';

export const CATALOG_PAGE_SIZE = 60;

export type CatalogPage<T> = {
  /** From 0. */
  page: number;
  pageCount: number;
  setPage: (page: number) => void;
  items: readonly T[];
};

export function pageOf<T>(
  items: readonly T[],
  page: number,
  pageSize: number,
): Omit<CatalogPage<T>, 'setPage'> {
  const pageCount = Math.max(1, Math.ceil(items.length / pageSize));
  const shown = Math.min(Math.max(0, page), pageCount - 1);
  return { page: shown, pageCount, items: items.slice(shown * pageSize, (shown + 1) * pageSize) };
}

/** One page of a list. Another `resetKey` (a search, a tab) starts at the first page again. */
export function useCatalogPage<T>(
  items: readonly T[],
  resetKey: unknown,
  pageSize = CATALOG_PAGE_SIZE,
): CatalogPage<T> {
  const [wanted, setWanted] = useState({ page: 0, resetKey });
  const current = pageOf(items, Object.is(wanted.resetKey, resetKey) ? wanted.page : 0, pageSize);
  // Kept lowered: a list that grows again must not jump back to a page once left.
  if (!Object.is(wanted.resetKey, resetKey) || wanted.page !== current.page) {
    setWanted({ page: current.page, resetKey });
  }
  return { ...current, setPage: (page) => setWanted({ page, resetKey }) };
}

/** Arrow keys, Home and End on a row of tabs. */
export function handleCatalogTabKeys(
  event: KeyboardEvent<HTMLElement>,
  values: readonly string[],
  current: string,
  select: (value: string) => void,
): void {
  const at = Math.max(0, values.indexOf(current));
  const target = rovingTarget(event.key, at, values.length, 'horizontal');
  if (target === undefined) return;
  event.preventDefault();
  const row = event.currentTarget;
  select(values[target]!);
  requestAnimationFrame(() => row.querySelectorAll<HTMLElement>('[role="tab"]')[target]?.focus());
}
