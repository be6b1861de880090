// The sounds of the library on this machine: fetched when they are first wanted, and answered only as what the library
// says they are. Whoever chooses another folder keeps what lies in the earlier ones.
import { lstat, mkdir, readFile, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { failure, failureOf, renamed, thrown } from '../../config/contracts/failure.ts';
import { isObject, listOf, objectOf, parsedJson } from '../../config/contracts/json-values.ts';
import { atomicFile } from '../files/atomic-file.ts';
import { parseCatalogJson } from '../files/catalog-files.ts';
import { errorCode } from '../files/error-code.ts';
import { gitBlobId } from '../files/git-blob-id.ts';
import { boundedBytes } from '../network/bounded-body.ts';
import { createSerialWork } from '../processes/serial-work.ts';

export interface StoredSound {
  id: string;
  /** The Git name of its content. */
  blob: string;
  url: string;
}

export interface SoundLibraryStore {
  /** Where new sounds are put. */
  directory(): Promise<string>;
  selectDirectory(directory: string): Promise<string>;
  /**
   * Looks only on the disk and answers null when no folder holds a matching copy. An id that the
   * library lacks is an error, not null.
   */
  read(id: unknown): Promise<Uint8Array | null>;
  acquire(id: unknown): Promise<Uint8Array>;
}

interface Folders {
  directory: string;
  /** The latest first. */
  previous: string[];
}

/**
 * Holds for downloads and for files read from the disk alike.
 */
const MAX_BYTES = 32 * 1024 ** 2;
const TIMEOUT_MS = 45_000;
/** The sound may still lie in an earlier folder. */
const ELSEWHERE = new Set<string | undefined>(['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM']);

export function createSoundLibraryStore(
  userData: string,
  fetchMedia: typeof fetch,
  /** The sounds that come with the application. */
  libraryFile: string,
): SoundLibraryStore {
  const settingsFile = join(userData, 'sound-library.json');
  // Downloads under way, by sound id, so that simultaneous wishes for one sound share a single
  // request.
  const loading = new Map<string, Promise<Uint8Array>>();
  // Choosing a folder reads the settings and then writes them. Two choices at once could each
  // start from the same old list, and one would lose the other's folder.
  const inTurn = createSerialWork();

  const unchosen: Folders = { directory: join(userData, 'sound-effects'), previous: [] };

  // The settings are read anew on each call, so a new choice counts at once. Only a missing file
  // means that nothing was chosen; other read errors are passed on.
  async function folders(): Promise<Folders> {
    let stored: unknown;
    try {
      stored = parsedJson(await readFile(settingsFile, 'utf8'));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      return unchosen;
    }
    // A bad directory or a missing list makes the settings invalid, whereas single bad entries
    // within previous are merely dropped below.
    const isSound = isObject(stored) && isFolderPath(stored.directory) && Array.isArray(stored.previous);
    if (!isSound) throw failure('sound_settings_invalid');
    const { directory, previous } = stored as { directory: string; previous: unknown };
    return { directory, previous: listOf(previous).filter(isFolderPath) };
  }

  async function soundOf(id: unknown): Promise<StoredSound> {
    const { sounds } = objectOf(parseCatalogJson(await readFile(libraryFile)));
    const sound = listOf(sounds).find((each) => objectOf(each).id === id);
    if (!sound) throw failure('sound_unknown');
    return sound as StoredSound;
  }

  // The content is hashed on every read. A damaged copy in the current folder does not end the
  // search; an earlier folder may still hold a good one.
  async function find({ blob }: StoredSound): Promise<Uint8Array | null> {
    const { directory, previous } = await folders();
    for (const folder of [directory, ...previous]) {
      const bytes = await readSmallFile(join(folder, `${blob}.ogg`));
      if (bytes && gitBlobId(bytes) === blob) return bytes;
    }
    return null;
  }

  async function load(sound: StoredSound): Promise<Uint8Array> {
    const kept = await find(sound);
    if (kept) return kept;
    const answer = await fetchMedia(sound.url, {
      redirect: 'error',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    // A missing length counts as 0 and passes, since Number(null) is 0; boundedBytes then keeps
    // the limit while reading. A declared length of 40 MiB is refused here without reading the
    // body.
    const isOffered = answer.ok && answer.body && Number(answer.headers.get('content-length')) <= MAX_BYTES;
    if (!isOffered) {
      await answer.body?.cancel();
      throw failure('sound_source_failed');
    }
    const bytes = await boundedBytes(answer, MAX_BYTES).catch((error) => {
      throw thrown(renamed(error, { COMFY_RESPONSE_TOO_LARGE: 'sound_too_large' }));
    });
    // Checked before anything is written, so a wrong content never reaches the folder.
    if (gitBlobId(bytes) !== sound.blob) throw failure('sound_content_changed');
    // Asked only now, because another folder may have been chosen during the download.
    const { directory } = await folders();
    await mkdir(directory, { recursive: true });
    await atomicFile(join(directory, `${sound.blob}.ogg`), bytes);
    return bytes;
  }

  return Object.freeze<SoundLibraryStore>({
    directory: async () => (await folders()).directory,
    selectDirectory: (chosen) =>
      inTurn(async () => {
        // Links are resolved first, so the same folder reached by two paths is recognized as one.
        const directory = await realpath(chosen);
        if (!(await stat(directory)).isDirectory()) throw failure('sound_folder_required');
        // Whoever chooses a folder anew puts damaged settings right.
        const known = await folders().catch((error) => {
          if (failureOf(error).code !== 'sound_settings_invalid') throw error;
        });
        // With damaged settings known is undefined, so the file is written even when the default
        // folder is chosen.
        if (directory === known?.directory) return directory;
        const before = known ?? unchosen;
        // With A current and B, C before it, choosing B gives B as the directory and A, C as
        // previous. The set keeps each folder once, the latest first.
        const earlier = new Set([before.directory, ...before.previous]);
        earlier.delete(directory);
        const chosenNow: Folders = { directory, previous: [...earlier] };
        await atomicFile(settingsFile, JSON.stringify(chosenNow));
        return directory;
      }),
    read: async (id) => find(await soundOf(id)),
    async acquire(id) {
      const sound = await soundOf(id);
      // Nothing is awaited between looking up and storing the promise, so two calls cannot both
      // start a download. The entry goes when the work ends, also after a failure, so a later call
      // can try again.
      const pending = loading.get(sound.id) ?? load(sound).finally(() => loading.delete(sound.id));
      loading.set(sound.id, pending);
      return pending;
    },
  });
}

const isFolderPath = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value);

/** Nothing where there is no regular file of the right size, or none that may be read. */
async function readSmallFile(path: string): Promise<Uint8Array | null> {
  try {
    // lstat does not follow a link, so a link is not a regular file here. The size is checked
    // before the content is taken into memory.
    const status = await lstat(path);
    return status.isFile() && status.size <= MAX_BYTES ? await readFile(path) : null;
  } catch (error) {
    if (ELSEWHERE.has(errorCode(error))) return null;
    throw error;
  }
}
