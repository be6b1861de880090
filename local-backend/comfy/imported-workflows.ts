// Which workflows came as a file, from wherever. What they run as code, their user has not written: he reads it first.
import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256 } from '../files/catalog-files.ts';
import { ownMarks } from '../files/own-marks.ts';

/** By the digests of their files. */
export const importedWorkflows = ownMarks('imported-workflows');

/** An agent has written this, or put it there: its user's own workflows may lie in the same folder. */
export function noteWorkflowsOfAgent(path: string): void {
  try {
    const found = lstatSync(path);
    if (found.isDirectory()) for (const name of readdirSync(path)) noteWorkflowsOfAgent(join(path, name));
    else if (found.isFile() && /\.json$/i.test(path)) importedWorkflows.add(sha256(readFileSync(path)));
  } catch {
    // What can't be read can't run either.
  }
}
