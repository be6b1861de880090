import { useSyncExternalStore } from 'react';
import {
  createVoiceLibraryStore,
  currentVoiceLibraryStore,
  type VoiceLibrary,
  type VoiceLibraryStore,
} from './voice-library-store.ts';

/** For a page whose backend keeps no voices. */
const NO_LIBRARY: VoiceLibraryStore = createVoiceLibraryStore();

/** With `watch` false it causes no reading. */
export function useVoiceLibrary(watch = true): VoiceLibrary {
  const store = currentVoiceLibraryStore() ?? NO_LIBRARY;
  return useSyncExternalStore(watch ? store.subscribe : store.observe, store.read);
}
