import { type RefObject, useEffect, useRef } from 'react';
import type { CanvasEngine } from '../canvas-engine/canvas-engine.ts';
import { neighbouringCard } from '../canvas-engine/scene/reading-order.ts';

export interface CardWalkContext {
  selectedNodeIds: readonly string[];
  onSelect(id: string): void;
}

/**
 * The tab key goes through all cards in reading order, also those that are drawn or out of sight. The canvas is one stop
 * for the page: beyond the last card, after Escape, and with several cards selected, the key leads on.
 */
export function useCardWalk(
  container: RefObject<HTMLElement | null>,
  engine: CanvasEngine | null,
  context: () => CardWalkContext,
): void {
  const newest = useRef(context);
  newest.current = context;
  useEffect(() => {
    const host = container.current?.querySelector<HTMLElement>('.native-canvas');
    if (!host || !engine) return;
    let isTabbing = false;
    let leaves = false;

    const go = (id: string) => {
      newest.current().onSelect(id);
      engine.focusCard(id);
    };
    /** Lets the browser look for the next control outside the canvas. */
    const leave = () => {
      leaves = false;
      host.tabIndex = -1;
      setTimeout(() => {
        host.tabIndex = 0;
      });
    };
    const onAnyKey = (event: KeyboardEvent) => {
      isTabbing = event.key === 'Tab';
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === 'Escape') leaves = true;
      if (event.key !== 'Tab' || event.defaultPrevented || event.ctrlKey || event.altKey || event.metaKey)
        return;
      const { activeElement: focused } = document;
      const card = focused?.matches('.native-canvas-active') ? (focused as HTMLElement) : undefined;
      if ((!card && focused !== host) || engine.state.getState().editing !== null) return;
      const { selectedNodeIds: selected } = newest.current();
      const step = event.shiftKey ? -1 : 1;
      const isWaiting = !card && selected.length === 1;
      const next = isWaiting ? selected[0] : neighbouringCard(engine.scene, card?.dataset.nodeId, step);
      if (leaves || selected.length > 1 || next === undefined) {
        leave();
        return;
      }
      event.preventDefault();
      go(next);
    };
    const onFocus = () => {
      if (!isTabbing) return;
      const { selectedNodeIds: selected } = newest.current();
      const first = selected.length === 1 ? selected[0] : neighbouringCard(engine.scene, undefined, 1);
      leaves = false;
      if (first !== undefined && selected.length < 2) go(first);
    };
    const onPress = () => {
      isTabbing = false;
      leaves = false;
    };
    window.addEventListener('keydown', onAnyKey, true);
    window.addEventListener('keydown', onKeyDown);
    window.addEventListener('pointerdown', onPress, true);
    host.addEventListener('focus', onFocus);
    return () => {
      window.removeEventListener('keydown', onAnyKey, true);
      window.removeEventListener('keydown', onKeyDown);
      window.removeEventListener('pointerdown', onPress, true);
      host.removeEventListener('focus', onFocus);
    };
  }, [container, engine]);
}
