// Asks again and again while the page can be seen, and less often the longer there is nothing new.

export interface ForegroundPollOptions {
  visible(): boolean;
  onError?(error: unknown): void;
  /** Without it the poll runs only when it is woken. */
  repeat?: boolean;
}

export interface ForegroundPoll {
  /** Something has changed: asks now, and right after a question that is under way. */
  wake(): void;
  dispose(): void;
}

const SHORTEST_REST_MS = 2000;
const MOST_DOUBLINGS = 3;

/** `poll` answers false when nothing was new. The first waking begins it. */
export function createForegroundPoll(
  poll: () => Promise<boolean>,
  { visible, onError = () => {}, repeat = false }: ForegroundPollOptions,
): ForegroundPoll {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let quiet = 0;
  let isRunning = false;
  let isWoken = false;
  let isOver = false;

  async function run(): Promise<void> {
    if (isOver || isRunning || !visible()) return;
    isRunning = true;
    try {
      quiet = (await poll()) ? 0 : Math.min(quiet + 1, MOST_DOUBLINGS);
    } catch (error) {
      if (!isOver) onError(error);
    }
    isRunning = false;
    if (isOver || !visible()) return;
    if (isWoken) {
      isWoken = false;
      void run();
    } else if (repeat) timer = setTimeout(run, SHORTEST_REST_MS * 2 ** quiet);
  }

  return Object.freeze<ForegroundPoll>({
    wake() {
      if (isOver) return;
      clearTimeout(timer);
      quiet = 0;
      if (isRunning) isWoken = true;
      else void run();
    },
    dispose() {
      isOver = true;
      clearTimeout(timer);
    },
  });
}

/** Begins at once, and again whenever the page comes back into sight. */
export function pollInForeground(poll: () => Promise<boolean>): ForegroundPoll {
  const { wake, dispose } = createForegroundPoll(poll, {
    visible: () => document.visibilityState === 'visible',
    repeat: true,
  });
  document.addEventListener('visibilitychange', wake);
  wake();
  return {
    wake,
    dispose() {
      document.removeEventListener('visibilitychange', wake);
      dispose();
    },
  };
}
