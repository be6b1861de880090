// The code of a folder as it was when its user last allowed something there for good: a command of a project, or a tool that is connected.
// Either loads more than the script that it names, and others may write there, too: who shares the folder, or a service that an agent uses.
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { machineFolder } from '../files/machine-folder.ts';
import { codeOfFolder, loadedFolders, programsAmong } from '../files/programs-among.ts';
import { readSettingsFile, writeSettingsFile } from '../files/settings-file.ts';

export interface AllowedCode {
  /** What is new or another one since; all of it where nothing is noted. */
  changed(): string[];
  changedIfNoted(): string[];
  note(): void;
  /** What a command writes that runs as its user knows it, such as a build, is no change by somebody else. */
  during<Answer>(run: () => Promise<Answer>): Promise<Answer>;
}

export function allowedCode(root: string, kind = 'allowed-code'): AllowedCode {
  const file = join(machineFolder(), kind, `${hash('sha256', root)}.json`);

  function changed(code = codeOfFolder(root)): string[] {
    const known = readSettingsFile(file) ?? {};
    return [...code].flatMap(([path, content]) => (known[path] === content ? [] : [path]));
  }
  function note(): void {
    try {
      const code = codeOfFolder(root);
      // Most commands write none, and with packages it may be long.
      if (!existsSync(file) || changed(code).length > 0) writeSettingsFile(file, Object.fromEntries(code));
    } catch (error) {
      // Its user is asked once more than he would have to be.
      console.error(`[workspace] the code of ${root} could not be noted`, error);
    }
  }

  return Object.freeze({
    changed: () => changed(),
    changedIfNoted: () => (existsSync(file) ? changed() : []),
    note,
    async during<Answer>(run: () => Promise<Answer>) {
      const isKnown = existsSync(file) && changed().length === 0;
      try {
        return await run();
      } finally {
        if (isKnown) note();
      }
    },
  });
}

/** Of the tools that such words start: the code in the folder of each. */
export function codeOfTools(root: string, words: readonly string[]): AllowedCode[] {
  const folders = programsAmong(root, words).map((path) => loadedFolders(root, dirname(path))[0]!);
  return [...new Set(folders)].map((folder) => allowedCode(folder, 'code-of-tools'));
}
