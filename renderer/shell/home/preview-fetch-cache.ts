// Films that cards show while one points at them: fetched once, kept as far as there is room, and not fetched to the end when
// nobody waits for them any more.
export interface PreviewLease {
  readonly promise: Promise<Blob>;
  release(): void;
}

export interface PreviewFetchCache {
  acquire(url: string): PreviewLease;
  snapshot(): { bytes: number; entries: number };
}

interface Entry {
  readonly controller: AbortController;
  /**
   * Leases not yet given back; it decides whether an unfinished fetch is still worth its while.
   */
  consumers: number;
  promise: Promise<Blob>;
  /**
   * Missing while the fetch runs. Its presence marks the entry as counted in bytes and open to
   * eviction.
   */
  blob?: Blob;
}

const MAX_BYTES = 16 * 1024 ** 2;
const MAX_ENTRIES = 32;

export function createPreviewFetchCache(
  maxBytes = MAX_BYTES,
  maxEntries = MAX_ENTRIES,
  load: typeof fetch = (...request) => fetch(...request),
): PreviewFetchCache {
  /** The one that was used last stands at the end. */
  const entries = new Map<string, Entry>();
  let bytes = 0;
  // Running fetches are left out, so they neither count towards the limits nor get evicted.
  const fetched = () => [...entries].filter(([, { blob }]) => blob);

  function evict(): void {
    // Walks a copy in map order, the least recently used first, and stops as soon as both limits
    // hold.
    for (const [url, { blob }] of fetched()) {
      if (bytes <= maxBytes && fetched().length <= maxEntries) return;
      entries.delete(url);
      bytes -= blob!.size;
    }
  }

  async function read(url: string, entry: () => Entry, signal: AbortSignal): Promise<Blob> {
    try {
      const response = await load(url, { signal });
      if (!response.ok) throw new Error(`Preview request failed: ${response.status}`);
      const blob = await response.blob();
      // Only the entry still on the map is stored and counted; one given up meanwhile must not add
      // bytes that nothing would subtract.
      if (entries.get(url) === entry()) {
        entry().blob = blob;
        bytes += blob.size;
        evict();
      }
      // Delivered even if evict() has just dropped it, as happens to a film larger than the whole
      // cache.
      return blob;
    } catch (error) {
      // A failure is not kept, so the next acquire asks again.
      if (entries.get(url) === entry()) entries.delete(url);
      throw error;
    }
  }

  function begin(url: string): Entry {
    const controller = new AbortController();
    // The promise here only fills the place until read() supplies the real one on the next line.
    const entry: Entry = { controller, consumers: 0, promise: Promise.resolve(new Blob()) };
    entry.promise = read(url, () => entry, controller.signal);
    return entry;
  }

  return Object.freeze<PreviewFetchCache>({
    acquire(url) {
      const entry = entries.get(url) ?? begin(url);
      // A Map keeps the place of a key that is set again, so the entry is removed first to move it
      // to the end.
      entries.delete(url);
      entries.set(url, entry);
      entry.consumers += 1;
      let isReleased = false;
      return {
        promise: entry.promise,
        release() {
          if (isReleased) return;
          isReleased = true;
          entry.consumers -= 1;
          // A fetched film stays for later even without consumers; only an unfinished one is given
          // up.
          if (entry.blob || entry.consumers > 0) return;
          // After a failure the same url may already have a newer entry, which an old lease must
          // not remove.
          if (entries.get(url) === entry) entries.delete(url);
          entry.controller.abort();
        },
      };
    },
    snapshot: () => ({ bytes, entries: fetched().length }),
  });
}
