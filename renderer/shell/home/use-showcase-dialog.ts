import { useCallback, useEffect, useState } from 'react';
import { recall, remember } from '../../backend/stored-text.ts';
import { onApplicationReady } from '../application-readiness.ts';
import { seededOrder } from './showcase-catalog.ts';

const KEY = 'fabrio.home.showcase-on-startup.v1';
/** Whoever comes back to the page has seen it. */
const shownIn = new WeakSet<Document>();

/** The ideas in a window of their own, in another order each time. */
export function useShowcaseDialog() {
  const [state, setState] = useState({ open: false, seed: 0 });
  const [showOnStartup, setShow] = useState(() => recall(KEY) === 'on');
  const setOpen = useCallback(
    (open: boolean) =>
      setState(({ seed }) => ({ open, seed: open ? Math.floor(Math.random() * 2 ** 32) : seed })),
    [],
  );
  useEffect(
    () =>
      onApplicationReady(() => {
        if (shownIn.has(document)) return;
        shownIn.add(document);
        // The page begins with the same ideas.
        if (recall(KEY) === 'on') setOpen(true);
      }),
    [setOpen],
  );
  return {
    open: state.open,
    setOpen,
    showOnStartup,
    setShowOnStartup(isShown: boolean) {
      setShow(isShown);
      remember(KEY, isShown ? 'on' : 'off');
    },
    randomize: <Item extends { readonly id: string }>(items: readonly Item[]) =>
      seededOrder(items, state.seed),
  };
}
