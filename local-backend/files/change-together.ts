/*
 * Changes several small files as one: when any of it fails, or the process ends in the middle, all of them are as they were.
 * While a change is under way, each file's earlier content has a second name. That of the first file decides: it is made
 * last and removed first, so as long as it is there, all the others are.
 */
import { copyFileSync, linkSync, lstatSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { discardFile, renameSyncWithSharingRetry, withSharingRetrySync } from './atomic-file.ts';
import { sha256 } from './catalog-files.ts';
import { errorCode } from './error-code.ts';

type Files = readonly [string, ...string[]];

export function changeTogether<Answer>(files: Files, change: () => Answer): Answer {
  undoCutChange(files);
  const asides = asidesOf(files);
  try {
    for (const [path, aside] of asides.toReversed()) keepAside(path, aside);
    const answer = change();
    withSharingRetrySync(() => rmSync(asides[0]![1]));
    return answer;
  } catch (error) {
    undoCutChange(files);
    throw error;
  } finally {
    for (const [, aside] of asides.slice(1)) discardFile(aside);
  }
}

/** To be called before the files are read for the first time. */
export function undoCutChange(files: Files): void {
  const asides = asidesOf(files);
  const isCut = lstatSync(asides[0]![1], { throwIfNoEntry: false }) !== undefined;
  for (const [path, aside] of asides.toReversed()) {
    const kept = lstatSync(aside, { throwIfNoEntry: false });
    // An empty one stands for a file that was not there.
    if (isCut && kept?.size === 0) rmSync(path, { force: true });
    else if (isCut && kept) renameSyncWithSharingRetry(aside, path);
    // One that stayed would undo the next change.
    withSharingRetrySync(() => rmSync(aside, { force: true }));
  }
}

/** Others may change one of the files together with another one. */
function asidesOf(files: Files): [path: string, aside: string][] {
  const name = sha256(files.join('\0')).slice(0, 8);
  return files.map((path) => [path, `${path}.before-${name}`]);
}

/** A second name needs no room. */
function keepAside(path: string, aside: string): void {
  mkdirSync(dirname(aside), { recursive: true });
  try {
    linkSync(path, aside);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') writeFileSync(aside, '');
    // Not every disk has links.
    else copyFileSync(path, aside);
  }
}
