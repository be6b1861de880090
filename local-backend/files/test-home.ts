// For tests of what is noted outside of all projects, of this user on this machine.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const NAMES = ['HOME', 'LOCALAPPDATA'] as const;

/** Until it is disposed of, this process is at home in an empty folder, as on another computer. */
export function openTestHome(): Disposable & { readonly path: string } {
  const path = mkdtempSync(join(tmpdir(), 'fabrio-home-'));
  const former = NAMES.map((name) => [name, process.env[name]] as const);
  for (const name of NAMES) process.env[name] = path;
  return {
    path,
    [Symbol.dispose]() {
      for (const [name, value] of former) {
        if (value === undefined) delete process.env[name];
        else process.env[name] = value;
      }
      rmSync(path, { recursive: true });
    },
  };
}
