/*
 * Finds the ComfyUI folder that the application may start. It never searches the disk: it looks where the user, the
 * environment or a model package say, and in the few folders above a model.
 */
import { realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { hasOnly, isNonBlank, isNonEmptyText } from '../../config/contracts/json-values.ts';
import { isManagedRootReady } from './comfy-folders.ts';
import {
  DESCRIPTOR_SCHEMA,
  invalidDescriptor,
  readDescriptor,
  readManagedRuntimeProfile,
} from './runtime-profile.ts';

const WRAPPED = 'ComfyUI_windows_portable';
const CORE = 'ComfyUI';
/** A weight in "ComfyUI/models/loras/x" finds its ComfyUI. */
const MAX_FOLDERS = 5;
const MAX_PACKAGE_FILES = 16;

/** Where a configured folder leads; callers test the answer with `isManagedRootReady`. */
export function resolveManagedRoot(configured: unknown): string | undefined {
  if (!isNonBlank(configured)) return undefined;
  const folder = resolve(configured);
  // Many name the folder "ComfyUI" itself: what it is started with lies beside it.
  const beside = basename(folder) === CORE ? [dirname(folder)] : [];
  const found = [folder, join(folder, WRAPPED), ...beside].find(isUsableRoot);
  if (found) return realpathSync(found);
  const descriptor = readDescriptor(folder);
  if (!descriptor) return folder;
  const { $schema, managedRoot } = descriptor;
  const isValid =
    $schema === DESCRIPTOR_SCHEMA &&
    hasOnly(descriptor, ['$schema', 'managedRoot']) &&
    isNonEmptyText(managedRoot) &&
    isAbsolute(managedRoot) &&
    isOnThisMachine(managedRoot) &&
    isManagedRootReady(managedRoot);
  if (!isValid) throw invalidDescriptor();
  return realpathSync(managedRoot);
}

/** From where a configured ComfyUI is started. What leads to none stays: whoever starts it says what is wrong. */
export function startableRoot(configured: string): string {
  try {
    const root = resolveManagedRoot(configured);
    return root && isManagedRootReady(root) ? root : configured;
  } catch {
    return configured;
  }
}

function isUsableRoot(folder: string): boolean {
  try {
    if (!isManagedRootReady(folder)) return false;
    readManagedRuntimeProfile(folder);
    return true;
  } catch {
    return false;
  }
}

/** A package that came from elsewhere must not have a program started from a network share. */
function isOnThisMachine(path: string): boolean {
  const isShare = (text: string) => /^[\\/]{2}/.test(text);
  if (isShare(path)) return false;
  try {
    return !isShare(realpathSync.native(path));
  } catch {
    return false;
  }
}

/** Of the folder and the few above it, the nearest first. */
export function managedComfyRootsNear(directory: unknown, { strict = false } = {}): string[] {
  if (!isNonEmptyText(directory) || !isAbsolute(directory)) return [];
  const roots = new Set<string>();
  let folder = resolve(directory);
  for (let step = 0; step < MAX_FOLDERS; step += 1) {
    try {
      const root = resolveManagedRoot(folder);
      if (root && isManagedRootReady(root)) roots.add(root);
    } catch (error) {
      if (strict) throw error;
    }
    if (dirname(folder) === folder) break;
    folder = dirname(folder);
  }
  return [...roots];
}

/** The one ComfyUI that serves all files of a model package. */
export function modelPackageComfyRoot(files: unknown): string {
  const isPath = (file: unknown): file is string => isNonEmptyText(file) && isAbsolute(file);
  const isValid = Array.isArray(files) && files.length > 0 && files.length <= MAX_PACKAGE_FILES;
  if (!isValid || !files.every(isPath)) throw new Error('MODEL_PACKAGE_COMFY_FILES_INVALID');
  const found = files.map((file) => managedComfyRootsNear(dirname(file), { strict: true })[0]);
  const roots = new Set(found.filter((root) => root !== undefined));
  if (roots.size > 1) throw new Error('MODEL_PACKAGE_COMFY_RUNTIME_AMBIGUOUS');
  const [root] = roots;
  if (!root || found.includes(undefined)) throw new Error('MODEL_PACKAGE_COMFY_RUNTIME_MISSING');
  return root;
}

export function defaultComfyCandidates(environment: NodeJS.ProcessEnv = process.env): string[] {
  return [environment.QUILLION_COMFY_ROOT].filter(isNonEmptyText);
}

export function discoverComfyRoot(candidates: string[] = defaultComfyCandidates()): string | undefined {
  // A broken place behind the first good one is nobody's trouble.
  for (const candidate of candidates) {
    const root = resolveManagedRoot(candidate);
    if (isManagedRootReady(root)) return root;
  }
  return undefined;
}
