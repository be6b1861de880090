// What the user said of workflows: which ones agents may use, their titles, and further folders.

import { readFile } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { isObject, objectOf, parsedJson } from '../../../../config/contracts/json-values.ts';
import { atomicJson } from '../../../files/atomic-file.ts';
import { errorCode } from '../../../files/error-code.ts';

export interface WorkflowCatalogState {
  disabled: string[];
  metadata: Record<string, { title?: unknown; description?: unknown }>;
  directories: string[];
}

/**
 * Makes new arrays and objects on each call, so that a caller who changes one state doesn't change
 * another.
 */
export const emptyState = (): WorkflowCatalogState => ({ disabled: [], metadata: {}, directories: [] });

/** Nothing for a file that can't be understood: no workflow is open to agents then. */
export async function readCatalogState(file: string): Promise<WorkflowCatalogState | undefined> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch (error) {
    // A missing file means that nothing was set yet, so nothing is disabled. Any other failure
    // might hide a list of disabled workflows, and mustn't look like an empty one.
    return errorCode(error) === 'ENOENT' ? emptyState() : undefined;
  }
  const { disabled, metadata, directories } = objectOf(parsedJson(text));
  // One bad id voids the whole state, since skipping it could open a disabled workflow to agents.
  // Bad metadata or folders merely fall away.
  if (!Array.isArray(disabled) || !disabled.every((id) => typeof id === 'string')) return undefined;
  const isFolder = (path: unknown) => typeof path === 'string' && isAbsolute(path);
  return {
    disabled,
    metadata: isObject(metadata) ? (metadata as WorkflowCatalogState['metadata']) : {},
    directories: Array.isArray(directories) ? directories.filter(isFolder) : [],
  };
}

export async function writeCatalogState(
  file: string,
  { disabled, metadata, directories }: WorkflowCatalogState,
): Promise<void> {
  // Resolved before duplicates go, so "/a/b" and "/a/x/../b" become one entry. Sorting makes the
  // file independent of the order of additions.
  const folders = [...new Set(directories.map((path) => resolve(path)))].sort();
  await atomicJson(file, { disabled: [...new Set(disabled)].sort(), metadata, directories: folders });
}
