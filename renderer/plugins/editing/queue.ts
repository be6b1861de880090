export type Queue = ReturnType<typeof createQueue>;

/** Work of one editor, each piece on what the one before it left. A failure stops nobody else. */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve();
  let waiting = 0;
  return Object.freeze({
    enqueue<Result>(work: () => Promise<Result>): Promise<Result> {
      waiting += 1;
      const task = last.then(work).finally(() => {
        waiting -= 1;
      });
      last = task.catch(() => {});
      return task;
    },
    /** Also waits for what is added meanwhile. */
    async flush(): Promise<void> {
      for (let awaited: unknown; awaited !== last; await awaited) awaited = last;
    },
    isIdle: () => waiting === 0,
  });
}
