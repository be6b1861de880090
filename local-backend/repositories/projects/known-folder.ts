// Whether the folder of all projects was last worked in here. People bring theirs along from another computer, or put a copy back: then
// all that was set up in it counts as theirs again, once they have said so. Somebody else's, unpacked there, looks just the same.
import { createHmac, hash } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { optionalBytes, optionalNames } from '../../files/optional-file.ts';
import { ownKey } from '../../files/own-key.ts';
import { carryMarksWithin, forgetMarksWithin, markedPlaces, ownMarksFolder } from '../../files/own-marks.ts';

export const OWN_PROJECTS = 'own-projects';

const signFile = (projectsRoot: string) => join(projectsRoot, '.quillion', 'last-worked-in');

function signFor(projectsRoot: string): string | undefined {
  const key = ownKey();
  return key && createHmac('sha256', key).update(hash('sha256', projectsRoot)).digest('hex');
}

/** From now on it is known here; what wasn't set up here stays off. Where that can't be noted, its user is asked once more. */
export function signFolder(projectsRoot: string): void {
  const [file, sign] = [signFile(projectsRoot), signFor(projectsRoot)];
  if (!sign) return;
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, sign);
  } catch (error) {
    console.error('[projects] the folder could not be signed', error);
  }
}

/** At the very first start nobody has kept marks of it yet: all that is there is its user's. An empty one begins anew. */
export function isFolderKnown(projectsRoot: string): boolean {
  const sign = optionalBytes(signFile(projectsRoot))?.toString();
  if (sign !== undefined && sign === signFor(projectsRoot)) return true;
  const former = markedPlaces(OWN_PROJECTS).find(
    ({ place }) => sign !== undefined && signFor(place) === sign,
  );
  if (former) {
    // It has moved, as a stick does from one letter to another: what others have put into it doesn't become its user's own by that.
    carryMarksWithin(former.place, projectsRoot);
    signFolder(projectsRoot);
    return true;
  }
  if (!existsSync(ownMarksFolder(OWN_PROJECTS, projectsRoot))) return true;
  if (optionalNames(projectsRoot).length > 0) return signFor(projectsRoot) === undefined;
  takeFolderAsOwn(projectsRoot);
  return true;
}

/** Before anything in it is opened. */
export function takeFolderAsOwn(projectsRoot: string): void {
  forgetMarksWithin(projectsRoot);
  signFolder(projectsRoot);
}
