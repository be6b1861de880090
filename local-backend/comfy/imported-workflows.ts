// Which workflows came as a file, from wherever. What they run as code, their user has not written: he reads it first.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256 } from '../files/catalog-files.ts';
import { ownMarks } from '../files/own-marks.ts';
import { isFile, isFolder } from '../files/path-facts.ts';

/** By the digests of their files. */
export const importedWorkflows = ownMarks('imported-workflows');

/** An agent has written this, or put it there: its user's own workflows may lie in the same folder. */
export function noteWorkflowsOfAgent(path: string): void {
  const names = isFolder(path) ? readdirSync(path, { recursive: true, encoding: 'utf8' }) : [''];
  for (const file of names.map((name) => join(path, name))) {
    if (!/\.json$/i.test(file) || !isFile(file)) continue;
    try {
      importedWorkflows.add(sha256(readFileSync(file)));
    } catch {
      // What can't be read can't run either.
    }
  }
}
