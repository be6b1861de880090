// The user's settings for the ComfyUI that the application starts: its folder, and what it is started with.
import { mkdirSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import type {
  LaunchArgsChange,
  ManagedRootChange,
} from '../../../config/contracts/comfy/inference-connection.ts';
import { listOf, textOf } from '../../../config/contracts/json-values.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { whileMarked } from '../../processes/lock-markers.ts';
import {
  parseComfyLaunchArgs,
  readComfyLaunchFlagDeclarations,
  validateInstalledComfyLaunchArgs,
} from '../comfy-arguments.ts';
import { comfyCore, isManagedRootReady } from '../comfy-folders.ts';
import {
  configuredManagedRoot,
  launchArgsFile,
  managedRootFile,
  noteOwnLaunchArgs,
  noteOwnRoot,
  readLaunchTokens,
  readManagedRoot,
} from '../comfy-settings-files.ts';
import { managedComfyRootsNear, resolveManagedRoot, startableRoot } from '../managed-root.ts';
import { ownModelFolders } from '../own-model-folders.ts';

const MAX_TEXT = 4096;
const MAX_ROOT = 1024;

export interface LaunchArgs {
  args: string[];
  /** One argument a line; what the next write names as `expectedText`. */
  text: string;
}

export interface ManagedRootCandidate {
  root: string;
  source: 'saved-root' | 'environment' | 'model-directory';
}

/**
 * Reading and writing share one file per project. A write goes through five steps in order: length
 * check, comparison with what is saved, parsing, asking the installed ComfyUI, then a second
 * comparison and the save. A failure in any step before the save leaves the file as it was.
 */
export function createComfyLaunchArgsStore(projectsRoot: string) {
  const read = (): LaunchArgs => {
    const args = readLaunchTokens(projectsRoot);
    return { args, text: args.join('\n') };
  };

  async function write({ text, args, expectedText }: LaunchArgsChange): Promise<LaunchArgs> {
    // A string in `text` wins over `args`. A list is joined one argument a line, so both forms
    // meet the same length limit and the same parser.
    const given = typeof text === 'string' ? text : listOf(args).join('\n');
    if (given.length > MAX_TEXT) throw new Error('COMFY_LAUNCH_ARGS_TOO_LONG');
    // Leaving out `expectedText` skips the comparison and overwrites whatever is there. An empty
    // string is still compared: it matches when no arguments are saved.
    const isOutdated = () => expectedText !== undefined && read().text !== expectedText;
    if (isOutdated()) throw new Error('COMFY_LAUNCH_ARGS_CHANGED_RECHECK');
    const root = resolveManagedRoot(configuredManagedRoot(projectsRoot));
    const accepted = parseComfyLaunchArgs(given, readComfyLaunchFlagDeclarations(root && comfyCore(root)));
    await validateInstalledComfyLaunchArgs(root, accepted);
    // ComfyUI took its time to read them: somebody else may have saved meanwhile.
    const file = launchArgsFile(projectsRoot);
    mkdirSync(dirname(file), { recursive: true });
    return whileMarked(file, () => {
      // The callback has no await, so nothing else in this process runs between this check and the
      // write. If two writers both expect `--cpu` and the other saves first, this one throws
      // instead of undoing that save.
      if (isOutdated()) throw new Error('COMFY_LAUNCH_ARGS_CHANGED_RECHECK');
      writeSetting(file, { args: accepted });
      noteOwnLaunchArgs(projectsRoot);
      // The answer is read back from the file, so its `text` is the parsed arguments rather than
      // the user's wording. The next write has to name this one.
      return read();
    });
  }

  return Object.freeze({ readLaunchArgs: read, writeLaunchArgs: write });
}

/** The folders with the user's models are kept in the data root, which may be another one. */
export function createComfyManagedRootStore(projectsRoot: string, dataRoot = projectsRoot) {
  return Object.freeze({
    readManagedRoot: () => ({
      root: readManagedRoot(projectsRoot),
      candidates: discoverManagedRootCandidates(projectsRoot, dataRoot),
    }),
    writeManagedRoot({ root, mustStart }: ManagedRootChange) {
      const folder = textOf(root).trim();
      // Only an explicit `true` asks for a folder that can start. An empty folder passes even
      // then, which lets the user clear the setting.
      if (mustStart === true && folder !== '' && !isManagedRootReady(startableRoot(folder))) {
        throw new Error('COMFY_MANAGED_ROOT_INVALID');
      }
      return { root: writeManagedRoot(projectsRoot, folder) };
    },
  });
}

export function writeManagedRoot(projectsRoot: string, value: string): string {
  const root = value.trim();
  // Counted after trimming: 1024 characters are accepted, 1025 are refused before anything is
  // written.
  if (root.length > MAX_ROOT) throw new Error('COMFY_MANAGED_ROOT_TOO_LONG');
  writeSetting(managedRootFile(projectsRoot), { root });
  noteOwnRoot(projectsRoot);
  return readManagedRoot(projectsRoot);
}

/** Installations at places that the user named, or right above them. */
export function discoverManagedRootCandidates(
  projectsRoot: string,
  dataRoot: string,
  environment: NodeJS.ProcessEnv = process.env,
): ManagedRootCandidate[] {
  const places: [unknown, ManagedRootCandidate['source']][] = [
    [readManagedRoot(projectsRoot), 'saved-root'],
    [environment.QUILLION_COMFY_ROOT, 'environment'],
    ...ownModelFolders(dataRoot).map((root): [unknown, 'model-directory'] => [root, 'model-directory']),
  ];
  const found = new Map<string, ManagedRootCandidate['source']>();
  for (const [place, source] of places) {
    // An unset variable is no string, and an empty or relative path is not absolute; neither is
    // searched.
    if (typeof place !== 'string' || !isAbsolute(place)) continue;
    // Setting a root again keeps its first position but takes the later source. One found near
    // both the saved root and a model folder is listed early, as `model-directory`.
    for (const root of managedComfyRootsNear(place)) found.set(root, source);
  }
  return [...found].map(([root, source]) => ({ root, source }));
}

function writeSetting(file: string, value: object): void {
  mkdirSync(dirname(file), { recursive: true });
  // The whole content is replaced, never merged, so `value` must hold everything the file is to
  // keep.
  replaceFileSync(file, `${JSON.stringify(value, null, 2)}\n`);
}
