// The whole of a project in one file, media included: a JSON object with an entry for each file, its bytes in Base64.
import { safeRelativePath } from '../../files/project-paths.ts';
import { DATABASE_NAME } from '../database/database-image.ts';

export const ARCHIVE_FORMAT = 'quillion-project';
export const ARCHIVE_VERSION = 1;
/** The folder beside the projects in which they lie. */
export const ARCHIVES = '_archives';
export const ARCHIVE_EXTENSION = '.quillion-archive';
export const UNFINISHED_ARCHIVE = `${ARCHIVE_EXTENSION}.tmp`;
export const MAX_ARCHIVE_BYTES = 256 * 1024 * 1024;
export const MAX_ARCHIVE_FILES = 100_000;

const PLAIN_PATHS = [
  /^sessions\/(active|archived|project)\/[a-zA-Z0-9_./-]+\.(json|jsonl)$/,
  /^canvases\/[a-zA-Z0-9_./-]+\.json$/,
  /^canvases\/history\/packed\/[0-9a-f.]+\.zst$/,
];

/** Decides for both ways: what no archive may bring back is left out of one, such as what a crash left behind. */
export function isArchived(path: string): boolean {
  // Elsewhere than on Windows a colon is a letter; there it leads to another content of the file before it.
  if (path.startsWith('assets/')) return process.platform !== 'win32' || !path.includes(':');
  return path === DATABASE_NAME || PLAIN_PATHS.some((form) => form.test(path));
}

export function requireArchivePath(value: unknown): string {
  const path = safeRelativePath(value);
  if (!isArchived(path)) throw new Error('project_archive_path_invalid');
  return path;
}
