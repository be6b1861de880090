// Where a Python interpreter has its packages, read from the folders alone: nothing is started for it.
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join, parse, resolve } from 'node:path';
import { hasControlCharacter } from '../../../config/contracts/json-values.ts';
import { isFolder } from '../../files/path-facts.ts';

const MAX_FOLDERS = 32;
const MAX_PATH_FILES = 4;
const MAX_PATH_FILE_BYTES = 65536;
const MAX_LINES = 128;

export function configuredPackageDirectories(executable: string): string[] {
  const folder = dirname(executable);
  // The interpreter lies in it: an empty list means that it can't be listed.
  if (namesIn(folder).length === 0) return [];
  const folders = new Set(libraryFolders(folder).map((library) => join(library, 'site-packages')));
  for (const file of pathFilesOf(folder)) {
    for (const line of linesOf(file)) {
      const path = resolve(folder, line);
      if (path !== parse(path).root) folders.add(path);
      if (folders.size >= MAX_FOLDERS) break;
    }
  }
  return [...folders].filter(isFolder).slice(0, MAX_FOLDERS);
}

/** Windows has one folder for all versions. */
function libraryFolders(folder: string): string[] {
  const name = basename(folder).toLowerCase();
  if (name !== 'bin') return [join(name === 'scripts' ? dirname(folder) : folder, 'Lib')];
  const libraries = join(dirname(folder), 'lib');
  return namesIn(libraries)
    .filter((version) => /^python3(?:\.\d+)?$/.test(version))
    .map((version) => join(libraries, version));
}

/** The files by which an embedded interpreter is told its folders. */
export function pathFilesOf(folder: string): string[] {
  return namesIn(folder)
    .filter((name) => /^python\d*\._pth$/i.test(name))
    .slice(0, MAX_PATH_FILES)
    .map((name) => join(folder, name));
}

export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Literal folders: a line that imports something is code, and stays unread. */
function linesOf(file: string): string[] {
  try {
    if (statSync(file).size > MAX_PATH_FILE_BYTES) return [];
    return readFileSync(file, 'utf8')
      .split(/\r?\n/, MAX_LINES)
      .map((line) => line.trim())
      .filter(
        (line) => line && !/^(?:#|import\b)/i.test(line) && !hasControlCharacter(line) && !/[*?]/.test(line),
      );
  } catch {
    return [];
  }
}
