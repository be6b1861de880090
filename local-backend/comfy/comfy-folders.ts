// Where things lie in a portable ComfyUI.
import { join } from 'node:path';
import { isFile } from '../files/path-facts.ts';

export const embeddedPython = (root: string) => join(root, 'python_embeded', 'python.exe');
export const comfyCore = (root: string) => join(root, 'ComfyUI');
export const comfyEntry = (root: string) => join(comfyCore(root), 'main.py');

/** Whether a folder holds a ComfyUI that the application may start. */
export function isManagedRootReady(candidate: string | undefined): boolean {
  return Boolean(candidate) && isFile(embeddedPython(candidate!)) && isFile(comfyEntry(candidate!));
}
