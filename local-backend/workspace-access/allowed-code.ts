// The code of a folder as it was when its user last allowed something there for good: a command of a project, or a tool that is connected.
// Either loads more than the script that it names, and others may write there, too: who shares the folder, or a service that an agent uses.
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { machineFolder } from '../files/machine-folder.ts';
import { atOnce, codeOfFolder, inSteps, loadedFolders, programsAmong } from '../files/programs-among.ts';
import { readSettingsFile, writeSettingsFile } from '../files/settings-file.ts';

type Code = ReadonlyMap<string, string>;

function recordOf(root: string, kind: string) {
  const file = join(machineFolder(), kind, `${hash('sha256', root)}.json`);
  const isNoted = () => existsSync(file);
  /** What is new or another one since; all of it where nothing is noted. */
  function changedIn(code: Code): string[] {
    const known = readSettingsFile(file) ?? {};
    return [...code].flatMap(([path, content]) => (known[path] === content ? [] : [path]));
  }
  return Object.freeze({
    isNoted,
    changedIn,
    note(code: Code): void {
      // Most commands write none, and with packages it may be long.
      if (!isNoted() || changedIn(code).length > 0) writeSettingsFile(file, Object.fromEntries(code));
    },
  });
}

/** Its user is asked once more than he would have to be. */
const unnoted = (root: string, error: unknown) =>
  console.error(`[workspace] the code of ${root} could not be noted`, error);

export interface AllowedCode {
  /** What is new or another one since; all of it where nothing is noted. */
  changed(): Promise<string[]>;
  note(): Promise<void>;
  /** What a command writes that runs as its user knows it, such as a build, is no change by somebody else. */
  during<Answer>(run: () => Promise<Answer>): Promise<Answer>;
}

/** Of the commands of a project. */
export function allowedCode(root: string): AllowedCode {
  const { isNoted, changedIn, note } = recordOf(root, 'allowed-code');
  const changed = async () => changedIn(await inSteps(codeOfFolder(root)));
  const noteNow = () =>
    inSteps(codeOfFolder(root))
      .then(note)
      .catch((error) => unnoted(root, error));
  return Object.freeze({
    changed,
    note: noteNow,
    async during<Answer>(run: () => Promise<Answer>) {
      const isKnown = isNoted() && (await changed()).length === 0;
      try {
        return await run();
      } finally {
        if (isKnown) await noteNow();
      }
    },
  });
}

/** Of the tools that such words start: the code in the folder of each. */
export function codeOfTools(root: string, words: readonly string[]) {
  const folders = programsAmong(root, words).map((path) => loadedFolders(root, dirname(path))[0]!);
  return [...new Set(folders)].map((folder) => {
    const { isNoted, changedIn, note } = recordOf(folder, 'code-of-tools');
    return Object.freeze({
      changedIfNoted: () => (isNoted() ? changedIn(atOnce(codeOfFolder(folder))) : []),
      note() {
        try {
          note(atOnce(codeOfFolder(folder)));
        } catch (error) {
          unnoted(folder, error);
        }
      },
    });
  });
}
