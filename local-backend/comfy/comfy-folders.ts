// Where things lie in a portable ComfyUI.
import { statSync } from 'node:fs';
import { join } from 'node:path';

export const embeddedPython = (root: string) => join(root, 'python_embeded', 'python.exe');
export const comfyCore = (root: string) => join(root, 'ComfyUI');
export const comfyEntry = (root: string) => join(comfyCore(root), 'main.py');

/** Follows links; a path that can't be looked at is none. */
export function isFile(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isFile() === true;
  } catch {
    return false;
  }
}

/** Whether a folder holds a ComfyUI that the application may start. */
export function isManagedRootReady(candidate: string | undefined): boolean {
  return Boolean(candidate) && isFile(embeddedPython(candidate!)) && isFile(comfyEntry(candidate!));
}
