// What is typed on the phone goes to the desktop one write at a time. Meanwhile only the newest words count.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { pause } from '../persistence/pause.ts';

export interface SerialDraftQueue<Value> {
  /** What is shown in place of what is stored, by key. */
  readonly drafts: StoreApi<ReadonlyMap<string, Value>>;
  /** Answers whether everything up to the newest value was written. */
  enqueue(key: string, value: Value, write: (value: Value) => Promise<boolean>): Promise<boolean>;
  /** Of the writes under way; false where one has failed and its draft still stands. */
  pending(key: string): Promise<boolean> | false | undefined;
  /** Its canvas is about to be left: what rests is written now. Without a connection nobody waits for it long. */
  hurry(): Promise<unknown>;
  isHurried(): boolean;
}

const LEAVING_MS = 1500;

export function createSerialDraftQueue<Value>(): SerialDraftQueue<Value> {
  const drafts = createStore<ReadonlyMap<string, Value>>(() => new Map());
  const next = new Map<string, { value: Value }>();
  const loops = new Map<string, Promise<boolean>>();
  const failed = new Set<string>();
  let hurried = 0;

  const show = (key: string, value?: { value: Value }) => {
    const shown = new Map(drafts.getState());
    if (value) shown.set(key, value.value);
    else shown.delete(key);
    drafts.setState(shown, true);
  };

  async function writeAll(key: string, write: (value: Value) => Promise<boolean>): Promise<boolean> {
    for (let waiting = next.get(key); waiting; waiting = next.get(key)) {
      next.delete(key);
      const isWritten = await write(waiting.value).catch(() => false);
      // Newer words are tried, whatever became of those before them.
      if (isWritten || next.has(key)) continue;
      failed.add(key);
      return false;
    }
    show(key);
    return true;
  }

  return Object.freeze<SerialDraftQueue<Value>>({
    drafts,
    enqueue(key, value, write) {
      show(key, { value });
      next.set(key, { value });
      failed.delete(key);
      const running = loops.get(key);
      if (running) return running;
      const loop = writeAll(key, write).finally(() => {
        loops.delete(key);
        // Whoever shows the draft learns that it still stands.
        if (failed.has(key)) drafts.setState(new Map(drafts.getState()), true);
      });
      loops.set(key, loop);
      return loop;
    },
    pending: (key) => loops.get(key) ?? (failed.has(key) ? false : undefined),
    hurry() {
      if (loops.size === 0) return Promise.resolve();
      hurried += 1;
      return Promise.race([Promise.allSettled(loops.values()), pause(LEAVING_MS)]).finally(() => {
        hurried -= 1;
      });
    },
    isHurried: () => hurried > 0,
  });
}
