// What the file dialogs show of the disk.
import { constants } from 'node:fs';
import { access, mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, parse, resolve } from 'node:path';
import { type UserFolder, userFolder } from '../system/user-folders.ts';

export interface FileFilter {
  name: string;
  /** Without the dot; "*" takes every file. */
  extensions: readonly string[];
}

export interface ListedFile {
  name: string;
  path: string;
  isFolder: boolean;
  size: number;
  /**
   * Milliseconds since the epoch, possibly with a fraction.
   */
  modified: number;
}

export interface ListedFolder {
  path: string;
  /** From the root to the folder itself. */
  trail: { name: string; path: string }[];
  files: ListedFile[];
}

export interface Place {
  name: UserFolder | 'home' | 'computer';
  path: string;
}

/**
 * Puts "cut 2" before "cut 10", and ignores case and accents.
 */
const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/**
 * Rejects when the folder can't be read; a single unreadable entry is only left out.
 */
export async function listFolder(folder: string, extensions: readonly string[]): Promise<ListedFolder> {
  const path = resolve(folder);
  const entries = await readdir(path, { withFileTypes: true });
  // `extname` gives the last part alone: "gz" fits "a.tar.gz", "tar.gz" would fit nothing. An
  // empty list takes every file.
  const fits = (name: string) =>
    !extensions.length ||
    extensions.includes('*') ||
    extensions.some((each) => extname(name).toLowerCase() === `.${each.toLowerCase()}`);
  const files = await Promise.all(
    entries
      .filter((entry) => !entry.name.startsWith('.'))
      .map(async (entry): Promise<ListedFile | null> => {
        const file = join(path, entry.name);
        // A dangling link, or a file that has just gone, is not shown.
        const found = await stat(file).catch(() => null);
        // `stat` follows links, so a link to a folder counts as one. Folders pass whatever the
        // filter says, or nobody could walk through them.
        if (!found || (!found.isDirectory() && !fits(entry.name))) return null;
        const isFolder = found.isDirectory();
        return { name: entry.name, path: file, isFolder, size: found.size, modified: found.mtimeMs };
      }),
  );
  return {
    path,
    trail: trailOf(path),
    files: files
      .filter((file) => file !== null)
      .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName.compare(a.name, b.name)),
  };
}

function trailOf(path: string): ListedFolder['trail'] {
  const trail = [];
  // The root is its own parent, which ends the loop. "/srv/media" gives "/", "srv", "media"; the
  // root has an empty base name and is shown by its path.
  for (let folder = path; ; folder = dirname(folder)) {
    trail.unshift({ name: basename(folder) || parse(folder).root, path: folder });
    if (dirname(folder) === folder) return trail;
  }
}

export async function places(): Promise<Place[]> {
  const folders: UserFolder[] = ['desktop', 'documents', 'downloads', 'pictures', 'videos', 'music'];
  const all: Place[] = [
    { name: 'home', path: homedir() },
    ...folders.map((name) => ({ name, path: userFolder(name) })),
    { name: 'computer', path: parse(homedir()).root },
  ];
  const there = await Promise.all(all.map((place) => isFolder(place.path)));
  // A user folder that is the home folder itself would show the same place twice, so only the
  // entry "home" stays.
  return all.filter((place, index) => there[index] && !(place.name !== 'home' && place.path === homedir()));
}

/**
 * Answers false for whatever `stat` fails on, so callers needn't catch anything.
 */
export async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}

/**
 * Follows links too: one that dangles counts as absent.
 */
export async function exists(path: string): Promise<boolean> {
  return access(path, constants.F_OK).then(
    () => true,
    () => false,
  );
}

/** A name the user typed is one part of a path, never a path. */
export async function createFolder(parent: string, name: string): Promise<string> {
  if (!name.trim() || /[/\\\0]/.test(name) || /^\.\.?$/.test(name)) throw new Error('EINVAL');
  const path = join(parent, name.trim());
  // Not recursive, so a name already taken rejects, as does a missing parent.
  await mkdir(path);
  return path;
}

/** The nearest folder that exists, from the wish upwards. */
export async function nearestFolder(wish: string | undefined): Promise<string> {
  let folder = resolve(wish || userFolder('documents'));
  // Climbs from "/srv/gone/deeper" to "/srv" if that is the first folder there, and stops at the
  // root at the latest.
  while (!(await isFolder(folder)) && dirname(folder) !== folder) folder = dirname(folder);
  // The root is answered only to someone who wished for a path; without a wish, home is the better
  // start.
  return wish || folder !== parse(folder).root ? folder : homedir();
}
