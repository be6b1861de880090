// Which workflows came as a file, from wherever. What they run as code, their user has not written: he reads it first.
import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256 } from '../files/catalog-files.ts';
import { ownMarks } from '../files/own-marks.ts';

/** By the digests of their files. */
export const importedWorkflows = ownMarks('imported-workflows');

/** The digests of the workflow that lies at a path, or of all below it. */
export function workflowsAt(path: string): string[] {
  try {
    const found = lstatSync(path);
    if (found.isDirectory()) return readdirSync(path).flatMap((name) => workflowsAt(join(path, name)));
    return found.isFile() && /\.json$/i.test(path) ? [sha256(readFileSync(path))] : [];
  } catch {
    // What can't be read can't run either.
    return [];
  }
}

/** An agent has written this, or put it there: its user's own workflows may lie in the same folder. */
export const noteWorkflowsOfAgent = (path: string): void => workflowsAt(path).forEach(importedWorkflows.add);
