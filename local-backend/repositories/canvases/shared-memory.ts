// No collector counts memory that threads share: left alone, gigabytes of it would pile up behind a few small objects.
const TOLD_BYTES = 64 * 1024 * 1024;

/** Answers what to call on each thread that holds such memory, with its size. From time to time the collector hears of it. */
export function createSharedMemoryNotice(): (bytes: number) => void {
  let untold = 0;
  return (bytes) => {
    untold += bytes;
    if (untold < TOLD_BYTES) return;
    // As much memory of the usual kind. Nobody touches it, so the system never has to provide it.
    new ArrayBuffer(untold);
    untold = 0;
  };
}
