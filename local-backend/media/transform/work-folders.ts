// Where the files of an action lie until they are saved. What a process that died has left there goes a day later.
import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { privateTemporaryFolder } from '../../files/private-temporary-folder.ts';

const NAME = /^[0-9a-f]{32}$/;
const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000;

/** Answers what makes a folder of a name that nobody else uses. */
export function createWorkFolders(givenRoot?: string): (name: string) => string {
  let root: string | undefined;

  function ready(): string {
    const folder = givenRoot ?? privateTemporaryFolder('Quillion-media-transform');
    mkdirSync(folder, { recursive: true });
    for (const name of readdirSync(folder)) {
      const path = join(folder, name);
      const found = NAME.test(name) && statSync(path, { throwIfNoEntry: false });
      if (found && Date.now() - found.mtimeMs > ABANDONED_AFTER_MS)
        rmSync(path, { recursive: true, force: true });
    }
    return folder;
  }

  return (name) => {
    root ??= ready();
    const folder = join(root, name);
    mkdirSync(folder, { recursive: true });
    return folder;
  };
}
