// Callers of one process take turns at a key, in the order in which they came.

export type EndTurn = () => void;

export interface Turns {
  /** Waits for the turn; answers nothing when it did not come in time. */
  take(key: string, timeoutMs: number): Promise<Turn | undefined>;
}

export interface Turn {
  /** Lets the next caller go on. A second call does nothing. */
  end: EndTurn;
  /** How many turns went before this one without a break. */
  predecessors: number;
}

export function createTurns(): Turns {
  // A key is listed while somebody has the turn; the list holds those who wait for it.
  const queues = new Map<string, { waiting: (() => void)[]; taken: number }>();

  function start(key: string): Turn {
    const queue = queues.get(key)!;
    let ended = false;
    const end = () => {
      if (ended) return;
      ended = true;
      const next = queue.waiting.shift();
      if (next) next();
      else queues.delete(key);
    };
    queue.taken += 1;
    return { end, predecessors: queue.taken - 1 };
  }

  function take(key: string, timeoutMs: number): Promise<Turn | undefined> {
    const queue = queues.get(key);
    if (!queue) {
      queues.set(key, { waiting: [], taken: 0 });
      return Promise.resolve(start(key));
    }
    return new Promise((resolve) => {
      const called = () => {
        clearTimeout(timer);
        resolve(start(key));
      };
      const timer = setTimeout(() => {
        queue.waiting.splice(queue.waiting.indexOf(called), 1);
        resolve(undefined);
      }, timeoutMs);
      queue.waiting.push(called);
    });
  }

  return Object.freeze({ take });
}
