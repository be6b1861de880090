// What every step of an update does with files: it reads them as they lie on the disk, follows no link, and changes an
// installation only while nobody else does.
import { randomUUID } from 'node:crypto';
import { linkSync, lstatSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { fail } from '../../config/contracts/release/fail.ts';
import { discardFile, flushNames, writeFlushedFileSync } from '../../local-backend/files/atomic-file.ts';
import { hashInBlocks } from '../../local-backend/files/metered-copy.ts';
import { createLockMarkerRecovery } from '../../local-backend/processes/lock-markers.ts';

export const DEPLOYMENT_LOCK = '.deployment.lock';
const LOCK_OWNER = 'installed-runtime-deployment';

export async function sha256File(file: string): Promise<string> {
  return (await hashInBlocks(file)).sha256;
}

/** Whether the child lies inside the parent and is not the parent itself. */
export function isBeneath(parent: string, child: string): boolean {
  const way = relative(resolve(parent), resolve(child));
  return way !== '' && !way.startsWith('..') && !isAbsolute(way);
}

/** Whatever it is: a link that leads nowhere is there as well. */
export const isThere = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

/** A file by itself, and no link to one. */
export const isPlainFile = (path: string): boolean =>
  lstatSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

/** Refuses a path that passes through a link, or through a junction of Windows. What doesn't exist yet is none. */
export function assertPlainAncestors(target: string): void {
  let path = resolve(target);
  for (;;) {
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
      fail('RUNTIME_REPARSE_POINT_DENIED', path);
    }
    const above = dirname(path);
    if (above === path) return;
    path = above;
  }
}

/** Puts a file in place whole, once: a second attempt fails with EEXIST, and the first content stays. */
export function publishMarker(file: string, content: string): void {
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    writeFlushedFileSync(temporary, content, 'wx');
    linkSync(temporary, file);
    flushNames(dirname(file));
  } finally {
    discardFile(temporary);
  }
}

/** Runs the work while no other process changes the installation. A live holder is not waited for. */
export async function withInstallationDeploymentLock<Result>(
  root: string,
  operation: () => Promise<Result> | Result,
): Promise<Result> {
  assertPlainAncestors(root);
  const marker = join(root, DEPLOYMENT_LOCK);
  const release = createLockMarkerRecovery(marker, LOCK_OWNER).claim(marker);
  if (!release) return fail('INSTALLATION_DEPLOYMENT_BUSY');
  try {
    return await operation();
  } finally {
    release();
  }
}
