// Frame times while real input events reach the page.
import type { Frame, Page } from 'puppeteer-core';

/**
 * All values are milliseconds except `frames`, which is the number of intervals they were drawn
 * from.
 */
export interface FrameTimes {
  median: number;
  p95: number;
  p99: number;
  worst: number;
  frames: number;
}

/**
 * Starts a counter in the page, does the work from outside and then collects the intervals. The
 * counter is kept on `window` between the two calls, so two measurements on one page must not
 * overlap: the second would replace the first one's `endFrames`.
 */
export async function measureFrames(page: Page | Frame, work: () => Promise<void>): Promise<FrameTimes> {
  await page.evaluate(() => {
    const times: number[] = [];
    let last = performance.now();
    const tick = (now: number) => {
      times.push(now - last);
      last = now;
      running = requestAnimationFrame(tick);
    };
    let running = requestAnimationFrame(tick);
    Object.assign(window, {
      endFrames() {
        cancelAnimationFrame(running);
        // The first interval starts at some moment within a frame, not at a frame. It is dropped
        // together with the next one.
        return times.slice(2);
      },
    });
  });
  await work();
  const times = await page.evaluate(() => (window as unknown as { endFrames(): number[] }).endFrames());
  return summary(times);
}

export function summary(times: readonly number[]): FrameTimes {
  const sorted = [...times].sort((one, other) => one - other);
  // The index is held within the list: of 100 times, 0.95 takes index 95 and 1 would take 100, so
  // it is brought back to 99. An empty list gives 0 for every share.
  const at = (share: number) => sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? 0;
  return { median: at(0.5), p95: at(0.95), p99: at(0.99), worst: at(1), frames: sorted.length };
}

const FRAME = 1000 / 60;

/** Sends one event for each frame of a display, without waiting for the page to answer. */
export async function paced(count: number, send: (index: number) => Promise<unknown>): Promise<void> {
  const started = performance.now();
  const sent: Promise<unknown>[] = [];
  for (let index = 0; index < count; index += 1) {
    sent.push(send(index));
    // Due times are counted from the start, not from the last event, so delays don't add up: event
    // 59 is due at 1000 ms however late the others were. If it is already late, the wait is 0 and
    // the sending catches up.
    const due = started + (index + 1) * FRAME;
    await new Promise((resolve) => setTimeout(resolve, Math.max(0, due - performance.now())));
  }
  // Ends once the browser has taken every event, and fails if one of them failed.
  await Promise.all(sent);
}

/** Goes round in a circle: the canvas stays in view. */
export const panByWheel = (page: Page, events = 120) =>
  paced(events, (index) => {
    // 60 events make a full turn, so 120 go round twice. The steps begin with (0, 24), reach (36,
    // 0) at event 15 and cancel out over a turn.
    const turn = (index / 60) * 2 * Math.PI;
    return page.mouse.wheel({
      deltaX: Math.round(Math.sin(turn) * 36),
      deltaY: Math.round(Math.cos(turn) * 24),
    });
  });

export async function zoomByWheel(page: Page, events = 120): Promise<void> {
  await page.keyboard.down('Control');
  // 30 steps one way and 30 back, so the zoom returns to where it was after every 60 events.
  // `paced` waits for all of them, so none arrives after Control is released.
  await paced(events, (index) => page.mouse.wheel({ deltaY: index % 60 < 30 ? -20 : 20 }));
  await page.keyboard.up('Control');
}

export async function dragAround(page: Page, from: { x: number; y: number }, events = 120): Promise<void> {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // The first move has no offset, so the card does not jump when it is taken. It then runs on an
  // ellipse, up to 160 to either side and 220 down, once round in about 63 events.
  await paced(events, (index) =>
    page.mouse.move(from.x + Math.sin(index / 10) * 160, from.y + (1 - Math.cos(index / 10)) * 110),
  );
  await page.mouse.up();
}
