// A saved page can talk without end, and leave the workspace no time for anything else.

const PERIOD_MS = 1000;
const MAX_BUSY_MS = 500;
/** What the card does with a message, at a guess. */
const ANSWER_MS = 1;

/** Reads the messages of one frame, until they take half of the time: from then on there are none. */
export function createMessageReader(now = () => performance.now()) {
  let since = Number.NEGATIVE_INFINITY;
  let busyMs = 0;
  let isFlooded = false;
  return {
    isFlooded: () => isFlooded,
    read(event: { readonly data: unknown }): unknown {
      if (isFlooded) return undefined;
      const begun = now();
      if (begun - since > PERIOD_MS) [since, busyMs] = [begun, 0];
      // The browser takes a message apart only when it is looked at.
      const { data } = event;
      busyMs += now() - begun + ANSWER_MS;
      isFlooded = busyMs > MAX_BUSY_MS;
      return isFlooded ? undefined : data;
    },
  };
}
