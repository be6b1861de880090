// Addresses at which the page can show the files of a project. Whoever shows one holds it; it is given back a while
// after the last has let go, and one that is still on its way is no longer fetched.

export interface AssetRequest {
  projectId: string;
  assetId: string;
  /** Changes with the content behind the same id. 1 where none is named, as by a node that was just made. */
  contentVersion?: string | number;
}

export type AssetUrlState = { state: 'loading' } | { state: 'failed' } | { state: 'ready'; url: string };

export interface AssetUrls {
  acquire(
    request: AssetRequest,
    retentionMs: number,
    listener: (state: AssetUrlState) => void,
  ): { release(): void };
}

interface Entry {
  state: AssetUrlState;
  listeners: Set<(state: AssetUrlState) => void>;
  retentionMs: number;
  reading: AbortController;
  timer?: ReturnType<typeof setTimeout>;
}

/** Who comes back at once, as from a page to the next, finds it still coming. */
const LOADING_RETENTION_MS = 500;

export function createAssetUrls(
  read: (request: AssetRequest, signal: AbortSignal) => Promise<Blob>,
): AssetUrls {
  const entries = new Map<string, Entry>();

  function start(key: string, request: AssetRequest): Entry {
    const reading = new AbortController();
    const entry: Entry = { state: { state: 'loading' }, listeners: new Set(), retentionMs: 0, reading };
    entries.set(key, entry);
    const settle = (state: AssetUrlState) => {
      entry.state = state;
      for (const listener of [...entry.listeners]) listener(state);
    };
    read(request, reading.signal).then(
      (blob) => {
        if (entries.get(key) === entry) settle({ state: 'ready', url: URL.createObjectURL(blob) });
      },
      () => {
        // The next one to ask tries again.
        if (entries.get(key) === entry) entries.delete(key);
        settle({ state: 'failed' });
      },
    );
    return entry;
  }

  function drop(key: string, entry: Entry): void {
    if (entries.get(key) === entry) entries.delete(key);
    entry.reading.abort();
    if (entry.state.state === 'ready') URL.revokeObjectURL(entry.state.url);
  }

  return Object.freeze({
    acquire(request, retentionMs, listener) {
      const key = [request.projectId, request.assetId, request.contentVersion ?? 1].join(' ');
      const entry = entries.get(key) ?? start(key, request);
      clearTimeout(entry.timer);
      entry.retentionMs = Math.max(entry.retentionMs, retentionMs);
      const own = (state: AssetUrlState) => listener(state);
      entry.listeners.add(own);
      listener(entry.state);
      return {
        release() {
          if (!entry.listeners.delete(own) || entry.listeners.size > 0) return;
          const isLoading = entry.state.state === 'loading';
          const ms = isLoading ? Math.min(entry.retentionMs, LOADING_RETENTION_MS) : entry.retentionMs;
          entry.timer = setTimeout(() => drop(key, entry), ms);
        },
      };
    },
  } satisfies AssetUrls);
}
