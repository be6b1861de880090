// The voices that the user has collected, read once for all who choose among them.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import { getLocalBackend, type LocalBackend } from '../../backend/local-backend.ts';
import { onVoiceChange, readCachedVoiceLibrary } from './cached-library.ts';
import { refreshVoiceLibrary } from './voice-library.ts';

export interface VoiceLibrary {
  readonly entries: readonly VoiceLibraryEntry[];
  readonly status: 'unread' | 'loading' | 'ready' | 'unavailable';
}

export interface VoiceLibraryStore {
  read(): VoiceLibrary;
  /** Reads the voices, once; what failed is tried again. */
  warm(): Promise<void>;
  subscribe(listener: () => void): () => void;
  /** Listens without causing a reading. */
  observe(listener: () => void): () => void;
  /** What the library has become since. */
  accept(entries: readonly VoiceLibraryEntry[]): void;
}

/**
 * `read` must answer the same object until something changes, as `useSyncExternalStore` compares
 * by identity.
 */
const UNREAD: VoiceLibrary = Object.freeze({ entries: [], status: 'unread' });

/**
 * Without `list`, warming does nothing and the status stays `unread` until `accept` is called.
 */
export function createVoiceLibraryStore(
  list?: () => Promise<{ entries: readonly VoiceLibraryEntry[] }>,
): VoiceLibraryStore {
  const library: StoreApi<VoiceLibrary> = createStore(() => UNREAD);
  // Kept after success, so later calls get the finished promise; cleared after a failure, so the
  // next call reads again.
  let reading: Promise<void> | undefined;

  // Does not reject when `list` does: the failure becomes a status. `setState` merges, so earlier
  // entries stay during loading and after a failure.
  async function read(): Promise<void> {
    library.setState({ status: 'loading' });
    try {
      const { entries } = await list!();
      library.setState({ entries, status: 'ready' });
    } catch {
      library.setState({ status: 'unavailable' });
      reading = undefined;
    }
  }

  async function warm(): Promise<void> {
    if (list) reading ??= read();
    return reading;
  }

  return Object.freeze<VoiceLibraryStore>({
    read: library.getState,
    warm,
    subscribe(listener) {
      // Warming comes first, so the change to `loading` happens before this listener is added.
      void warm();
      return library.subscribe(listener);
    },
    observe: library.subscribe,
    accept: (entries) => library.setState({ entries, status: 'ready' }),
  });
}

/**
 * One store for each backend, so a change of backend brings a new store and does not mix voices.
 */
const stores = new WeakMap<LocalBackend, VoiceLibraryStore>();

export function currentVoiceLibraryStore(): VoiceLibraryStore | undefined {
  const backend = getLocalBackend();
  if (!backend.offers('voiceLibraryList', 'voiceLibraryUpdate')) return undefined;
  const known = stores.get(backend);
  if (known) return known;
  const store = createVoiceLibraryStore(async () => {
    // The refresh returns nothing; it writes the cache, which is read next.
    await refreshVoiceLibrary();
    return readCachedVoiceLibrary();
  });
  stores.set(backend, store);
  // Registered once per backend, since later calls return at `known`. It brings in changes made by
  // updates, preparations or other windows.
  onVoiceChange(() => store.accept(readCachedVoiceLibrary().entries));
  return store;
}

export const warmVoiceLibrary = (): Promise<void> | undefined => currentVoiceLibraryStore()?.warm();
