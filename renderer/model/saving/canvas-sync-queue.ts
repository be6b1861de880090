// The writes of one canvas, one at a time and in order. A delayed write gives way to a later one that says more.

export interface CanvasSyncTask {
  run(): Promise<unknown>;
  /** Names a window of time; tasks that fall into it become one. */
  delayGroup?: string;
  delayMs?: number;
  /** A later task took the place of this one. */
  discard?(): void;
}

export interface CanvasSyncQueue {
  /** Settles when the queue is empty, with the first error on the way. */
  enqueue(task: CanvasSyncTask): Promise<void>;
  /** Makes everything due now, and also what comes until the queue is empty. */
  flush(): Promise<void>;
}

interface Waiting extends CanvasSyncTask {
  dueAt: number;
}

/** Not by the time of day: a clock that is set back would hold up every edit until it has caught up. */
export function createCanvasSyncQueue(
  onIdle: () => void = () => {},
  now = () => performance.now(),
): CanvasSyncQueue {
  const tasks: Waiting[] = [];
  let drain: Promise<void> | null = null;
  let wake: (() => void) | null = null;
  let flushing = false;

  function makeAllDue(): void {
    for (const task of tasks) task.dueAt = 0;
    wake?.();
  }

  async function run(): Promise<void> {
    const errors: unknown[] = [];
    for (let next = tasks[0]; next; next = tasks[0]) {
      const wait = next.dueAt - now();
      if (wait > 0) {
        await sleep(wait);
        continue;
      }
      tasks.shift();
      try {
        await next.run();
      } catch (error) {
        errors.push(error);
      }
    }
    drain = null;
    flushing = false;
    onIdle();
    if (errors.length > 0) throw errors[0];
  }

  function sleep(milliseconds: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(done, milliseconds);
      function done(): void {
        clearTimeout(timer);
        wake = null;
        resolve();
      }
      wake = done;
    });
  }

  return Object.freeze({
    enqueue(task: CanvasSyncTask) {
      const last = tasks.at(-1);
      const { delayGroup } = task;
      const joins = last !== undefined && delayGroup !== undefined && delayGroup === last.delayGroup;
      const dueAt = flushing ? 0 : joins ? last.dueAt : task.delayMs ? now() + task.delayMs : 0;
      if (joins) {
        tasks.pop();
        last.discard?.();
      }
      tasks.push({ ...task, dueAt });
      if (delayGroup === undefined || flushing) makeAllDue();
      drain ??= Promise.resolve().then(run);
      return drain;
    },
    flush() {
      if (!drain) return Promise.resolve();
      flushing = true;
      makeAllDue();
      return drain;
    },
  });
}
