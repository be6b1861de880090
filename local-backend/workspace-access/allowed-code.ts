// The code of a project as it was when its user last allowed one of its commands for good. A command loads more than the script that it
// names, and others may write there, too: who shares the folder, or a service that an agent uses.
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { machineFolder } from '../files/machine-folder.ts';
import { codeOfProject } from '../files/programs-among.ts';
import { readSettingsFile, writeSettingsFile } from '../files/settings-file.ts';

export interface AllowedCode {
  /** What is new or another one since; all of it where nothing is noted. */
  changed(): string[];
  note(): void;
  /** What a command writes that runs as its user knows it, such as a build, is no change by somebody else. */
  during<Answer>(run: () => Promise<Answer>): Promise<Answer>;
}

export function allowedCode(root: string): AllowedCode {
  const file = join(machineFolder(), 'allowed-code', `${hash('sha256', root)}.json`);

  function changed(): string[] {
    const known = readSettingsFile(file) ?? {};
    return [...codeOfProject(root)].flatMap(([path, content]) => (known[path] === content ? [] : [path]));
  }
  function note(): void {
    try {
      writeSettingsFile(file, Object.fromEntries(codeOfProject(root)));
    } catch (error) {
      // Its user is asked once more than he would have to be.
      console.error(`[workspace] the code of ${root} could not be noted`, error);
    }
  }

  return Object.freeze({
    changed,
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
