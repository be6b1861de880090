import { type RefObject, useEffect, useRef } from 'react';
import { shownNodeTitle } from '../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasEngine } from '../canvas-engine/canvas-engine.ts';
import { neighbouringCard } from '../canvas-engine/scene/reading-order.ts';
import { useTranslate } from '../i18n/language.tsx';
import { pageToasts, showToast } from '../ui/notices/toasts.ts';
import { focusableElements, focusQuietly } from '../ui/surfaces/focus.ts';

export interface CardWalkContext {
  selectedNodeIds: readonly string[];
  locked: boolean;
  onSelect(ids: readonly string[]): void;
}

const hasSurface = () => document.querySelector('[data-surface]:not([inert])') !== null;

const LINK_PATIENCE_MS = 60_000;
/** Where each key leads, counted from the card that has the focus. */
const STEPS: Readonly<Record<string, { from?: 'edge'; step: 1 | -1 }>> = {
  PageDown: { step: 1 },
  PageUp: { step: -1 },
  Home: { from: 'edge', step: 1 },
  End: { from: 'edge', step: -1 },
};

/**
 * The keyboard's way over the canvas, also to cards that are drawn or out of sight. The tab key goes from a card to its
 * tools and on to the next card, in reading order; page up and down go from card to card, S keeps one chosen, F2 renames it. Beyond the last card, after
 * Escape, and with several cards selected, the tab key leads on to the rest of the page.
 */
