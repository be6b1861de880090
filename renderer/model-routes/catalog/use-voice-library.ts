import { useEffect, useSyncExternalStore } from 'react';
import {
  createVoiceLibraryStore,
  currentVoiceLibraryStore,
  type VoiceLibrary,
  type VoiceLibraryStore,
} from './voice-library.ts';

/** For a page whose backend keeps no voices. */
const NO_LIBRARY: VoiceLibraryStore = createVoiceLibraryStore();

/** Has the voices read while the calling view is there. */
export function useVoiceLibraryWarmup(): void {
  const store = currentVoiceLibraryStore();
  useEffect(() => store?.subscribe(() => undefined), [store]);
}

/** With `watch` false it causes no reading. */
export function useVoiceLibrary(watch = true): VoiceLibrary {
  const store = currentVoiceLibraryStore() ?? NO_LIBRARY;
  return useSyncExternalStore(watch ? store.subscribe : store.observe, store.read);
}
