// Stores the pages that come of adjusting, one write at a time: only the newest of those that wait counts.

export interface PageSaver {
  save(html: string): void;
  /** Resolves when the newest page is stored, and tries again what failed. */
  settle(): Promise<void>;
  isUnsettled(): boolean;
  /** Gives up what could not be stored. */
  discard(): void;
}

export function createPageSaver(
  write: (html: string) => Promise<void>,
  onFailure: (error: unknown) => void,
): PageSaver {
  let waiting: string | null = null;
  let running: Promise<void> | null = null;

  async function run(): Promise<void> {
    while (waiting !== null) {
      const html = waiting;
      waiting = null;
      try {
        await write(html);
      } catch (error) {
        waiting ??= html;
        throw error;
      }
    }
  }

  function settle(): Promise<void> {
    running ??= run().finally(() => {
      running = null;
    });
    return running;
  }

  return {
    save(html) {
      waiting = html;
      settle().catch(onFailure);
    },
    settle,
    isUnsettled: () => waiting !== null || running !== null,
    discard() {
      waiting = null;
    },
  };
}
