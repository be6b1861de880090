// The newest list of the user's voices that this browser has seen. Pickers read it at once; every window of the browser
// shares it.
import { isObject, isText, listOf, objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import type {
  VoiceLibraryEntry,
  VoiceLibrarySnapshot,
} from '../../../config/contracts/media/voice-library.ts';

export const VOICE_CATALOG_CHANGED_EVENT = 'quillion:voice-catalog-changed';

const CACHE_KEY = 'quillion.voice-catalog.v1';
const BACKUP_KEY = 'quillion.voice-catalog.legacy-backup.v1';
const EMPTY: VoiceLibrarySnapshot = Object.freeze({ entries: [], directories: [], updatedAt: 0 });

/** A browser may keep nothing: then the list lives as long as the page. */
let isKept = true;
/** An unchanged cache answers the same object. */
let known: { readonly text: string | null; readonly snapshot: VoiceLibrarySnapshot } = {
  text: null,
  snapshot: EMPTY,
};

export function readCachedVoiceLibrary(): VoiceLibrarySnapshot {
  const text = isKept ? readText(CACHE_KEY) : known.text;
  if (text !== known.text) known = { text, snapshot: snapshotOf(text) };
  return known.snapshot;
}

function snapshotOf(text: string | null): VoiceLibrarySnapshot {
  const { entries, directories, updatedAt } = objectOf(text && parsedJson(text));
  if (!Array.isArray(entries) || !Array.isArray(directories)) return EMPTY;
  const isEntry = (entry: unknown): boolean =>
    isObject(entry) && typeof entry.id === 'string' && typeof entry.filePath === 'string';
  return {
    entries: entries.filter(isEntry) as VoiceLibraryEntry[],
    directories: directories.filter(isText),
    updatedAt: typeof updatedAt === 'number' ? updatedAt : 0,
  };
}

/** An older list never takes the place of a newer one. */
export function writeCachedVoiceLibrary({ entries, directories, updatedAt }: VoiceLibrarySnapshot): void {
  if (updatedAt < readCachedVoiceLibrary().updatedAt) return;
  const text = JSON.stringify({ entries, directories: listOf(directories), updatedAt });
  if (text === known.text) return;
  try {
    globalThis.window?.localStorage.setItem(CACHE_KEY, text);
  } catch {
    isKept = false;
  }
  known = { text, snapshot: snapshotOf(text) };
  announceVoiceChange();
}

/** Keeps what the browser had before there was a library. */
export function backUpLegacyVoices(): void {
  if (readText(BACKUP_KEY) !== null) return;
  globalThis.window?.localStorage.setItem(BACKUP_KEY, JSON.stringify(readCachedVoiceLibrary()));
}

function readText(key: string): string | null {
  try {
    return globalThis.window?.localStorage.getItem(key) ?? null;
  } catch {
    return null;
  }
}

export const announceVoiceChange = (): void =>
  void globalThis.window?.dispatchEvent(new CustomEvent(VOICE_CATALOG_CHANGED_EVENT));

/** Also hears what another window has changed. */
export function onVoiceChange(listener: () => void): () => void {
  const onStorage = ({ key }: StorageEvent) => {
    if (key === CACHE_KEY || key === null) listener();
  };
  window.addEventListener(VOICE_CATALOG_CHANGED_EVENT, listener);
  window.addEventListener('storage', onStorage);
  return () => {
    window.removeEventListener(VOICE_CATALOG_CHANGED_EVENT, listener);
    window.removeEventListener('storage', onStorage);
  };
}
