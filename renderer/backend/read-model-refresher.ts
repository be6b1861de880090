// Keeps what a page shows of a project in step with its store: one reading at a time, a burst of changes read once, and a
// few more tries when the store doesn't answer.
export interface ReadModelRefresher {
  /** Reads now. Fails when the store doesn't answer several times in a row. */
  refresh(): Promise<void>;
  /** Reads anew a moment later, once for several calls. */
  invalidate(onError: (error: unknown) => void): void;
  dispose(): void;
}

const SETTLE_MS = 40;
/** Before the second and the third attempt. */
const RETRY_MS = [1000, 2000];

export function createReadModelRefresher<Models>(
  load: () => Promise<Models>,
  apply: (models: Models) => void,
): ReadModelRefresher {
  let isDirty = false;
  let isDisposed = false;
  let reading: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let endPause = () => {};

  const pause = (ms: number) =>
    new Promise<void>((resolve) => {
      const waiting = setTimeout(resolve, ms);
      endPause = () => {
        clearTimeout(waiting);
        resolve();
      };
    });

  async function loadOnce(): Promise<void> {
    for (let attempt = 0; !isDisposed; attempt += 1) {
      try {
        const models = await load();
        if (!isDisposed) apply(models);
        return;
      } catch (error) {
        const rest = RETRY_MS[attempt];
        if (isDisposed) return;
        if (rest === undefined) throw error;
        await pause(rest);
      }
    }
  }

  async function readWhileDirty(): Promise<void> {
    while (isDirty && !isDisposed) {
      isDirty = false;
      await loadOnce();
      if (isDirty) await pause(SETTLE_MS);
    }
  }

  function refresh(): Promise<void> {
    if (isDisposed) return Promise.resolve();
    isDirty = true;
    clearTimeout(timer);
    timer = undefined;
    reading ??= readWhileDirty().finally(() => {
      reading = null;
    });
    return reading;
  }

  return Object.freeze<ReadModelRefresher>({
    refresh,
    invalidate(onError) {
      if (isDisposed) return;
      if (reading) isDirty = true;
      else
        timer ??= setTimeout(() => {
          timer = undefined;
          refresh().catch(onError);
        }, SETTLE_MS);
    },
    dispose() {
      isDisposed = true;
      clearTimeout(timer);
      endPause();
    },
  });
}
