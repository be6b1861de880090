// Where the programs of local models are looked for: the user's own choice first, then the managed ComfyUI, then what came
// with the application, then what the user has had fetched. Nothing is downloaded here.
import { isAbsolute, join, resolve } from 'node:path';
import { embeddedPython } from '../../comfy/comfy-folders.ts';
import { isFile } from '../../files/path-facts.ts';
import { featureModelDirectory } from '../../runtime/application-resources.ts';
import { createCaptionFonts } from '../timeline/caption-fonts.ts';

export interface WorkerFolders {
  readonly resourceRoot?: string;
  readonly workerRoot?: string;
  readonly modelRoot?: string;
  /** What was fetched for the user: programs, and their models. */
  readonly toolRoot?: string;
  /** Of the managed ComfyUI; empty without one. */
  getManagedRoot?(): string | undefined;
  readonly env?: NodeJS.ProcessEnv;
}

type Place = string | undefined;

const APPLICATION_ROOT = resolve(import.meta.dirname, '../../..');

export const firstFile = (places: readonly Place[]): string | undefined =>
  places.find((place): place is string => Boolean(place) && isFile(place!));

/** Nothing when there is no such folder to look in. */
export const within = (folder: Place, ...path: string[]): Place =>
  folder ? join(folder, ...path) : undefined;

export function managedRootOf({ getManagedRoot, env = process.env }: WorkerFolders): Place {
  return getManagedRoot?.() || env.QUILLION_COMFY_ROOT || undefined;
}

export const managedPython = (managedRoot: Place): Place =>
  firstFile([managedRoot && isAbsolute(managedRoot) ? embeddedPython(managedRoot) : undefined]);

/** One that has Chinese letters: the user's own choice, what Windows brings, or the face of the captions. */
export function findFont(
  variable: string,
  { resourceRoot, env = process.env }: WorkerFolders,
): string | undefined {
  return firstFile([
    env[variable],
    within(env.WINDIR || env.SystemRoot, 'Fonts', 'msyh.ttc'),
    createCaptionFonts(resourceRoot).defaultCaptionFontFile(),
  ]);
}

/** `script` is its path below the folder of all workers. */
export function findWorker(script: string, { workerRoot, resourceRoot }: WorkerFolders): string | undefined {
  return firstFile([
    within(workerRoot, script),
    within(resourceRoot, 'workers', script),
    join(APPLICATION_ROOT, 'workers', script),
  ]);
}

/** `more` are places that only models of this kind have. */
export function findModel(
  { variable, category, fileName }: { variable?: string; category: string; fileName: string },
  folders: WorkerFolders,
  more: readonly Place[] = [],
): string | undefined {
  const { modelRoot, toolRoot, env = process.env } = folders;
  return firstFile([
    variable && env[variable],
    within(featureModelDirectory(category, env), fileName),
    within(modelRoot, category, fileName),
    within(managedRootOf(folders), 'ComfyUI', 'models', category, fileName),
    ...more,
    within(toolRoot, 'models', category, fileName),
  ]);
}
