// Writes an archive entry by entry, so that a large project needs no more memory than a small one.
import { createHash } from 'node:crypto';
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import { safeRelativePath } from '../../files/project-paths.ts';
import { DATABASE_NAME } from '../database/database-image.ts';
import {
  ARCHIVE_FORMAT,
  ARCHIVE_VERSION,
  isArchived,
  MAX_ARCHIVE_BYTES,
  MAX_ARCHIVE_FILES,
} from './archive-format.ts';

const FOLDERS = ['assets', 'sessions', 'canvases'];
/** Divisible by three: Base64 of one piece ends without padding. */
const PIECE_BYTES = 3 * 256 * 1024;

/**
 * `size` is the one found while listing; `writeArchive` counts the bytes anew.
 */
export interface ArchivedFile {
  path: string;
  size: number;
}

/** The database first. Fails before anything is written when the project is too large. */
export function archivedFiles(projectDirectory: string): ArchivedFile[] {
  const files: ArchivedFile[] = [];
  let total = 0;
  // What is left out counts towards neither limit.
  const add = (path: string, isFile: boolean, size: number) => {
    if (!isFile || !isArchived(path)) return;
    total += size;
    if (files.length >= MAX_ARCHIVE_FILES || total > MAX_ARCHIVE_BYTES) {
      throw new Error('project_archive_limit_exceeded');
    }
    files.push({ path: safeRelativePath(path), size });
  };
  const walk = (folder: string) => {
    for (const entry of readdirSync(join(projectDirectory, folder), { withFileTypes: true })) {
      const path = `${folder}/${entry.name}`;
      // Tested before the kind of entry, so a link fails the whole listing instead of being
      // followed or silently skipped.
      if (entry.isSymbolicLink()) throw new Error('project_archive_symlink_forbidden');
      if (entry.isDirectory()) walk(path);
      else add(path, entry.isFile(), lstatSync(join(projectDirectory, path)).size);
    }
  };
  // `lstatSync` does not follow links, so a linked database is no file here. A missing one throws
  // as well.
  const database = lstatSync(join(projectDirectory, DATABASE_NAME));
  if (!database.isFile()) throw new Error('project_archive_symlink_forbidden');
  add(DATABASE_NAME, true, database.size);
  for (const folder of FOLDERS) {
    const path = join(projectDirectory, folder);
    if (!existsSync(path)) continue;
    // `walk` tests only what lies inside a folder, so the folder itself is tested here.
    if (lstatSync(path).isSymbolicLink()) throw new Error('project_archive_symlink_forbidden');
    walk(folder);
  }
  return files;
}

/** Answers how many bytes the files hold. */
export async function writeArchive(
  path: string,
  projectDirectory: string,
  files: readonly ArchivedFile[],
  header: { projectId: string; createdAt: number },
): Promise<number> {
  // `wx` fails if the path exists, so no earlier archive is overwritten. After a later error the
  // begun file stays there for the caller to remove.
  const archive = await open(path, 'wx');
  try {
    const start = JSON.stringify({ format: ARCHIVE_FORMAT, version: ARCHIVE_VERSION, ...header });
    // The closing brace is cut off to let the list follow: `{…,"createdAt":5}` becomes
    // `{…,"createdAt":5,"files":[`.
    await write(archive, `${start.slice(0, -1)},"files":[`);
    let total = 0;
    for (const [index, file] of files.entries()) {
      // Size and digest come after `data`, as they are known only once the content has been read.
      await write(archive, `${index > 0 ? ',' : ''}{"path":${JSON.stringify(file.path)},"data":"`);
      const { size, sha256 } = await writeContent(archive, join(projectDirectory, file.path));
      await write(archive, `","size":${size},"sha256":"${sha256}"}`);
      total += size;
      // Counted again from the bytes read, because a file may have grown since `archivedFiles`
      // listed it.
      if (total > MAX_ARCHIVE_BYTES) throw new Error('project_archive_limit_exceeded');
    }
    await write(archive, ']}');
    // Flushed to the disk before the caller learns of success.
    await archive.sync();
    return total;
  } finally {
    await archive.close();
  }
}

async function writeContent(archive: FileHandle, path: string): Promise<{ size: number; sha256: string }> {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  const file = await open(path, 'r');
  let size = 0;
  try {
    for (;;) {
      // Pieces must be full except for the last: a short one in between would put padding into the
      // middle of the Base64 text.
      const piece = buffer.subarray(0, await readFully(file, buffer));
      if (piece.length === 0) break;
      size += piece.length;
      hash.update(piece);
      await write(archive, piece.toString('base64'));
      // A short piece is the last. A file of exactly 786,432 bytes fills one piece and ends at the
      // empty one after it.
      if (piece.length < PIECE_BYTES) break;
    }
  } finally {
    await file.close();
  }
  return { size, sha256: hash.digest('hex') };
}

/** A read may answer less than was asked for before the end of the file. */
async function readFully(file: FileHandle, buffer: Buffer): Promise<number> {
  let length = 0;
  while (length < buffer.length) {
    const { bytesRead } = await file.read(buffer, length, buffer.length - length, null);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return length;
}

async function write(archive: FileHandle, text: string): Promise<void> {
  const bytes = Buffer.from(text);
  for (let start = 0; start < bytes.length; ) {
    // A write may take fewer bytes than it was given, so the loop goes on from there.
    start += (await archive.write(bytes, start)).bytesWritten;
  }
}
