// A voice on its way into the library: a recording is copied, so that it outlives the folder it came from, and a trained
// weight stays where it is.

import { randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { voiceName } from '../../../config/contracts/identifiers.ts';
import { isTextUpTo, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { VoiceFormat, VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import { renameWithSharingRetry } from '../../files/atomic-file.ts';
import { comparablePath } from '../../files/contained-path.ts';
import { copyHashed, hashInBlocks } from '../../files/metered-copy.ts';
import { isFile } from '../../files/path-facts.ts';
import { MAX_REFERENCE_TEXT } from './reference-text.ts';

/**
 * The `id` and `originalPaths` are left out because they depend on what the library already holds
 * for the same file; `put` fills them in.
 */
export type PreparedVoice = Omit<VoiceLibraryEntry, 'id' | 'originalPaths'>;

const SOUNDS: readonly string[] = ['wav', 'mp3', 'flac'];
const MAX_GROUP = 80;

/** By which two files are one voice. */
export const fileKeyOf = comparablePath;

/**
 * Compares exact lower-case names, so `wav` passes and `WAV` does not; `prepareVoice` lowers the
 * extension first. `pth` is no recording.
 */
export const isRecording = (format: unknown): boolean => SOUNDS.includes(textOf(format));

export async function prepareVoice(given: unknown, references: string): Promise<PreparedVoice> {
  const { filePath: named, name, referenceText, source, root, relativePath, group } = objectOf(given);
  if (typeof named !== 'string' || !isAbsolute(named)) throw failure('voice_file_path_invalid');
  const originalPath = resolve(named);
  // A link is looked at itself and not followed, so it fails `isFile` below even when it points to
  // a good recording.
  const found = look(originalPath);
  const format = extname(originalPath).slice(1).toLowerCase() as VoiceFormat;
  if (!found.isFile() || !(isRecording(format) || format === 'pth'))
    throw failure('voice_file_format_invalid');
  if (referenceText !== undefined && typeof referenceText !== 'string')
    throw failure('voice_reference_text_invalid');
  // Counted in UTF-16 units: 12,000 still pass, 12,001 do not.
  if (referenceText !== undefined && referenceText.length > MAX_REFERENCE_TEXT) {
    throw failure('voice_reference_text_too_long');
  }
  // Checked before anything is copied, so a refused name leaves no file behind. Only a missing
  // name falls back to that of the file: `/a/anna.wav` gives `anna`.
  const checkedName = voiceName(name ?? basename(originalPath, extname(originalPath)));
  const filePath = isRecording(format) ? await keepRecording(originalPath, format, references) : originalPath;
  const isOfFolder = source === 'directory';
  return {
    name: checkedName,
    fileName: basename(filePath),
    filePath,
    originalPath,
    root: isOfFolder ? textOf(root) || dirname(originalPath) : dirname(filePath),
    relativePath: textOf(relativePath) || basename(originalPath),
    group: isTextUpTo(group, MAX_GROUP) && group !== '' ? group : '本地音色',
    format,
    fileSizeBytes: found.size,
    lastModified: Math.round(found.mtimeMs),
    source: isOfFolder ? 'directory' : 'file',
    ...(referenceText && { referenceText }),
  };
}

/**
 * A missing path ends here too, as an unreadable file with the system's error as its cause.
 */
function look(path: string) {
  try {
    return lstatSync(path);
  } catch (error) {
    throw failure('voice_file_unreadable', {}, { cause: error });
  }
}

/** Once for each content, however many files have it. */
async function keepRecording(path: string, format: string, references: string): Promise<string> {
  // The extension is part of the name, so equal bytes as `wav` and as `mp3` are two files and two
  // voices.
  const placeOf = ({ sha256 }: { sha256: string }) => join(references, `${sha256}.${format}`);
  const known = placeOf(await hashInBlocks(path));
  // The name is the hash of the content, so a file that is already there needs no second copy.
  if (isFile(known)) return known;
  mkdirSync(references, { recursive: true });
  // It lies in the folder of its final place, so the rename need not cross volumes, and its random
  // name keeps two simultaneous copies apart.
  const copy = join(references, `.${randomUUID()}.part`);
  try {
    // Named after what was copied: the file may have changed since.
    const kept = placeOf(await copyHashed(path, copy));
    await renameWithSharingRetry(copy, kept);
    return kept;
  } finally {
    // After a successful rename nothing is left to remove, which `force` tolerates; after a
    // failure this clears the partial copy.
    await rm(copy, { force: true });
  }
}
