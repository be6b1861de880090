// A tool of others may write over a file of the user's, or take it away, and he may always allow it. What was there before goes on
// standing in the trash of his project, as with what the agent itself replaces.
import { randomUUID } from 'node:crypto';
import { constants, mkdirSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type JsonObject, textsIn } from '../../config/contracts/json-values.ts';
import { isInside, isOnOtherServer } from '../files/contained-path.ts';
import { machineFolder } from '../files/machine-folder.ts';
import { newWorkFolder, RECOVERY_FILE } from '../files/work-folders.ts';
import { keepCopies, trashOf } from './kept-files.ts';

/** Of all files of a call. Larger films would keep their user waiting, and fill his disk. */
const MOST_BYTES = 1024 ** 3;
const LONGEST_PATH = 4096;

const statOf = (path: string): Stats | undefined => {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
};

function pathOf(text: string): string {
  try {
    return text.startsWith('file:') ? fileURLToPath(text) : text.replace(/^~(?=[\\/])/, homedir());
  } catch {
    return text;
  }
}

/** Where its program may look for what it is given: only its maker knows. */
function placesNamed(values: JsonObject, words: readonly string[], folder: string): string[] {
  const given = words.map((word) => word.replace(/^--?[\w-]+=/, '')).filter((word) => isAbsolute(word));
  const own = [folder, homedir(), ...given];
  const bases = new Set([...own, ...given.map((place) => dirname(place))]);
  const places = textsIn(values).flatMap((each) => {
    const text = pathOf(each.trim());
    if (text === '' || text.length > LONGEST_PATH || /[\n\0]/.test(text)) return [];
    return isAbsolute(text) ? [text] : [...bases].map((base) => resolve(base, text));
  });
  // Any text may name one, and an agent led astray would.
  return [...new Set(places)].filter((place) => !isOnOtherServer(place, own));
}

const isSame = (one: Stats, other: Stats | undefined): boolean =>
  one.ino === other?.ino && one.size === other.size && one.mtimeMs === other.mtimeMs;

/** Others may look into the project, and most of the files that are copied are only read. */
function newCopies(): string {
  const folder = join(machineFolder(), 'replaced');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return newWorkFolder(folder, '', randomUUID().replaceAll('-', ''));
}

/** Does the work, and answers besides where in the project the files stand that it has changed or taken away. */
export async function keepingReplaced<Answer>(
  root: string,
  { values, words, folder }: { values: JsonObject; words: readonly string[]; folder: string },
  work: () => Promise<Answer>,
): Promise<{ answer: Answer; keptAt?: string }> {
  const places = placesNamed(values, words, folder);
  const named = places.flatMap((path) => {
    const stats = isInside(trashOf({ root }), path) ? undefined : statOf(path);
    return stats?.isFile() && stats.size > 0 ? [{ path, stats }] : [];
  });
  const size = named.reduce((sum, { stats }) => sum + stats.size, 0);
  if (named.length === 0 || size > MOST_BYTES) return { answer: await work() };
  const copies = newCopies();
  let areLeft = false;
  try {
    const before: { path: string; stats: Stats; copy: string }[] = [];
    for (const [at, { path, stats }] of named.entries()) {
      const copy = join(copies, String(at));
      // What its user may not read, his tool doesn't write either.
      const isCopied = await copyFile(path, copy, constants.COPYFILE_FICLONE).then(
        () => true,
        () => false,
      );
      if (isCopied) before.push({ path, stats, copy });
    }
    const keep = async () => {
      // One that only has another name or folder now is still there, unless the system tidies up.
      const isMoved = ({ path, stats }: { path: string; stats: Stats }) =>
        places
          .flatMap((place) => [place, join(place, basename(path))])
          .some((place) => !isInside(tmpdir(), place) && isSame(stats, statOf(place)));
      const lost = before.filter(
        (file) => !isSame(file.stats, statOf(file.path)) && (statOf(file.path) || !isMoved(file)),
      );
      if (lost.length === 0) return {};
      try {
        return { keptAt: await keepCopies({ root }, lost) };
      } catch (error) {
        // There is no room there, or the trash isn't the project's own. What was done is done, and there is nothing else of these.
        console.error('[workspace] replaced files could not be put into the trash', copies, error);
        areLeft = true;
        const names = lost.map(({ copy, path }) => [basename(copy), path]);
        writeFileSync(join(copies, RECOVERY_FILE), JSON.stringify(Object.fromEntries(names)));
        return { keptAt: copies };
      }
    };
    const answer = await work().catch(async (error) => {
      await keep();
      throw error;
    });
    return { answer, ...(await keep()) };
  } finally {
    if (!areLeft) rmSync(copies, { recursive: true, force: true });
  }
}
