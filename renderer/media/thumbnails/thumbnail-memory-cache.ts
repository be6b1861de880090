// The small pictures in use, one for each key, shared by all who show it.
export interface ThumbnailLease {
  /**
   * An object URL, revoked when its entry is removed. It can be relied on only until `release`.
   */
  url: string;
  decoded: HTMLImageElement;
  release(): void;
}

export interface ThumbnailMemoryCache {
  /**
   * Without `picture` it only finds what is there. For a key that is already held, a given
   * `picture` is ignored and the existing one is shared.
   */
  retain(key: string, picture?: Blob): ThumbnailLease | undefined;
  markView(key: string, view: string): void;
  /** With a view, only when that view showed it. */
  peek(key: string, view?: string): string | undefined;
  decoded(key: string): HTMLImageElement | undefined;
}

interface Entry {
  url: string;
  decoded: HTMLImageElement;
  bytes: number;
  /**
   * Leases not yet released. An entry is removed only while this is 0.
   */
  users: number;
  views: Set<string>;
  idle?: ReturnType<typeof setTimeout>;
}

export interface ThumbnailCacheLimits {
  entries: number;
  bytes: number;
  retentionMs: number;
}

const LIMITS: ThumbnailCacheLimits = { entries: 600, bytes: 64 * 2 ** 20, retentionMs: 60_000 };
const MAX_VIEWS = 512;

export function createThumbnailMemoryCache(
  createPicture: (url: string) => HTMLImageElement,
  limits: ThumbnailCacheLimits = LIMITS,
): ThumbnailMemoryCache {
  // In the order in which they were last retained, the longest ago first; `trim` relies on it.
  const entries = new Map<string, Entry>();
  let bytes = 0;

  function remove(key: string, entry: Entry): void {
    // The key may have got a new entry since, which an old caller must not remove or count off.
    if (entries.get(key) !== entry) return;
    clearTimeout(entry.idle);
    entries.delete(key);
    bytes -= entry.bytes;
    URL.revokeObjectURL(entry.url);
  }

  // Drops unused entries until both limits are met. Those in use are skipped, so the cache can
  // stay above its limits while everything is shown.
  function trim(): void {
    for (const [key, entry] of entries) {
      if (entries.size <= limits.entries && bytes <= limits.bytes) return;
      if (entry.users === 0) remove(key, entry);
    }
  }

  return Object.freeze<ThumbnailMemoryCache>({
    retain(key, picture) {
      let entry = entries.get(key);
      if (!entry) {
        if (!picture) return undefined;
        const url = URL.createObjectURL(picture);
        entry = { url, decoded: createPicture(url), bytes: picture.size, users: 0, views: new Set() };
        bytes += picture.size;
      }
      const held = entry;
      clearTimeout(held.idle);
      held.users += 1;
      // A map keeps the place of a key that is set again, so it has to be deleted first to move to
      // the end.
      entries.delete(key);
      entries.set(key, held);
      // Comes after the user is counted, or a new picture could be dropped at once.
      trim();
      let isReleased = false;
      return {
        url: held.url,
        decoded: held.decoded,
        release() {
          // A second call would take away the hold of somebody else.
          if (isReleased) return;
          isReleased = true;
          held.users -= 1;
          if (held.users > 0) return;
          held.idle = setTimeout(() => remove(key, held), limits.retentionMs);
          trim();
        },
      };
    },
    markView(key, view) {
      const views = entries.get(key)?.views;
      if (!views) return;
      // Moves the view to the end, so that the one dropped beyond 512 is the one marked longest
      // ago.
      views.delete(view);
      views.add(view);
      const [oldest] = views;
      if (views.size > MAX_VIEWS && oldest !== undefined) views.delete(oldest);
    },
    peek(key, view) {
      const entry = entries.get(key);
      return view === undefined || entry?.views.has(view) ? entry?.url : undefined;
    },
    decoded: (key) => entries.get(key)?.decoded,
  });
}
