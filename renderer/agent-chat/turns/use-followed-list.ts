/*
 * Decides whether a growing list stays at its end or stands where the reader left it, and moves it
 * on request. The `own` ref holds whether it is pinned, the last known height, how long a movement
 * counts as the reader's and the running motion; listeners, scroll handler and motions share it
 * without causing a render. Only `view` is React state. When the list grows, `follow` writes
 * scrollTop, and the scroll event this causes comes back through onScroll, which has to tell it
 * from a movement by hand.
 */
import type { Virtualizer } from '@tanstack/react-virtual';
import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { watchAim } from './aim.ts';
import { followedPlace, showsWayBack } from './follow.ts';
import { observeTurnListSize } from './list-size.ts';
import { scrollChatToBottom, scrollTurnToTop } from './scroll-motion.ts';

/** Where the reader was; nothing while he reads at the end. */
export interface ReadingPlace {
  /**
   * Used on return only if it falls within the turn at scrollIndex; otherwise the top of that turn
   * has to do.
   */
  scrollTop: number | null;
  scrollIndex: number | null;
}

export interface FollowedListOptions {
  list: RefObject<HTMLDivElement | null>;
  virtualizer: Virtualizer<HTMLDivElement, HTMLElement>;
  /** Where the reader was before. */
  place: ReadingPlace;
  onPlace(place: ReadingPlace): void;
}

const SAVE_PAUSE_MS = 180;
/** A turn is drawn when there is time for it. */
const DRAWN_MS = 50;
const MOST_LOOKS = 40;
/** A turn of the wheel goes on moving the list for a while. */
const HAND_MS = 400;
/** While turns get their real heights, the list moves by itself. */
const SETTLING_MS = 250;

