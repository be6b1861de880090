/*
 * Programs look around where they are started: for settings, for code that they load, for the file that a tool is told. So nothing lies
 * there, unless their user has named something among his data by its place there.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { machineFolder } from '../files/machine-folder.ts';

/** `names` are those of the folder, if it is one of its own. */
export function workingFolder(dataRoot: string, args: readonly string[], ...names: string[]): string {
  const places = args
    .filter((_, at) => !NAMES_MODULE.test(args[at - 1] ?? ''))
    .map((word) => word.replace(/^--?[\w-]+=/, ''));
  if (places.some((place) => isRelativePlace(place) && existsSync(join(dataRoot, place)))) return dataRoot;
  const folder = join(machineFolder(), ...names);
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** Python's, also behind others of one letter. What follows is looked for in the folder itself. */
const NAMES_MODULE = /^-[A-Za-z]*m$/;

/** Neither a plain word nor the name of a package: somebody may have put a folder of that name there. */
const isRelativePlace = (word: string): boolean =>
  /^[^-@:][^@:]*$/.test(word) && /[./\\]/.test(word) && !isAbsolute(word);
