// Where the user's settings of the managed ComfyUI lie, beside the projects.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isNonEmptyText, listOf, objectOf } from '../../config/contracts/json-values.ts';

export function managedRootFile(projectsRoot: string): string {
  return join(projectsRoot, '.quillion', 'comfyui-managed-root.json');
}

export function launchArgsFile(projectsRoot: string): string {
  return join(projectsRoot, '.quillion', 'comfyui-launch-args.json');
}

/** Empty when none is set. */
export function readManagedRoot(projectsRoot: string): string {
  try {
    const { root } = objectOf(JSON.parse(readFileSync(managedRootFile(projectsRoot), 'utf8')));
    return typeof root === 'string' ? root.trim() : '';
  } catch {
    return '';
  }
}

/** The saved arguments as one text; empty when there are none. */
export function readLaunchArgs(projectsRoot: string): string {
  try {
    const { args } = objectOf(JSON.parse(readFileSync(launchArgsFile(projectsRoot), 'utf8')));
    return listOf(args).filter(isNonEmptyText).join('\n');
  } catch {
    return '';
  }
}
