// Sounds of the library as Ogg audio: kept by the desktop host where there is one, else by the page itself.

import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import library from '../../config/sound-library.json' with { type: 'json' };
import { blobFromBase64 } from '../backend/binary-read.ts';
import { getLocalBackend } from '../backend/local-backend.ts';

export interface LibrarySound {
  id: string;
  /** What people call it; its id when absent. */
  name?: string;
  /** Where the sound comes from. */
  url: string;
  category: string;
  /** A key of the library's table of sources. */
  source: string;
}

export interface SoundSource {
  name: string;
  url?: string;
  license?: string;
}

export const soundLibrary: readonly LibrarySound[] = library.sounds;

export const soundLibrarySource = ({ source }: LibrarySound): SoundSource | undefined =>
  (library.sources as Readonly<Record<string, SoundSource>>)[source];

const PAGE_CACHE = 'fabrio-sound-library-v1';
const OGG = 'audio/ogg';
const TIMEOUT_MS = 45_000;

/** The sound as it is kept; nothing when it has to be fetched first. */
export async function readLibrarySound(
  { id, url }: LibrarySound,
  backend = getLocalBackend(),
): Promise<Blob | undefined> {
  if (backend.offers('soundLibraryRead')) return oggOf(await backend.soundLibraryRead(id));
  const kept = await (await pageCache())?.match(url);
  return kept && new Blob([await kept.arrayBuffer()], { type: OGG });
}

export async function acquireLibrarySound(
  sound: LibrarySound,
  backend: LocalBackend = getLocalBackend(),
): Promise<Blob> {
  if (backend.offers('soundLibraryAcquire')) {
    const acquired = oggOf(await backend.soundLibraryAcquire(sound.id));
    if (acquired) return acquired;
  }
  const kept = await readLibrarySound(sound, backend);
  if (kept) return kept;
  const answer = await fetch(sound.url, { signal: AbortSignal.timeout(TIMEOUT_MS) }).catch(() => undefined);
  if (!answer?.ok || !answer.headers.get('content-type')?.includes('ogg')) {
    throw new Error('sound_download_failed');
  }
  const content = new Blob([await answer.arrayBuffer()], { type: OGG });
  await (await pageCache())?.put(sound.url, new Response(content, { headers: { 'Content-Type': OGG } }));
  return content;
}

/** A page that came over plain http has none. */
const pageCache = async (): Promise<Cache | undefined> => globalThis.caches?.open(PAGE_CACHE);

/** The host answers in Base64. */
const oggOf = (content: unknown): Blob | undefined =>
  typeof content === 'string' ? blobFromBase64(content, OGG) : undefined;
