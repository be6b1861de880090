// Asks again and again while the page can be seen, and less often the longer there is nothing new.

export interface ForegroundPollOptions {
  visible?(): boolean;
  onError?(error: unknown): void;
  /** False for a poll that only runs when it is woken. */
  repeat?: boolean;
}

const SHORTEST_REST_MS = 2000;
const MOST_DOUBLINGS = 3;

/** `poll` answers false when nothing was new. */
export function createForegroundPoll(
  poll: () => Promise<boolean>,
  {
    visible = () => document.visibilityState === 'visible',
    onError = () => {},
    repeat = true,
  }: ForegroundPollOptions = {},
): { wake(): void; dispose(): void } {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let quiet = 0;
  let isRunning = false;
  let isOver = false;

  async function run(): Promise<void> {
    clearTimeout(timer);
    if (isRunning || isOver || !visible()) return;
    isRunning = true;
    let isNew = false;
    try {
      isNew = await poll();
    } catch (error) {
      onError(error);
    }
    isRunning = false;
    quiet = isNew ? 0 : Math.min(quiet + 1, MOST_DOUBLINGS);
    if (repeat && !isOver) timer = setTimeout(run, SHORTEST_REST_MS * 2 ** quiet);
  }
  const wake = () => void run();
  document.addEventListener('visibilitychange', wake);
  wake();
  return {
    wake,
    dispose() {
      isOver = true;
      clearTimeout(timer);
      document.removeEventListener('visibilitychange', wake);
    },
  };
}
