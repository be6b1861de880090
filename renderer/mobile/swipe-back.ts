import type { Point } from '../../config/contracts/canvas-document.ts';

const LEAST = 52;
const STRAIGHT = 1.7;

/** To the right, and clearly more so than up or down. */
export const isSwipeBack = (from: Point, to: Point): boolean =>
  to.x - from.x > LEAST && to.x - from.x > STRAIGHT * Math.abs(to.y - from.y);

/** Where the whole workspace stands: the same address without what asks for the phone's page. */
export function desktopLayoutAddress({
  pathname,
  search,
  hash,
}: Pick<Location, 'pathname' | 'search' | 'hash'>) {
  const query = new URLSearchParams(search);
  query.delete('mode');
  const path = /^\/mobile\/?$/.test(pathname) ? '/' : pathname;
  return `${path}${query.size > 0 ? `?${query}` : ''}${hash}`;
}
