// The person's own archive may lie anywhere. It is restored from a copy beside the projects, the one place that is read.
import { copyFile, mkdir } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { discardFile, renameSyncWithSharingRetry } from '../../local-backend/files/atomic-file.ts';
import { optionalNames } from '../../local-backend/files/optional-file.ts';
import { ARCHIVE_EXTENSION, ARCHIVES } from '../../local-backend/repositories/archives/archive-format.ts';

/** Gives `restore` the path there. The copy of an archive that brings nothing back goes again. */
export async function withOwnArchive<Answer>(
  projectsRoot: string,
  given: unknown,
  restore: (archivePath: unknown) => Promise<Answer>,
): Promise<Answer> {
  const folder = resolve(projectsRoot, ARCHIVES);
  const path = typeof given === 'string' && given ? resolve(given) : '';
  if (extname(path) !== ARCHIVE_EXTENSION || dirname(path) === folder) return restore(given);
  await mkdir(folder, { recursive: true });
  const copy = join(folder, freeName(basename(path, ARCHIVE_EXTENSION), new Set(optionalNames(folder))));
  try {
    await copyFile(path, `${copy}.tmp`);
    renameSyncWithSharingRetry(`${copy}.tmp`, copy);
    return await restore(copy);
  } catch (error) {
    for (const left of [`${copy}.tmp`, copy]) discardFile(left);
    throw error;
  }
}

function freeName(stem: string, taken: ReadonlySet<string>): string {
  for (let number = 1; ; number += 1) {
    const name = `${stem}${number > 1 ? `-${number}` : ''}${ARCHIVE_EXTENSION}`;
    if (!taken.has(name)) return name;
  }
}