/** Keeps a list at its end while that grows, and lets it stand wherever the reader goes. */
export function useFollowedList({ list, virtualizer, place, onPlace }: FollowedListOptions) {
  const [view, setView] = useState({ isTall: false, isFar: false });
  // Pinned from the start unless a place was saved. `handUntil` is a time of performance.now(): 0
  // until the reader first touches the list, infinite while the scroll bar is held.
  const own = useRef({
    isAway: place.scrollIndex !== null,
    isPinned: place.scrollIndex === null,
    previousTop: 0,
    height: 0,
    heightAt: 0,
    handUntil: 0,
    frame: 0,
    saving: undefined as ReturnType<typeof setTimeout> | undefined,
    endMotion: undefined as (() => void) | undefined,
  });
  // `onPlace` is renewed with each render so that a delayed save calls the present one. `place`
  // keeps its first value, as it serves the first positioning only.
  const latest = useRef({ onPlace, place });
  latest.current.onPlace = onPlace;

  const showView = useCallback(() => {
    // Calls that come while a frame is waiting ask for no second one; the callback sets the id
    // back to 0 so the next call can.
    own.current.frame ||= requestAnimationFrame(() => {
      own.current.frame = 0;
      const { current } = list;
      if (!current) return;
      const next = {
        isTall: current.scrollHeight > current.clientHeight + 2,
        isFar: showsWayBack(current) && !own.current.isPinned,
      };
      // Handing back the same object lets React skip the render, which matters as this runs while
      // scrolling.
      setView((now) => (now.isTall === next.isTall && now.isFar === next.isFar ? now : next));
    });
  }, [list]);

  const pin = useCallback(() => {
    Object.assign(own.current, { isAway: false, isPinned: true });
    const { current } = list;
    // scrollHeight is more than can be scrolled; the browser stops at the end.
    if (current) current.scrollTop = current.scrollHeight;
  }, [list]);

  useLayoutEffect(() => {
    const { scrollIndex, scrollTop } = latest.current.place;
    if (scrollIndex === null) return pin();
    virtualizer.scrollToIndex(scrollIndex, { align: 'start' });
    // Within a long turn the reader was further down. Its height is known once it is drawn.
    let looks = 0;
    // Looks every 50 ms whether the drawn turn is tall enough to hold the saved offset, and gives
    // up at the 41st look, after about two seconds.
    const timer = setInterval(() => {
      looks += 1;
      const turn = virtualizer.getVirtualItems().find(({ index }) => index === scrollIndex);
      const isWithin = turn && scrollTop !== null && scrollTop > turn.start && scrollTop < turn.end;
      // Any touch since mounting ends the attempt, however long ago, so the list isn't pulled away
      // from the reader.
      const isTouched = own.current.handUntil > 0;
      if (isWithin && !isTouched) list.current!.scrollTop = scrollTop;
      if (isWithin || isTouched || looks > MOST_LOOKS) clearInterval(timer);
    }, DRAWN_MS);
    return () => clearInterval(timer);
  }, [virtualizer, pin, list]);

  useEffect(() => {
    const element = list.current!;
    const state = own.current;
    // Reads `aim`, which is set only once watchAim has returned, so watchAim must not call this at
    // once. A running motion or a taken aim goes first, as a jump to the end would undo it.
    const follow = () => {
      if (state.isPinned && !state.endMotion && !aim.isTaken()) element.scrollTop = element.scrollHeight;
    };
    const aim = watchAim(element, follow);
    const size = observeTurnListSize(element, () => {
      // The height and its time are noted before following, so the scroll event that comes of it
      // falls within SETTLING_MS.
      Object.assign(state, { height: element.scrollHeight, heightAt: performance.now() });
      follow();
      showView();
    });
    const touch = () => {
      state.handUntil = performance.now() + HAND_MS;
    };
    const hold = ({ target }: Event) => {
      // The list itself is pressed only at its scroll bar.
      if (target === element) state.handUntil = Number.POSITIVE_INFINITY;
    };
    // Listens on the window, since the pointer may have left the list by then. Only a hold that
    // began at the scroll bar is ended; other releases change nothing.
    const letGo = () => {
      if (state.handUntil === Number.POSITIVE_INFINITY) touch();
    };
    for (const type of ['wheel', 'touchmove', 'keydown']) {
      element.addEventListener(type, touch, { passive: true });
    }
    element.addEventListener('pointerdown', hold);
    window.addEventListener('pointerup', letGo);
    return () => {
      size.dispose();
      aim.dispose();
      for (const type of ['wheel', 'touchmove', 'keydown']) element.removeEventListener(type, touch);
      element.removeEventListener('pointerdown', hold);
      window.removeEventListener('pointerup', letGo);
      // Comes before the frame is cancelled: ending a motion to the end calls showView, which may
      // ask for a new frame.
      state.endMotion?.();
      cancelAnimationFrame(state.frame);
      clearTimeout(state.saving);
    };
  }, [list, showView]);

  return useMemo(() => {
    const move = (start: (done: () => void) => () => void) => {
      // The former motion ends first, as its callback clears `endMotion` and would otherwise wipe
      // out the new one. The new one must not finish before it returns; eachFrame waits for a
      // frame at least.
      own.current.endMotion?.();
      const end = start(() => {
        own.current.endMotion = undefined;
      });
      own.current.endMotion = end;
    };
    return {
      view,
      onScroll() {
        const element = list.current!;
        const { scrollTop, scrollHeight, clientHeight } = element;
        const state = own.current;
        const now = performance.now();
        if (state.height !== scrollHeight) Object.assign(state, { height: scrollHeight, heightAt: now });
        // Events of a motion don't say where the reader wants to be. Apart from that, an untouched
        // list that moves 100 ms after a height change counts as moving by itself, and after 300
        // ms as moved by the reader.
        if (!state.endMotion) {
          // A search or a key far from the list leads the reader away as well.
          const isByHand = now < state.handUntil || now - state.heightAt > SETTLING_MS;
          const { isAway, previousTop } = state;
          const seen = { isAway, previousTop, scrollTop, scrollHeight, clientHeight, isByHand };
          Object.assign(state, followedPlace(seen));
        }
        // Kept up during motions too, so the first comparison afterwards starts from the right
        // offset.
        state.previousTop = scrollTop;
        showView();
        clearTimeout(state.saving);
        // Each scroll event restarts the pause, so the place is told once the list has rested for
        // 180 ms. The turn saved is the first one that reaches below the upper edge.
        state.saving = setTimeout(() => {
          const first = virtualizer.getVirtualItems().find(({ end }) => end > element.scrollTop);
          latest.current.onPlace(
            state.isPinned || !first
              ? { scrollTop: null, scrollIndex: null }
              : { scrollTop: element.scrollTop, scrollIndex: first.index },
          );
        }, SAVE_PAUSE_MS);
      },
      /** What the reader says himself is always followed. */
      pin,
      goToEnd() {
        Object.assign(own.current, { isAway: false, isPinned: true });
        setView((now) => ({ ...now, isFar: false }));
        move((done) =>
          scrollChatToBottom(list.current!, (isAtEnd) => {
            done();
            // A reader who breaks off the motion is let go where he is; one that ran to its end
            // leaves the list pinned.
            Object.assign(own.current, { isPinned: isAtEnd, isAway: !isAtEnd });
            showView();
          }),
        );
      },
      goToTurn(index: number, id: string) {
        // Unpinned before the motion starts, so growth at the end can't pull the list away from
        // the wanted turn.
        Object.assign(own.current, { isAway: true, isPinned: false });
        move((done) => scrollTurnToTop(list.current!, virtualizer, index, id, done));
      },
    };
  }, [view, list, virtualizer, pin, showView]);
}
