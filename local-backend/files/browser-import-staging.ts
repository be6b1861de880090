// Where pages and media sent from a browser are downloaded before an import takes them. Only what provably lies there
// may be larger than other imports.
import { randomUUID } from 'node:crypto';
import { constants, copyFileSync, linkSync, lstatSync, mkdirSync, readdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { removeAbandonedFolder } from './abandoned-folder.ts';
import { errorCode } from './error-code.ts';

const STAGING_FOLDER = '_browser-import-staging';
const JOB_NAME = /^[0-9a-f-]{36}$/i;
/** What a system without hard links, or with the file on another volume, answers. */
const NO_LINK_CODES = new Set(['EXDEV', 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS']);

/** A new folder for one import, which removes it when it has ended. */
export function createBrowserImportStaging(projectsRoot: string): string {
  const staging = join(realpathSync(projectsRoot), STAGING_FOLDER);
  mkdirSync(staging, { recursive: true });
  if (lstatSync(staging).isSymbolicLink()) throw new Error('BROWSER_IMPORT_STAGING_PATH_INVALID');
  removeAbandonedDownloads(projectsRoot);
  const job = join(staging, randomUUID());
  mkdirSync(job);
  return job;
}

/** What a process that died in the middle of a download left behind: that can be whole films. */
export function removeAbandonedDownloads(projectsRoot: string): void {
  const staging = join(projectsRoot, STAGING_FOLDER);
  if (!lstatSync(staging, { throwIfNoEntry: false })?.isDirectory()) return;
  for (const name of readdirSync(staging)) {
    if (JOB_NAME.test(name)) removeAbandonedFolder(join(staging, name));
  }
}

export function isBrowserImportStagedFile(projectsRoot: string, sourcePath: string): boolean {
  try {
    const path = resolve(sourcePath);
    const job = dirname(path);
    if (!JOB_NAME.test(basename(job)) || basename(dirname(job)) !== STAGING_FOLDER) return false;
    const expected = join(realpathSync(projectsRoot), STAGING_FOLDER, basename(job), basename(path));
    return realpathSync(path) === expected && !lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}

/** Puts a staged file's content under another name, without a second copy of it where the system can. */
export function stageBrowserImportBlob(sourcePath: string, temporaryPath: string): void {
  try {
    linkSync(sourcePath, temporaryPath);
  } catch (error) {
    if (!NO_LINK_CODES.has(errorCode(error) ?? '')) throw error;
    copyFileSync(sourcePath, temporaryPath, constants.COPYFILE_EXCL);
  }
}
