// What was made, chosen or run here is noted outside of all folders that people copy and hand on, as an empty file for each name:
// whoever hands over such a folder has written all that is in it.
import { hash, randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { isInside } from './contained-path.ts';
import { machineFolder } from './machine-folder.ts';
import { optionalBytes, optionalNames } from './optional-file.ts';

export interface OwnMarks {
  has(name: string): boolean;
  add(name: string): void;
  /** Whatever is called so later is another thing. */
  forget(name: string): void;
}

/** Of a kind of thing that is the same wherever it lies. */
export function ownMarks(kind: string): OwnMarks {
  const folder = () => join(machineFolder(), kind);
  const fileOf = (name: string) => join(folder(), name);
  return Object.freeze({
    has: (name) => existsSync(fileOf(name)),
    // Where that fails, its user is asked once more than he would have to be.
    add: (name) =>
      attempt(() => {
        mkdirSync(folder(), { recursive: true, mode: 0o700 });
        writeFileSync(fileOf(name), '');
      }),
    forget: (name) => attempt(() => rmSync(fileOf(name), { force: true })),
  } satisfies OwnMarks);
}

const kindIn = (kind: string, place: string): string => join(kind, hash('sha256', place));

export const ownMarksFolder = (kind: string, place: string): string =>
  join(machineFolder(), kindIn(kind, place));

interface PlacedMarks extends OwnMarks {
  /** `has`, for many at once: the marks are read once for all of them. */
  read(): (name: string) => boolean;
}

/** Of what lies in one place. `present` tells what was there before anybody kept marks: that counts as own. */
export function openOwnMarks(kind: string, place: string, present: () => readonly string[]): PlacedMarks {
  const folder = ownMarksFolder(kind, place);
  const marks = ownMarks(kindIn(kind, place));
  let first: readonly string[] | undefined;
  let isTold = false;
  /** A list that can't be read yet, as while another program holds it, is read again when somebody asks. */
  const isKept = () => {
    if (existsSync(folder)) return true;
    if (first) return false;
    try {
      first = present();
    } catch (error) {
      if (!isTold) console.error(`[own-marks] what is own in ${place} could not be read yet`, error);
      isTold = true;
      return false;
    }
    keepFirst(folder, place, first);
    return existsSync(folder);
  };
  isKept();
  return Object.freeze({
    ...marks,
    // Where nothing can be noted, nobody is asked about everything.
    has: (name) => (isKept() ? marks.has(name) : first !== undefined),
    read() {
      const names = isKept() ? new Set(optionalNames(folder)) : undefined;
      return (name) => names?.has(name) ?? first !== undefined;
    },
    add: (name) => void (isKept() && marks.add(name)),
  } satisfies PlacedMarks);
}

/** Of values in one file of such a folder: what others have put there doesn't count before its user sets it here. */
export interface OwnValues {
  has(value: unknown): boolean;
  /** `has`, for many at once. */
  read(): (value: unknown) => boolean;
  add(value: unknown): void;
  forget(value: unknown): void;
}

/** Opened at the start: what is there when nobody has kept marks yet counts as own. */
export function openOwnValues(kind: string, file: string, present: () => readonly unknown[]): OwnValues {
  const nameOf = (value: unknown) => hash('sha256', JSON.stringify(value ?? null));
  const marks = openOwnMarks(kind, file, () => present().map(nameOf));
  return Object.freeze({
    has: (value) => marks.has(nameOf(value)),
    read() {
      const has = marks.read();
      return (value) => has(nameOf(value));
    },
    add: (value) => void (marks.has(nameOf(value)) || marks.add(nameOf(value))),
    forget: (value) => marks.forget(nameOf(value)),
  } satisfies OwnValues);
}

/** What was made is there all the same. */
function attempt(note: () => void): void {
  try {
    note();
  } catch (error) {
    console.error('[own-marks] what was made here could not be noted', error);
  }
}

/** Of which places there are marks of a kind, and where these lie. */
export function markedPlaces(kind: string): { place: string; folder: string }[] {
  const all = join(machineFolder(), kind);
  return optionalNames(all).flatMap((name) => {
    const folder = join(all, name);
    const place = lstatSync(folder).isDirectory() && optionalBytes(join(folder, PLACE))?.toString();
    return place ? { place, folder } : [];
  });
}

const marksWithin = (root: string) =>
  optionalNames(machineFolder())
    .filter((kind) => kind.startsWith('own-'))
    .flatMap((kind) => markedPlaces(kind).map((marks) => ({ kind, ...marks })))
    .filter(({ place }) => isInside(root, place));

/** All that lies within that folder counts as own again, as it does when nobody has kept marks yet. */
export function forgetMarksWithin(root: string): void {
  for (const { folder } of marksWithin(root)) rmSync(folder, { recursive: true });
}

/** What is own within a folder is so in its next place, and nothing else there. */
export function carryMarksWithin(root: string, next: string): void {
  const own = marksWithin(root).map(({ kind, place, folder }) => {
    const names = optionalNames(folder).filter((name) => name !== PLACE);
    return { kind, target: join(next, relative(root, place)), names };
  });
  forgetMarksWithin(next);
  for (const { kind, target, names } of own) keepFirst(ownMarksFolder(kind, target), target, names);
}

/** In which the marks of a place say which one it is. */
const PLACE = '.place';

function keepFirst(folder: string, place: string, present: readonly string[]): void {
  const unfinished = `${folder}-${randomUUID()}`;
  try {
    mkdirSync(unfinished, { recursive: true, mode: 0o700 });
    for (const name of present) writeFileSync(join(unfinished, name), '');
    writeFileSync(join(unfinished, PLACE), place);
    renameSync(unfinished, folder);
  } catch {
    // Another process was first, or nothing can be noted here.
    rmSync(unfinished, { recursive: true, force: true });
  }
}
