// What is typed on the phone goes to the desktop one write at a time. Meanwhile only the newest words count.
import { createStore, type StoreApi } from 'zustand/vanilla';

export interface SerialDraftQueue<Value> {
  /** What is shown in place of what is stored, by key. */
  readonly drafts: StoreApi<ReadonlyMap<string, Value>>;
  /** Answers whether everything up to the newest value was written. */
  enqueue(key: string, value: Value, write: (value: Value) => Promise<boolean>): Promise<boolean>;
  /** Of the writes under way; false where one has failed and its draft still stands. */
  pending(key: string): Promise<boolean> | false | undefined;
}

export function createSerialDraftQueue<Value>(): SerialDraftQueue<Value> {
  const drafts = createStore<ReadonlyMap<string, Value>>(() => new Map());
  const next = new Map<string, { value: Value }>();
  const loops = new Map<string, Promise<boolean>>();
  const failed = new Set<string>();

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
  });
}
