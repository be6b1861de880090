// The folder in which one generation works. A worker may name any file as its output: only a real one that lies in this
// folder counts.
import { lstatSync, type Stats } from 'node:fs';
import { lstat, mkdir, realpath, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isInside, isSamePath } from '../../files/contained-path.ts';
import { errorCode } from '../../files/error-code.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { realPathOf } from '../../files/path-facts.ts';

export const MAX_ADAPTER_OUTPUT_BYTES = 4 * 1024 ** 3;

const PARENT = '.adapter-runs';

export interface RunFolder {
  readonly path: string;
  /** As it was when the folder was made. */
  readonly realPath: string;
}

export async function createRunFolder(projectFolder: string, requestId: string): Promise<RunFolder> {
  const parent = join(projectFolder, PARENT);
  if (lstatSync(parent, { throwIfNoEntry: false })?.isSymbolicLink()) throw invalidFolder();
  await makeFolderIn(projectFolder, PARENT);
  if ((await realpath(parent)) !== join(await realpath(projectFolder), PARENT)) throw invalidFolder();
  const path = join(parent, requestId);
  await mkdir(path);
  return { path, realPath: await realpath(path) };
}

const invalidFolder = () => new Error('model_adapter_run_directory_invalid');

/** Only if it is still the one that was made. */
export async function removeRunFolder({ path, realPath }: RunFolder): Promise<void> {
  try {
    const isOwn =
      !(await lstat(path)).isSymbolicLink() &&
      (await realpath(path)) === realPath &&
      realPath === join(await realpath(dirname(path)), basename(path));
    if (isOwn) await rm(path, { recursive: true, force: true });
  } catch {
    // What can't be removed does no harm.
  }
}

/** Answers where the output really lies. */
export function checkedAdapterOutputPath(
  { path: folder, realPath: root }: RunFolder,
  reported: string,
): string {
  const output = resolve(reported);
  const found = statOf(output);
  if (!found.isFile() || found.size < 1 || found.size > MAX_ADAPTER_OUTPUT_BYTES) {
    throw new Error('model_adapter_output_invalid');
  }
  const isFolder = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory();
  if (!isFolder || realPathOf(folder) !== root) throw outside();
  const real = realPathOf(output);
  if (real === undefined || !isInside(root, real) || isSamePath(root, real)) throw outside();
  for (let current = dirname(output); realPathOf(current) !== root; current = dirname(current)) {
    if (lstatSync(current).isSymbolicLink()) throw new Error('model_adapter_output_invalid');
    if (dirname(current) === current) throw outside();
  }
  return real;
}

const outside = () => new Error('model_adapter_output_outside_run_directory');

function statOf(output: string): Stats {
  try {
    return lstatSync(output);
  } catch (error) {
    throw errorCode(error) === 'ENOENT' ? new Error('model_adapter_output_missing') : error;
  }
}
