// Names of helper processes, and where the files of a packaged one lie.
import { existsSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import { isInside } from '../files/contained-path.ts';

export type RuntimeKind = 'node-worker' | 'python-worker' | 'provider-bridge' | 'archive-helper';

export interface RuntimePlanRequest {
  name: string;
  kind: RuntimeKind;
  isPackaged: boolean;
  appPath: string;
  resourcesPath: string;
  /** By default the resources; a run that is not installed has everything in the application folder. */
  rootKind?: 'app' | 'resources';
  /** Relative paths by key. */
  entries: Readonly<Record<string, string>>;
  exists?: (path: string) => boolean;
}

export interface RuntimePlan {
  name: string;
  kind: RuntimeKind;
  packaged: boolean;
  root: string;
  entries: Record<string, { path: string; ready: boolean; error?: 'EXISTS_CHECK_FAILED' }>;
  ready: boolean;
  missing: string[];
}

/**
 * One to 64 characters, the first a letter or digit: 'a' passes, '-a' and a name of 65 do not.
 */
const RUNTIME_NAME = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,63}$/;
const RUNTIME_KINDS: readonly unknown[] = [
  'node-worker',
  'python-worker',
  'provider-bridge',
  'archive-helper',
] satisfies RuntimeKind[];

export function isRuntimeName(value: unknown): value is string {
  return typeof value === 'string' && RUNTIME_NAME.test(value);
}

/**
 * Invalid names, kinds and paths throw, whereas a file that is not there is only reported: its key
 * goes into missing and ready becomes false.
 */
export function planPackagedRuntime(request: RuntimePlanRequest): RuntimePlan {
  const { name, kind, isPackaged, rootKind = 'resources', exists = existsSync } = request;
  if (!isRuntimeName(name) || !RUNTIME_KINDS.includes(kind)) throw new Error('RUNTIME_PLAN_INVALID');
  if (rootKind !== 'app' && rootKind !== 'resources') throw new Error('RUNTIME_ROOT_INVALID');
  // Only a packaged run that did not ask for 'app' uses the resources.
  const root = resolve(isPackaged && rootKind === 'resources' ? request.resourcesPath : request.appPath);
  const entries = Object.fromEntries(
    Object.entries(request.entries).map(([key, path]) => [key, locate(root, path, exists)]),
  );
  const missing = Object.keys(entries).filter((key) => !entries[key]?.ready);
  return { name, kind, packaged: isPackaged, root, entries, ready: missing.length === 0, missing };
}

function locate(
  root: string,
  path: unknown,
  exists: (path: string) => boolean,
): RuntimePlan['entries'][string] {
  // An absolute path or a non-string becomes one empty part, which the check below refuses. A run
  // of separators counts as one, so 'a//b' gives 'a' and 'b'.
  const parts = typeof path === 'string' && !isAbsolute(path) ? path.split(/[/\\]+/) : [''];
  const target = resolve(root, ...parts);
  // The parts are checked as well as the result, since 'a/./b' would resolve inside the root and
  // still is not accepted.
  if (parts.some((part) => ['', '.', '..'].includes(part)) || !isInside(root, target)) {
    throw new Error('RUNTIME_ENTRY_PATH_INVALID');
  }
  // A check that throws makes this entry unready without failing the whole plan.
  try {
    return { path: target, ready: Boolean(exists(target)) };
  } catch {
    return { path: target, ready: false, error: 'EXISTS_CHECK_FAILED' };
  }
}
