/*
 * Draws a narrow rail with a tick for each signal, of which the virtualizer mounts only those in
 * or near view. The reader's place in the conversation scrolls the rail, unless the rail itself is
 * being used. Keys move the focus from tick to tick; as the next tick may not be mounted yet, its
 * index waits in a ref until a render has drawn it.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, memo, useLayoutEffect, useRef } from 'react';
import type { HistorySignal } from '../../agent/answers/chat-turns.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { AgentTooltip } from '../../ui/surfaces/agent-tooltip.tsx';

export interface ChatHistoryRailProps {
  signals: readonly HistorySignal[];
  /** The question that one reads at. */
  current: number;
  /**
   * Gets the signal's own index, which need not be its place on the rail.
   */
  onSelect(index: number, id: string): void;
}

const TICK_PX = 12;
const AROUND_PX = 8;

/** One tick for each question; each leads back to it. */
export const ChatHistoryRail = memo(function ChatHistoryRail({
  signals,
  current,
  onSelect,
}: ChatHistoryRailProps) {
  const t = useTranslate();
  const rail = useRef<HTMLElement>(null);
  const wanted = useRef<number>(undefined);
  const virtualizer = useVirtualizer({
    count: signals.length,
    getScrollElement: () => rail.current,
    // Keyed by id, so a tick stays the same element when others are added before it.
    getItemKey: (index) => signals[index]!.id,
    // Nothing is measured later, so this has to agree with the styles. Ten ticks make 10 × 12 + 2
    // × 8 = 136 px.
    estimateSize: () => TICK_PX,
    overscan: 2,
    paddingStart: AROUND_PX,
    paddingEnd: AROUND_PX,
  });
  const items = virtualizer.getVirtualItems();
  useLayoutEffect(() => {
    // Under a pointer or with the focus inside, the rail stays put, or the ticks would slide away
    // from whoever is using them.
    if (!rail.current?.matches(':hover, :focus-within'))
      virtualizer.scrollToIndex(current, { align: 'auto' });
  }, [virtualizer, current]);
  // Without dependencies on purpose: the wanted tick appears in some later render, after the
  // virtualizer has scrolled.
  useLayoutEffect(() => {
    if (wanted.current === undefined) return;
    const tick = rail.current?.querySelector<HTMLElement>(`[data-history-index="${wanted.current}"]`);
    if (!tick) return;
    // Cleared before focusing, so that later renders don't pull the focus back.
    wanted.current = undefined;
    tick.focus({ preventScroll: true });
  });
  const onKeyDown = (event: KeyboardEvent) => {
    const last = signals.length - 1;
    const focused = document.activeElement?.getAttribute('data-history-index');
    // With no tick focused, ArrowDown leads to 0, and ArrowUp asks for -2, which is clamped to 0.
    const at = focused ? Number(focused) : -1;
    const steps: Record<string, number> = { Home: 0, End: last, ArrowDown: at + 1, ArrowUp: at - 1 };
    const next = steps[event.key];
    if (next === undefined) return;
    event.preventDefault();
    // With five ticks, ArrowDown on index 4 asks for 5 and stays at 4.
    wanted.current = Math.min(last, Math.max(0, next));
    virtualizer.scrollToIndex(wanted.current, { align: 'auto' });
    rail.current
      ?.querySelector<HTMLElement>(`[data-history-index="${wanted.current}"]`)
      ?.focus({ preventScroll: true });
  };
  return (
    <nav
      ref={rail}
      className="chat-history-rail"
      aria-label={t('对话历史锚点')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: its keys lead from tick to tick
      tabIndex={0}
      onKeyDown={onKeyDown}
    >
      <div style={{ height: virtualizer.getTotalSize() }}>
        {items.map(({ index, start, size, key }) => {
          return (
            <div
              key={key}
              className="chat-history-rail-place"
              style={{ height: size, transform: `translateY(${start}px)` }}
            >
              <Tick
                signal={signals[index]!}
                index={index}
                isCurrent={index === current}
                onSelect={onSelect}
              />
            </div>
          );
        })}
      </div>
    </nav>
  );
});

interface TickProps extends Pick<ChatHistoryRailProps, 'onSelect'> {
  signal: HistorySignal;
  index: number;
  isCurrent: boolean;
}

/**
 * Out of the tab order: the rail is the one stop, and its keys focus the ticks. An onSelect that
 * is new on each render would defeat the memo.
 */
const Tick = memo(function Tick({ signal, index, isCurrent, onSelect }: TickProps) {
  const t = useTranslate();
  const { id, index: turn, role, label, excerpt } = signal;
  return (
    <AgentTooltip block side="left" label={`${t(label)} · ${excerpt.slice(0, 80)}`}>
      <button
        type="button"
        tabIndex={-1}
        className={`chat-history-rail-tick is-${role}`}
        data-history-index={index}
        aria-current={isCurrent || undefined}
        aria-label={t('定位到用户消息：{text}', { text: excerpt.slice(0, 30) })}
        onClick={() => onSelect(turn, id)}
      />
    </AgentTooltip>
  );
});
