// What was made or chosen here, of a kind of thing that lies in a folder which people copy and hand on. It is noted outside of
// that folder, as an empty file for each: whoever hands over the folder has written all that is in it.
import { hash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { machineFolder } from './machine-folder.ts';

export interface OwnMarks {
  has(name: string): boolean;
  add(name: string): void;
  /** Whatever is called so later is another thing. */
  forget(name: string): void;
}

export const ownMarksFolder = (kind: string, place: string): string =>
  join(machineFolder(), kind, hash('sha256', place));

/** `present` tells what was there before anybody kept marks: that counts as own. */
export function openOwnMarks(kind: string, place: string, present: () => readonly string[]): OwnMarks {
  const folder = ownMarksFolder(kind, place);
  if (!existsSync(folder)) keepFirst(folder, present);
  const fileOf = (name: string) => join(folder, name);
  return Object.freeze({
    // Where nothing can be noted, nobody is asked about everything.
    has: (name) => existsSync(fileOf(name)) || !existsSync(folder),
    // Where that fails, its user is asked once more than he would have to be.
    add: (name) => attempt(() => writeFileSync(fileOf(name), '')),
    forget: (name) => attempt(() => rmSync(fileOf(name), { force: true })),
  } satisfies OwnMarks);
}

/** What was made is there all the same. */
function attempt(note: () => void): void {
  try {
    note();
  } catch (error) {
    console.error('[own-marks] what was made here could not be noted', error);
  }
}

function keepFirst(folder: string, present: () => readonly string[]): void {
  const unfinished = `${folder}-${randomUUID()}`;
  try {
    mkdirSync(unfinished, { recursive: true, mode: 0o700 });
    for (const name of present()) writeFileSync(join(unfinished, name), '');
    renameSync(unfinished, folder);
  } catch {
    // Another process was first, or nothing can be noted here.
    rmSync(unfinished, { recursive: true, force: true });
  }
}
