// Where the user's settings of the managed ComfyUI lie: beside the projects, or where the environment says.
import { join } from 'node:path';
import { type JsonObject, listOf, textOf } from '../../config/contracts/json-values.ts';
import { isInside } from '../files/contained-path.ts';
import { type OwnValues, openOwnValues } from '../files/own-marks.ts';
import { realPathOf } from '../files/path-facts.ts';
import { readSettingsFile } from '../files/settings-file.ts';
import { startableRoot } from './managed-root.ts';

const MAX_LAUNCH_TOKENS = 64;

export function managedRootFile(projectsRoot: string): string {
  const named = process.env.QUILLION_COMFY_MANAGED_ROOT_FILE;
  return named || join(projectsRoot, '.quillion', 'comfyui-managed-root.json');
}

export function launchArgsFile(projectsRoot: string): string {
  const named = process.env.QUILLION_COMFY_LAUNCH_ARGS_FILE;
  return named || join(projectsRoot, '.quillion', 'comfyui-launch-args.json');
}

/** Empty when none is set here. Programs are started from it, and the file may have come with somebody else's projects. */
export function readManagedRoot(projectsRoot: string): string {
  const file = managedRootFile(projectsRoot);
  const root = rootIn(readable(file));
  const isOwn = ownRoots(file).has(root) && programsBeside(root).every(ownBeside(file).has);
  return isOwn ? root : '';
}

export function noteOwnRoot(projectsRoot: string): void {
  const file = managedRootFile(projectsRoot);
  const root = rootIn(readable(file));
  ownRoots(file).add(root);
  programsBeside(root).forEach(ownBeside(file).add);
}

/** Called first: what is set before anybody has kept marks counts as set here. */
export function markPresentSettings(projectsRoot: string): void {
  ownRoots(managedRootFile(projectsRoot));
  ownBeside(managedRootFile(projectsRoot));
  ownArgs(launchArgsFile(projectsRoot));
}

const ownRoots = (file: string): OwnValues =>
  openOwnValues('own-comfyui-root', file, () => [rootIn(readSettingsFile(file))]);

/**
 * A clone without a Python of its own is started with one that lies beside it, where people unpack other things: only with what was
 * there when its folder was chosen.
 */
const ownBeside = (file: string): OwnValues =>
  openOwnValues('own-comfyui-beside', file, () => programsBeside(rootIn(readSettingsFile(file))));

function programsBeside(configured: string): string[] {
  const [folder, root] = [configured, startableRoot(configured)].map(realPathOf);
  return folder && root && !isInside(folder, root) ? [root] : [];
}

function rootIn(setting: JsonObject = {}): string {
  const root = textOf(setting.root).trim();
  // No folder has such a name, and no program can be started with it in its environment.
  return root.includes('\0') ? '' : root;
}

/** The user's folder, else the one that the environment names; empty without either. */
export function configuredManagedRoot(projectsRoot: string): string {
  return startableRoot(readManagedRoot(projectsRoot) || process.env.QUILLION_COMFY_ROOT || '');
}

/** The saved arguments, one by one. They name folders with code as well: none that wasn't saved here. */
export function readLaunchTokens(projectsRoot: string): string[] {
  const file = launchArgsFile(projectsRoot);
  const tokens = tokensIn(readable(file));
  return ownArgs(file).has(tokens) ? tokens : [];
}

export function noteOwnLaunchArgs(projectsRoot: string): void {
  const file = launchArgsFile(projectsRoot);
  ownArgs(file).add(tokensIn(readable(file)));
}

const ownArgs = (file: string): OwnValues =>
  openOwnValues('own-comfyui-args', file, () => [tokensIn(readSettingsFile(file))]);

function tokensIn({ args }: JsonObject = {}): string[] {
  return listOf(args)
    .filter((entry) => typeof entry === 'string')
    .slice(0, MAX_LAUNCH_TOKENS);
}

/** The same as one text; empty when there are none. */
export function readLaunchArgs(projectsRoot: string): string {
  return readLaunchTokens(projectsRoot).join('\n');
}

/** A missing or damaged file reads as an empty one; the next write replaces it. */
function readable(file: string): JsonObject | undefined {
  try {
    return readSettingsFile(file);
  } catch {
    return undefined;
  }
}
