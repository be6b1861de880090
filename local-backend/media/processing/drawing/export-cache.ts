/*
 * Keeps finished drawing films on disk, one folder per key, so that a later request for the same
 * scene can take the video from there. A caller takes an entry with its lock, asks whether it is
 * complete, seals it once the video is written, and releases it at the end. The receipt carries
 * the state between requests: without it a released folder is deleted, and it only counts while
 * the hashes in it still match the scene and the video.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { finding } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { removeAbandonedFolder } from '../../../files/abandoned-folder.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { isFile, smallJsonOf } from '../../../files/path-facts.ts';
import { takeOwnedLock } from '../../../processes/lock-markers.ts';

export interface DrawingExportEntry {
  readonly cacheRoot: string;
  readonly lock: string;
  readonly video: string;
  readonly sceneFile: string;
}

const RECEIPT = 'complete.json';
const MAX_NOTE_BYTES = 4096;

/** Takes the folder of this key below `root`; whoever has it, gives it back by removing the lock. */
export async function takeExportEntry(
  root: string,
  key: string,
  extension: string,
): Promise<DrawingExportEntry> {
  const cacheRoot = join(root, `drawing-${key}`);
  await mkdir(cacheRoot, { recursive: true });
  for (const other of await readdir(root)) {
    // Only names with a key of exactly 64 hex digits are handed on, so anything else below the
    // root is left alone.
    if (/^drawing-[0-9a-f]{64}$/.test(other)) removeAbandonedFolder(join(root, other));
  }
  const lock = join(cacheRoot, 'active.lock');
  takeOwnedLock(lock, finding('drawing_film_busy'));
  return {
    cacheRoot,
    lock,
    video: join(cacheRoot, `animation${extension}`),
    sceneFile: join(cacheRoot, 'scene.json'),
  };
}

export async function isComplete(
  { cacheRoot, video, sceneFile }: DrawingExportEntry,
  scene: string,
  sceneSha256: string,
): Promise<boolean> {
  const receipt = objectOf(smallJsonOf(join(cacheRoot, RECEIPT), MAX_NOTE_BYTES));
  // Compared first because it is cheap; the video is read in full only when the scene hash fits.
  if (receipt.sceneSha256 !== sceneSha256) return false;
  try {
    const { sha256 } = await hashInBlocks(video);
    return receipt.videoSha256 === sha256 && (await readFile(sceneFile, 'utf8')) === scene;
  } catch {
    // A video or scene file that cannot be read counts as not finished, and the caller gets no
    // error.
    return false;
  }
}

export async function markComplete(
  { cacheRoot, video }: DrawingExportEntry,
  provenance: JsonObject,
): Promise<void> {
  const { sha256: videoSha256 } = await hashInBlocks(video);
  // The measured hash is spread last, so it wins over one in the provenance. The provenance has to
  // bring `sceneSha256` itself, because `isComplete` compares it.
  await writeFile(join(cacheRoot, RECEIPT), JSON.stringify({ ...provenance, videoSha256 }));
}

/** A film that was finished stays for the next request. */
export async function releaseExportEntry({
  cacheRoot,
  lock,
}: Pick<DrawingExportEntry, 'cacheRoot' | 'lock'>): Promise<void> {
  await rm(lock, { force: true });
  if (!isFile(join(cacheRoot, RECEIPT))) await removeExportEntry({ cacheRoot });
}

export const removeExportEntry = ({ cacheRoot }: Pick<DrawingExportEntry, 'cacheRoot'>): Promise<void> =>
  rm(cacheRoot, { recursive: true, force: true });
