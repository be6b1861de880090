/*
 * Keeps which view the shell shows, and lets code outside the component switch it through a window
 * event. openShellView sends the view in the event's detail, and a mounted useShellView puts it
 * into its state; with no hook mounted, the call changes nothing.
 */
import { type Dispatch, type SetStateAction, useEffect, useState } from 'react';
import type { ShellView } from './views.ts';

export const NAVIGATE_EVENT = 'quillion:navigate';

export const openShellView = (view: ShellView): void =>
  void window.dispatchEvent(new CustomEvent(NAVIGATE_EVENT, { detail: { view } }));

/** What stands in the place of the canvas; the canvas itself is the "workspace". */
export function useShellView(): [ShellView, Dispatch<SetStateAction<ShellView>>] {
  const [view, setView] = useState<ShellView>('workspace');
  useEffect(() => {
    const onNavigate = (event: Event) => {
      const { view: wanted } = (event as CustomEvent<{ view?: ShellView }>).detail ?? {};
      if (wanted) setView(wanted);
    };
    window.addEventListener(NAVIGATE_EVENT, onNavigate);
    return () => window.removeEventListener(NAVIGATE_EVENT, onNavigate);
  }, []);
  return [view, setView];
}
