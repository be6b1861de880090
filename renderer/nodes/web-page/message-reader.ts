// A saved page can talk without end, and leave the workspace no time for anything else.

const PERIOD_MS = 1000;
const MAX_BUSY_MS = 500;
/** A machine that stands still for a moment makes any message look long. */
const FULL_PERIODS = 3;
/** What the card does with a message, at a guess. */
const ANSWER_MS = 1;

/** Reads the messages of one frame, until they take half of the time, second after second: from then on there are none. */
export function createMessageReader(now = () => performance.now()) {
  let since = Number.NEGATIVE_INFINITY;
  let busyMs = 0;
  let fullPeriods = 0;
  let isFlooded = false;
  return {
    isFlooded: () => isFlooded,
    read(event: { readonly data: unknown }): unknown {
      if (isFlooded) return undefined;
      const begun = now();
      if (begun - since > PERIOD_MS) {
        fullPeriods = busyMs > MAX_BUSY_MS ? fullPeriods + 1 : 0;
        [since, busyMs] = [begun, 0];
      }
      // The browser takes a message apart only when it is looked at.
      const { data } = event;
      busyMs += now() - begun + ANSWER_MS;
      isFlooded = busyMs > MAX_BUSY_MS && fullPeriods >= FULL_PERIODS - 1;
      return isFlooded ? undefined : data;
    },
  };
}
