/*
 * Shows a list in a dialog, one page of cards at a time, and turns the pages by timer, arrow keys
 * or pager. The page hook holds the current page, and all three ways go through its setPage. The
 * timer wraps round at the end, while the keys stop at either edge.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { CatalogPager } from '../../ui/controls/catalog.tsx';
import { useCatalogPage } from '../../ui/controls/catalog-pages.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { motionIsReduced } from '../../ui/surfaces/motion.ts';

export interface PagedCatalogDialogProps<Item> {
  open: boolean;
  onClose(): void;
  title: string;
  items: readonly Item[];
  renderItem(item: Item): ReactNode;
  footer?: ReactNode;
  pageSize?: number;
}

const TURN_MS = 8000;
const TYPED_IN = 'input, textarea, [contenteditable="true"]';

/** A few cards at a time. It turns its pages by itself, unless somebody is at the cards. */
export function PagedCatalogDialog<Item>({
  open,
  onClose,
  title,
  items,
  renderItem,
  footer,
  pageSize = 4,
}: PagedCatalogDialogProps<Item>) {
  const { page, pageCount, setPage, items: shown } = useCatalogPage(items, open, pageSize);
  const cards = useRef<HTMLDivElement>(null);
  // Rewritten on each render, so the running interval calls a function that knows the current page
  // without being restarted whenever the page changes.
  const turn = useRef(() => {});
  turn.current = () => {
    // Asked at the moment of turning: a pointer over the cards or focus within them skips this
    // turn, and the interval runs on.
    const isUsed = cards.current?.matches(':hover, :focus-within');
    // Wraps round: with three pages, page 2 is followed by (2 + 1) % 3 = 0.
    if (!isUsed && !motionIsReduced()) setPage((page + 1) % pageCount);
  };
  // With a single page, or while closed, no timer runs at all.
  const isTurning = open && pageCount > 1;
  useEffect(() => {
    if (!isTurning) return undefined;
    const timer = setInterval(() => turn.current(), TURN_MS);
    return () => clearInterval(timer);
  }, [isTurning]);
  const onKeyDown = ({ key, target }: KeyboardEvent<HTMLDivElement>) => {
    // Within a text field the arrows belong to the caret.
    if ((target as Element).matches(TYPED_IN)) return;
    if (key === 'ArrowLeft') setPage(Math.max(0, page - 1));
    // Pages count from 0, so with three pages the last is 2 and a further press stays there.
    if (key === 'ArrowRight') setPage(Math.min(pageCount - 1, page + 1));
  };
  return (
    <Dialog open={open} title={title} onClose={onClose} size="l" footer={footer}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys of whatever is focused within */}
      <div onKeyDown={onKeyDown}>
        <div ref={cards} className="landing-cards" aria-live="polite" data-catalog-page={page + 1}>
          {shown.map(renderItem)}
        </div>
        <CatalogPager page={page} pageCount={pageCount} setPage={setPage} label={title} />
      </div>
    </Dialog>
  );
}
