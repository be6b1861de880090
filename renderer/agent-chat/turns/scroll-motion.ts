// Ways through the list that the reader can end at any moment.
import type { Virtualizer } from '@tanstack/react-virtual';
import { motionIsReduced, readCssDuration } from '../../ui/surfaces/motion.ts';

const STANDARD_MS = 320;
const LONGEST_MS = 800;
const PER_MAGNITUDE_MS = 65;
const STEPS = 12;
const CURVE = [0.16, 1, 0.3, 1] as const;
const INTERRUPTIONS = ['wheel', 'touchstart', 'pointerdown', 'keydown'] as const;
const STABLE_FRAMES = 3;
const MOST_FRAMES = 30;

/**
 * Grows with the logarithm of the distance, between `standard` and LONGEST_MS. With a standard of
 * 320, 100 px give ln(101) × 65, about 300, which is raised to 320; 1000 px give about 449; very
 * long ways stay at 800.
 */
export function scrollDuration(distance: number, standard: number): number {
  // Zero stands for no motion, and the distance must not raise it again.
  if (standard === 0) return 0;
  return Math.min(LONGEST_MS, Math.max(standard, Math.log(1 + Math.abs(distance)) * PER_MAGNITUDE_MS));
}

/** The progress of a curve as style sheets write it. */
export function easingOf(curve: string): (progress: number) => number {
  // Anything but exactly four numbers, as with a keyword or an unset property, falls back to
  // CURVE.
  const given = (curve.match(/-?\d*\.?\d+/g) ?? []).map(Number);
  const [x1, y1, x2, y2] = given.length === 4 ? (given as unknown as typeof CURVE) : CURVE;
  const along = (t: number, one: number, two: number) =>
    3 * (1 - t) ** 2 * t * one + 3 * (1 - t) * t ** 2 * two + t ** 3;
  // Halves the range of the curve's parameter until its x meets the progress, then answers with
  // the y there. Twelve halvings leave a range of 1/4096. This needs an x that rises with the
  // parameter, as it does while x1 and x2 lie between 0 and 1.
  return (progress) => {
    let [low, high] = [0, 1];
    for (let step = 0; step < STEPS; step += 1) {
      const middle = (low + high) / 2;
      if (along(middle, x1, x2) < progress) low = middle;
      else high = middle;
    }
    return along((low + high) / 2, y1, y2);
  };
}

/** Runs with every frame until it answers true, or the reader takes over. `done` hears which of the two. */
function eachFrame(
  list: HTMLElement,
  step: (time: number) => boolean,
  done: (isWhole: boolean) => void,
): () => void {
  let frame = 0;
  let isOver = false;
  const end = (isWhole: boolean) => {
    // Whichever end comes first counts; `done` is called once.
    if (isOver) return;
    isOver = true;
    cancelAnimationFrame(frame);
    for (const type of INTERRUPTIONS) list.removeEventListener(type, interrupt);
    done(isWhole);
  };
  const interrupt = () => end(false);
  const run = (time: number) => {
    if (step(time)) end(true);
    else frame = requestAnimationFrame(run);
  };
  // Passive listeners only end the motion: the wheel or touch that did so still scrolls the list.
  for (const type of INTERRUPTIONS) list.addEventListener(type, interrupt, { passive: true });
  frame = requestAnimationFrame(run);
  // The caller stops the motion the same way the reader does, so `done` hears false then too.
  return interrupt;
}

/** Follows an end that moves away meanwhile. `done` hears whether the list stands there. */
export function scrollChatToBottom(list: HTMLElement, done: (isAtEnd: boolean) => void): () => void {
  const endOf = () => Math.max(0, list.scrollHeight - list.clientHeight);
  const from = list.scrollTop;
  const standard = motionIsReduced() ? 0 : readCssDuration(list, '--motion-standard', STANDARD_MS);
  const duration = scrollDuration(endOf() - from, standard);
  const ease = easingOf(getComputedStyle(list).getPropertyValue('--ease-out-expo'));
  let begun: number | undefined;
  return eachFrame(
    list,
    (time) => {
      begun ??= time;
      // Without the check, a duration of 0 would divide 0 by 0 in the first frame; instead that
      // frame goes straight to the end.
      const progress = duration === 0 ? 1 : Math.min(1, (time - begun) / duration);
      // The end is read anew in each frame, so growth is made up on the way and the last frame
      // lands on the end as it is then.
      list.scrollTop = progress === 1 ? endOf() : from + (endOf() - from) * ease(progress);
      return progress === 1;
    },
    done,
  );
}

/** Turns on the way get their real heights only now: it goes on until the wanted one stands still. */
export function scrollTurnToTop(
  list: HTMLElement,
  virtualizer: Virtualizer<HTMLDivElement, HTMLElement>,
  index: number,
  turnId: string,
  done: () => void,
): () => void {
  virtualizer.scrollToIndex(index, { align: 'start' });
  let [stable, frames] = [0, 0];
  return eachFrame(
    list,
    () => {
      frames += 1;
      // The turn is found only once it is drawn. Frames until then count toward MOST_FRAMES but
      // not toward a stable place.
      const turn = list.querySelector(`.chat-turn-virtual-item[data-chat-turn-id="${CSS.escape(turnId)}"]`);
      if (turn) {
        const top = list.getBoundingClientRect().top + list.clientTop;
        const offset = turn.getBoundingClientRect().top - top;
        // A turn near the end can't reach the top, as there is no more to scroll. Standing at the
        // end then counts as having arrived.
        const isPastEnd = offset > 0 && list.scrollTop + list.clientHeight >= list.scrollHeight - 1;
        if (Math.abs(offset) > 1 && !isPastEnd) {
          // Each correction starts the count over, so the turn has to hold its place for three
          // frames; after 30 frames in all it stops regardless.
          stable = 0;
          virtualizer.scrollToOffset(Math.max(0, list.scrollTop + offset));
        } else stable += 1;
      }
      return stable >= STABLE_FRAMES || frames >= MOST_FRAMES;
    },
    () => {
      // Runs after an interruption too, and aims the virtualizer at where the list stands now in
      // place of the turn first asked for.
      virtualizer.scrollToOffset(list.scrollTop);
      done();
    },
  );
}
