import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type KeyedListEntry, leavingKeys, mergeKeyedList } from '../controls/keyed-list.ts';
import { cancelMotionFrame, clearMotionTimeout, requestMotionFrame, startMotionTimeout } from './motion.ts';

export type PresencePhase = 'entering' | 'open' | 'exiting' | 'closed';
export type PresenceMode = 'entering' | 'settled' | 'css';
export type Presence = { present: boolean; phase: PresencePhase };

const EXIT_MS = 140;
const SETTLE_MS = 32;

/**
 * Keeps a surface mounted while it leaves. In mode "css" the style sheet owns the motion, and the
 * surface stays until its opacity has settled.
 */
export function usePresence(
  open: boolean,
  duration = EXIT_MS,
  mode: PresenceMode = 'entering',
  element?: RefObject<Element | null>,
): Presence {
  const openingPhase = mode === 'css' ? 'open' : 'entering';
  const [phase, setPhase] = useState<PresencePhase>(() =>
    !open ? 'closed' : mode === 'entering' ? 'entering' : 'open',
  );
  let current = phase;
  if (open && (phase === 'closed' || phase === 'exiting')) current = openingPhase;
  if (!open && (phase === 'entering' || phase === 'open')) current = 'exiting';
  if (current !== phase) setPhase(current);

  useLayoutEffect(() => {
    if (current === 'entering') return afterTwoFrames(() => setPhase('open'));
    if (current !== 'exiting') return;
    const close = () => setPhase('closed');
    const fades = mode === 'css' && element ? opacityTransitions(element.current) : undefined;
    if (!fades) {
      const timer = startMotionTimeout(close, duration);
      return () => clearMotionTimeout(timer);
    }
    let waiting = true;
    Promise.allSettled(fades.map((fade) => fade.finished)).then(() => {
      if (waiting) close();
    });
    return () => {
      waiting = false;
    };
  }, [current, duration, mode, element]);

  return { present: current !== 'closed', phase: current };
}

/** Keeps leaving items of a list at their old place for `duration`, or not at all without one. */
export function useKeyedListTransition<T extends { key: string }>(
  items: readonly T[],
  duration?: number,
): KeyedListEntry<T>[] {
  const [rendered, setRendered] = useState<readonly T[]>(items);
  const newest = useRef(new Map<string, T>());
  for (const item of items) newest.current.set(item.key, item);
  const keys = items.map((item) => item.key).join('\n');
  const renderedKeys = rendered.map((item) => item.key).join('\n');
  const latest = useRef(items);
  latest.current = items;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys stand for both lists
  useLayoutEffect(() => {
    if (keys === renderedKeys) return;
    const commit = () => {
      newest.current = new Map(latest.current.map((item) => [item.key, item]));
      setRendered(latest.current);
    };
    if (duration === undefined || leavingKeys(rendered, items).length === 0) return commit();
    const timer = startMotionTimeout(commit, duration + SETTLE_MS);
    return () => clearMotionTimeout(timer);
  }, [keys, renderedKeys, duration]);

  return mergeKeyedList(rendered, items, newest.current);
}

/** The last value that was given, so that a closing surface keeps its words. */
export function useRetainedValue<T>(value: T | null | undefined): RefObject<T | null> {
  const retained = useRef<T | null>(value ?? null);
  if (value !== null && value !== undefined && value !== '') retained.current = value;
  return retained;
}

/** Whether the component is still on the page, for answers that come later. */
export function useMounted(): RefObject<boolean> {
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);
  return mounted;
}

/** The entering styles must be drawn once before the open ones can follow. */
function afterTwoFrames(done: () => void): () => void {
  let frame = requestMotionFrame(() => {
    frame = requestMotionFrame(done);
  });
  return () => cancelMotionFrame(frame);
}

function opacityTransitions(element: Element | null): Animation[] | undefined {
  if (typeof element?.getAnimations !== 'function') return undefined;
  return element
    .getAnimations({ subtree: true })
    .filter((animation) => animation instanceof CSSTransition && animation.transitionProperty === 'opacity');
}
