// The media files that a page's user has picked. Only that page may read them back, and only as long as it isn't loaded anew
// and the path leads to the same file.
import type { BigIntStats } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { extname, isAbsolute, resolve } from 'node:path';
import { isText } from '../../config/contracts/json-values.ts';
import type { PickedMediaFile } from '../../config/contracts/media/desktop-media.ts';
import type { Sender } from '../runtime/desktop-runtime.ts';

interface SelectedMediaEntry {
  /** Through all links. */
  readonly canonical: string;
  readonly dev: bigint;
  readonly ino: bigint;
}

type Selection = Map<string, SelectedMediaEntry>;
type PickingPage = Pick<Sender['page'], 'on' | 'lendFile'>;

const READABLE = new Set([
  '.mp4',
  '.mov',
  '.mkv',
  '.webm',
  '.avi',
  '.mp3',
  '.wav',
  '.m4a',
  '.aac',
  '.flac',
  '.ogg',
]);
const MAX_BYTES = 512 * 1024 ** 2;

export function createPickedFiles() {
  const selectedMediaByFrame = new WeakMap<PickingPage, Selection>();

  function selectionOf(page: PickingPage): Selection {
    const known = selectedMediaByFrame.get(page);
    if (known) return known;
    const selection: Selection = new Map();
    selectedMediaByFrame.set(page, selection);
    const forget = page.on('left', () => {
      selectedMediaByFrame.delete(page);
      forget();
    });
    return selection;
  }

  return Object.freeze({
    /** Called before the user is asked: what is picked belongs to the page that asked, should it be loaded anew meanwhile. */
    rememberSelectedMedia(page: PickingPage): (paths: readonly string[]) => Promise<void> {
      const selection = selectionOf(page);
      return async (paths) => {
        for (const path of paths.filter(isReadable)) {
          const entry = await identified(path).catch(() => undefined);
          if (entry) selection.set(resolve(path), entry);
        }
      };
    },

    /** Lends the file to the page, and only when it is still the one that was picked. */
    async read(page: PickingPage, given: unknown): Promise<PickedMediaFile> {
      if (!isText(given) || !isAbsolute(given)) throw new Error('media path must be absolute');
      if (!isReadable(given)) throw new Error('unsupported waveform media type');
      const entry = selectedMediaByFrame.get(page)?.get(resolve(given));
      if (!entry || (await realpath(given).catch(() => undefined)) !== entry.canonical) {
        throw new Error('WAVEFORM_MEDIA_NOT_SELECTED');
      }
      const before = await statusOf(entry);
      if (!before.isFile() || before.size === 0n || before.size > MAX_BYTES) {
        throw new Error('waveform media must be a non-empty file no larger than 512 MiB');
      }
      const lentFile = await page.lendFile(entry.canonical);
      const after = await statusOf(entry);
      if (after.mtimeNs !== before.mtimeNs) throw new Error('WAVEFORM_MEDIA_CHANGED');
      return { lentFile, size: Number(after.size), lastModified: Number(after.mtimeNs) / 1e6 };
    },
  });
}

async function statusOf({ canonical, dev, ino }: SelectedMediaEntry): Promise<BigIntStats> {
  const status = await lstat(canonical, { bigint: true });
  if (status.dev !== dev || status.ino !== ino) throw new Error('WAVEFORM_MEDIA_CHANGED');
  return status;
}

async function identified(path: string): Promise<SelectedMediaEntry | undefined> {
  const canonical = await realpath(path);
  const status = await stat(canonical, { bigint: true });
  return status.isFile() ? { canonical, dev: status.dev, ino: status.ino } : undefined;
}

const isReadable = (path: string): boolean => READABLE.has(extname(path).toLowerCase());
