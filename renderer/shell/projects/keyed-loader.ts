export interface KeyedLoader {
  /** `force` supersedes a load that is under way: what is stored then comes from a later one. */
  request(key: string, force?: boolean): Promise<void>;
  /** Forgets all other keys; their loads deliver nothing any more. */
  retain(keys: ReadonlySet<string>): void;
}

interface Entry {
  version: number;
  loaded: boolean;
  pending?: Promise<void>;
}

/** Loads each key once, and again when asked to; never two loads of one key side by side. */
export function createKeyedLoader<Result>(
  load: (key: string) => Promise<Result>,
  store: (key: string, result: Result) => void,
): KeyedLoader {
  const entries = new Map<string, Entry>();

  async function run(key: string, entry: Entry): Promise<void> {
    for (;;) {
      const { version } = entry;
      const isDropped = () => entries.get(key) !== entry;
      const outcome = await load(key).then(
        (result) => ({ result }),
        (error: unknown) => ({ error }),
      );
      if (isDropped()) return;
      if (entry.version !== version) continue;
      if ('error' in outcome) throw outcome.error;
      entry.loaded = true;
      store(key, outcome.result);
      // Who was told of it may have asked for a newer one at once.
      if (entry.version === version) return;
    }
  }

  return Object.freeze<KeyedLoader>({
    request(key, force = false) {
      const entry = entries.get(key) ?? { version: 0, loaded: false };
      entries.set(key, entry);
      if (force) {
        entry.version += 1;
        entry.loaded = false;
      }
      if (entry.loaded) return Promise.resolve();
      entry.pending ??= run(key, entry).finally(() => {
        entry.pending = undefined;
      });
      return entry.pending;
    },
    retain(keys) {
      for (const key of entries.keys()) if (!keys.has(key)) entries.delete(key);
    },
  });
}
