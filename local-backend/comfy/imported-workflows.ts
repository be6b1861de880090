// Which workflows came as a file, from wherever. What they run as code, their user has not written: he reads it first.
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { sha256 } from '../files/catalog-files.ts';
import { ownMarks } from '../files/own-marks.ts';

/** By the digests of their files. */
export const importedWorkflows = ownMarks('imported-workflows');

/** An agent has written this, or put it there: its user's own workflows may lie in the same folder. */
export function noteWorkflowsOfAgent(path: string): void {
  const isFolder = statSync(path).isDirectory();
  const names = isFolder ? readdirSync(path, { recursive: true, encoding: 'utf8' }) : [''];
  for (const file of names.map((name) => join(path, name))) {
    if (/\.json$/i.test(file) && statSync(file).isFile()) importedWorkflows.add(sha256(readFileSync(file)));
  }
}
