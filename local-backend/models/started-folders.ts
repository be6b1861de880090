// Folders of which Fabrio starts programs by itself. Whoever writes there has his code run without a question, so he asks before.
import { dirname, join } from 'node:path';
import { isInside } from '../files/contained-path.ts';
import { isFile } from '../files/path-facts.ts';
import { COSYVOICE_MARKS } from './voices/find-runtime.ts';
import { RVC_MODULES } from './voices/rvc-runtime.ts';

const MARKS = [
  ...['pyvenv.cfg', 'python.exe', 'conda-meta/history'],
  ...['ComfyUI/main.py', 'comfy/cli_args.py'],
  ...COSYVOICE_MARKS,
  ...RVC_MODULES,
];

/** Also where a file, or a folder that is moved there, would make it one. */
export function liesInStartedFolder(path: string): boolean {
  for (let folder = dirname(path); ; folder = dirname(folder)) {
    const marks = MARKS.map((name) => join(folder, name));
    if (marks.some((mark) => isInside(path, mark) || isFile(mark))) return true;
    if (dirname(folder) === folder) return false;
  }
}
