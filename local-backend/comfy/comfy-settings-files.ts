// Where the user's settings of the managed ComfyUI lie: beside the projects, or where the environment says.
import { hash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type JsonObject, listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { type OwnMarks, openOwnMarks } from '../files/own-marks.ts';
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
  const root = rootIn(file);
  return ownRoots(file).has(markOf(root)) ? root : '';
}

export function noteOwnRoot(projectsRoot: string): void {
  const file = managedRootFile(projectsRoot);
  ownRoots(file).add(markOf(rootIn(file)));
}

/** Called first: the one that is set before anybody has kept marks counts as set here. */
export const markPresentRoot = (projectsRoot: string): void => void ownRoots(managedRootFile(projectsRoot));

const ownRoots = (file: string): OwnMarks => openOwnMarks('own-comfyui', file, () => [markOf(rootIn(file))]);
const markOf = (root: string): string => hash('sha256', root);

function rootIn(file: string): string {
  const root = textOf(settingIn(file).root).trim();
  // No folder has such a name, and no program can be started with it in its environment.
  return root.includes('\0') ? '' : root;
}

/** The user's folder, else the one that the environment names; empty without either. */
export function configuredManagedRoot(projectsRoot: string): string {
  return startableRoot(readManagedRoot(projectsRoot) || process.env.QUILLION_COMFY_ROOT || '');
}

/** The saved arguments, one by one. */
export function readLaunchTokens(projectsRoot: string): string[] {
  const { args } = settingIn(launchArgsFile(projectsRoot));
  return listOf(args)
    .filter((entry) => typeof entry === 'string')
    .slice(0, MAX_LAUNCH_TOKENS);
}

/** The same as one text; empty when there are none. */
export function readLaunchArgs(projectsRoot: string): string {
  return readLaunchTokens(projectsRoot).join('\n');
}

/** A missing or damaged file reads as an empty one; the next write replaces it. */
function settingIn(file: string): JsonObject {
  try {
    return objectOf(JSON.parse(readFileSync(file, 'utf8')));
  } catch {
    return {};
  }
}
