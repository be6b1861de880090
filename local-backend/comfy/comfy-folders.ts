// Where things lie in a portable ComfyUI, and in a clone that has an environment of its own.
import { join } from 'node:path';
import { isFile } from '../files/path-facts.ts';

const ENVIRONMENTS = ['venv', '.venv'].flatMap((folder) => [
  join(folder, 'bin', 'python'),
  join(folder, 'Scripts', 'python.exe'),
]);

/** A clone holds everything itself. */
const isClone = (root: string): boolean =>
  isFile(join(root, 'main.py')) && isFile(join(root, 'comfy', 'cli_args.py'));

export function embeddedPython(root: string): string {
  const own = isClone(root) ? ENVIRONMENTS.map((file) => join(root, file)) : [];
  return own.find(isFile) ?? join(root, 'python_embeded', 'python.exe');
}
export const comfyCore = (root: string): string => (isClone(root) ? root : join(root, 'ComfyUI'));
export const comfyEntry = (root: string) => join(comfyCore(root), 'main.py');

/** Whether a folder holds a ComfyUI that the application may start. */
export function isManagedRootReady(candidate: string | undefined): boolean {
  return Boolean(candidate) && isFile(embeddedPython(candidate!)) && isFile(comfyEntry(candidate!));
}
