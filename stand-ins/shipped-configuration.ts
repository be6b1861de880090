// For an installation of a test's own: the configuration that ships, to be changed at will.
import { cpSync } from 'node:fs';
import { join, resolve } from 'node:path';

const SHIPPED = resolve(import.meta.dirname, '../config');

/** Answers the folder of the copy, below the one for `QUILLION_RESOURCE_ROOT`. */
export function copyShippedConfiguration(root: string): string {
  const folder = join(root, 'config');
  const isCode = (path: string) => path.endsWith('contracts') || path.endsWith('canvas-model');
  cpSync(SHIPPED, folder, { recursive: true, filter: (path) => !isCode(path) });
  return folder;
}