export function useCardWalk(
  container: RefObject<HTMLElement | null>,
  engine: CanvasEngine | null,
  context: () => CardWalkContext,
): void {
  const t = useTranslate();
  const newest = useRef({ context, t });
  newest.current = { context, t };
  useEffect(() => {
    const host = container.current?.querySelector<HTMLElement>('.native-canvas');
    if (!host || !engine) return;
    const read = () => newest.current.context();
    let isTabbing = false;
    let leaves = false;
    let link: { from: string; notice: string } | null = null;
    /** They stay chosen while one goes on to others. */
    let kept: readonly string[] = [];

    const go = (id: string, kept: readonly string[] = []) => {
      read().onSelect([...kept.filter((each) => each !== id), id]);
      engine.focusCard(id);
    };
    /** To the next control outside the canvas, past everything that can be reached in its cards. */
    const leave = (event: KeyboardEvent) => {
      leaves = false;
      const wanted = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
      const beside = focusableElements(document.body).filter(
        (element) =>
          (host.compareDocumentPosition(element) & wanted) !== 0 &&
          !host.contains(element) &&
          !element.contains(host) &&
          element.checkVisibility(),
      );
      const next = beside.at(event.shiftKey ? -1 : 0);
      if (next) event.preventDefault();
      next?.focus();
    };
    /** The toolbar of the selected card, what stands below it, and the buttons on the card itself. */
    const tools = (id: string) => {
      const card = `.native-canvas-active[data-node-id="${CSS.escape(id)}"]`;
      const places = ['.canvas-toolbar-layer', card].map((each) => host.parentElement?.querySelector(each));
      return places.flatMap((place) => (place ? focusableElements(place) : []));
    };
    const endLink = () => {
      if (link) pageToasts.dismiss(link.notice);
      link = null;
    };
    const keep = (id: string) => {
      const isKept = kept.includes(id);
      kept = isKept ? kept.filter((each) => each !== id) : [...kept, id];
      const card = engine.scene.byId.get(id);
      const title = shownNodeTitle(card?.title ?? '', card?.node.type ?? '', newest.current.t);
      const text = isKept ? '“{title}”不再保持选中。' : '“{title}”会保持选中：前往其他节点继续选择。';
      showToast(newest.current.t(text, { title }));
    };
    const connect = (id: string) => {
      const from = link?.from;
      endLink();
      if (from === id) return;
      if (from !== undefined && engine.scene.byId.has(from)) {
        engine.connect(from, id);
        return;
      }
      const card = engine.scene.byId.get(id);
      const title = shownNodeTitle(card?.title ?? '', card?.node.type ?? '', newest.current.t);
      const text = newest.current.t('从“{title}”开始连线：前往另一个节点，再按 L。', { title });
      link = { from: id, notice: showToast(text, { milliseconds: LINK_PATIENCE_MS }) };
    };
    const onAnyKey = (event: KeyboardEvent) => {
      isTabbing = event.key === 'Tab';
      if (event.key !== 'Escape' || hasSurface()) return;
      const { selectedNodeIds: selected } = read();
      const button = document.activeElement?.matches('button') ? document.activeElement : null;
      if (selected.length !== 1 || !tools(selected[0]!).includes(button as HTMLElement)) return;
      // From a tool it leads back to the card; only from there it gives the card up.
      event.preventDefault();
      event.stopPropagation();
      engine.focusCard(selected[0]!);
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const { key } = event;
      if (key === 'Escape') {
        leaves = true;
        kept = [];
        endLink();
      }
      if (event.defaultPrevented || event.ctrlKey || event.altKey || event.metaKey) return;
      const { activeElement: focused } = document;
      // Once a card has its new name, the keys are at its title.
      const isAtCard = focused?.matches('.native-canvas-active, .native-canvas-active .ui-title');
      const card = isAtCard ? focused!.closest<HTMLElement>('.native-canvas-active')! : undefined;
      const { selectedNodeIds: selected, locked } = read();
      const only = selected.length === 1 ? selected[0] : undefined;
      // The button that was pressed may have gone, and the keys with it.
      const isLost = focused === document.body && key !== 'Tab' && host.checkVisibility() && !hasSurface();
      if (!card && focused !== host && !isLost) {
        if (key === 'Tab' && only !== undefined) passTools(event, only);
        return;
      }
      if (engine.state.getState().editing !== null) return;
      const current = card?.dataset.nodeId ?? only;
      const step = Object.hasOwn(STEPS, key) ? STEPS[key] : undefined;
      if (step) {
        const next = neighbouringCard(engine.scene, step.from ? undefined : current, step.step);
        event.preventDefault();
        // Grouping them, for one, gives them up.
        kept = kept.filter((id) => selected.includes(id));
        if (next !== undefined) go(next, event.shiftKey ? selected : kept);
      } else if (key === 'F2' && !locked) {
        // What was just grouped is selected, but has no keys yet.
        const id = only ?? current;
        if (id === undefined) return;
        event.preventDefault();
        engine.reveal(id);
        engine.rename(id);
      } else if (key.toLowerCase() === 'l' && current !== undefined && !locked) {
        event.preventDefault();
        connect(current);
      } else if (key.toLowerCase() === 's' && current !== undefined) {
        event.preventDefault();
        keep(current);
      } else if (key === 'Tab') leaveCard(event, card, selected);
    };
    const leaveCard = (event: KeyboardEvent, card: HTMLElement | undefined, selected: readonly string[]) => {
      const [only] = selected;
      const isWaiting = !card && selected.length === 1;
      const [tool] = event.shiftKey || !card || card.dataset.nodeId !== only ? [] : tools(only!);
      const next = isWaiting
        ? only
        : neighbouringCard(engine.scene, card?.dataset.nodeId, event.shiftKey ? -1 : 1);
      if (leaves || selected.length > 1 || (!tool && next === undefined)) {
        leave(event);
        return;
      }
      event.preventDefault();
      if (tool) focusQuietly(tool);
      else go(next!);
    };
    const passTools = (event: KeyboardEvent, card: string) => {
      const all = tools(card);
      const at = all.indexOf(document.activeElement as HTMLElement);
      if (at < 0) return;
      const tool = all[at + (event.shiftKey ? -1 : 1)];
      const next = event.shiftKey ? card : neighbouringCard(engine.scene, card, 1);
      if (!tool && next === undefined) return;
      event.preventDefault();
      if (tool) focusQuietly(tool);
      else go(next!);
    };
    const onFocus = () => {
      if (!isTabbing) return;
      const { selectedNodeIds: selected } = read();
      const first = selected.length === 1 ? selected[0] : neighbouringCard(engine.scene, undefined, 1);
      leaves = false;
      if (first !== undefined && selected.length < 2) go(first);
    };
    const onPress = () => {
      isTabbing = false;
      leaves = false;
      kept = [];
    };
    window.addEventListener('keydown', onAnyKey, true);
    window.addEventListener('keydown', onKeyDown);
    window.addEventListener('pointerdown', onPress, true);
    host.addEventListener('focus', onFocus);
    return () => {
      endLink();
      window.removeEventListener('keydown', onAnyKey, true);
      window.removeEventListener('keydown', onKeyDown);
      window.removeEventListener('pointerdown', onPress, true);
      host.removeEventListener('focus', onFocus);
    };
  }, [container, engine]);
}
