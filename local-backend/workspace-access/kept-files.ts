// What an agent replaces or deletes goes on standing in the trash of its project, from where the user can take it back.
import { existsSync, lstatSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { flushNames, renameSyncWithSharingRetry, writeFlushedFileSync } from '../files/atomic-file.ts';
import { isInside, passesLink } from '../files/contained-path.ts';
import { errorCode } from '../files/error-code.ts';
import type { FormerNames } from './former-names.ts';
import { shownFrom, type WorkspaceScope } from './workspace-paths.ts';

export const trashOf = ({ root }: WorkspaceScope): string => join(root, 'trash');

/** Each change has one of its own, so that its files keep their names. */
function newFolder(scope: WorkspaceScope): string {
  const trash = trashOf(scope);
  // A project that came from somebody may bring a link along.
  if (passesLink(scope.root, trash)) throw failure('WORKSPACE_SYMLINK_FORBIDDEN');
  mkdirSync(trash, { recursive: true });
  const time = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  return mkdtempSync(join(trash, `${time}-`));
}

/** Where in the project it stands from now on. */
export function keepText(scope: WorkspaceScope, path: string, bytes: Uint8Array): string {
  const folder = newFolder(scope);
  const place = join(folder, basename(path));
  writeFlushedFileSync(place, bytes, 'wx', lstatSync(path).mode);
  flushNames(folder);
  return shownFrom(scope.root, place);
}

export interface TakenAway {
  /** What lies in the trash already goes for good. */
  take(path: string): Promise<void>;
  /** Where in the project the others stand from now on. */
  keptAt(): string | undefined;
}

export function takeAway(scope: WorkspaceScope, formerNames: FormerNames): TakenAway {
  let folder: string | undefined;
  return Object.freeze({
    async take(path: string) {
      if (isInside(trashOf(scope), path)) {
        rmSync(path, { recursive: true });
        return formerNames.forget(path);
      }
      folder ??= newFolder(scope);
      const place = placeIn(folder, basename(path));
      await move(path, place);
      formerNames.note(path, place);
    },
    keptAt: () => folder && shownFrom(scope.root, folder),
  });
}

/** Copies of files that somebody else has replaced, by the names of those. Answers where in the project they stand from now on. */
export async function keepCopies(
  scope: WorkspaceScope,
  copies: readonly { readonly copy: string; readonly path: string }[],
): Promise<string> {
  const folder = newFolder(scope);
  for (const { copy, path } of copies) await move(copy, placeIn(folder, basename(path)));
  return shownFrom(scope.root, folder);
}

/** Files of several folders may be called the same. */
function placeIn(folder: string, name: string): string {
  for (let at = 1; ; at += 1) {
    const place = join(folder, at === 1 ? name : `${at} ${name}`);
    if (!existsSync(place)) return place;
  }
}

async function move(path: string, place: string): Promise<void> {
  try {
    return renameSyncWithSharingRetry(path, place);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
  }
  // On another disk.
  const options = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true };
  try {
    await cp(path, place, options);
  } catch (error) {
    rmSync(place, { recursive: true, force: true });
    throw error;
  }
  rmSync(path, { recursive: true });
}
