/*
 * Lets distant parts of the shell switch between home page and workspace through a window event,
 * without sharing state. Each mounted useHomeView keeps its own flag and follows the same event.
 */
import { type Dispatch, type SetStateAction, useEffect, useState } from 'react';
import type { ShellView } from '../layout/views.ts';

const NAVIGATE_EVENT = 'quillion:navigate';

export const openHomeView = (): void =>
  void window.dispatchEvent(
    new CustomEvent(NAVIGATE_EVENT, { detail: { view: 'home' satisfies ShellView } }),
  );

/** Whether the page on which one begins stands in place of the canvas. */
export function useHomeView(): [boolean, Dispatch<SetStateAction<boolean>>] {
  const [isHome, setHome] = useState(false);
  useEffect(() => {
    const onNavigate = (event: Event) => {
      // An event without detail is read as one without a view.
      const { view } = (event as CustomEvent<{ view?: ShellView }>).detail ?? {};
      // Other views leave the flag untouched, so home stays as it was beneath them.
      if (view === 'home' || view === 'workspace') setHome(view === 'home');
    };
    window.addEventListener(NAVIGATE_EVENT, onNavigate);
    return () => window.removeEventListener(NAVIGATE_EVENT, onNavigate);
  }, []);
  return [isHome, setHome];
}
