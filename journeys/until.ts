// How journeys wait: for what they need to see, not for a time.
import { setTimeout as sleep } from 'node:timers/promises';

/** A busy machine may take its time; only what never comes is a fault. Pages wait as long for what they are asked for. */
export const PATIENCE_MS = 120_000;

/** Waits until the condition holds; answers what it found. `instead` tells what there was in its place. */
export async function until<Found>(
  look: () => Found | Promise<Found>,
  what: string,
  instead?: () => Promise<unknown>,
): Promise<Found> {
  const deadline = performance.now() + PATIENCE_MS;
  // What takes long is looked for less often: each look costs the very program that is waited for.
  for (let pauseMs = 20; ; pauseMs = Math.min(pauseMs * 1.3, 250)) {
    const found = await Promise.resolve()
      .then(look)
      .catch(() => null as Found);
    if (found) return found;
    if (performance.now() > deadline) {
      const there = await instead?.().catch((error: unknown) => String(error));
      throw new Error(`Never came: ${what}${instead ? `, but ${JSON.stringify(there)}` : ''}`);
    }
    await sleep(pauseMs);
  }
}
