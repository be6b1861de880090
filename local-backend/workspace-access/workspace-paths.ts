// Where the paths lead that an agent names, and whether it may go there. A path is judged as it stands on the disk, and again
// after every wait: what was harmless a moment ago may be a link by now.
import { type Stats, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { leadsUp } from '../../config/contracts/agents/verification-command.ts';
import { failure, finding } from '../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../config/contracts/identifiers.ts';
import { isText } from '../../config/contracts/json-values.ts';
import {
  comparablePath,
  isInside,
  isOnOtherServer,
  isSamePath,
  passesLink,
} from '../files/contained-path.ts';
import { errorCode } from '../files/error-code.ts';
import { realPathOf } from '../files/path-facts.ts';
import type { ReadPolicy } from './authorization-policy.ts';

export interface WorkspacePlaces {
  dataRoot: string;
  /** Each project has a folder of its id here. */
  projectsRoot: string;
  /** Can only be read. */
  comfyRoot?: string;
  /** Files and folders that decide what an agent may do. */
  guarded?: readonly string[];
  /** Closed to agents for reading, too, but for the projects and the ComfyUI that lie in one. */
  protectedRoots?: readonly string[];
}

/** What one request works on. */
export interface WorkspaceScope {
  readonly root: string;
  readonly projectId?: string;
}

export interface WorkspaceTarget {
  /** The folder that lets it in. */
  readonly root: string;
  readonly path: string;
  /** In the form in which it was asked for. */
  readonly shown: string;
}

export interface TargetUse {
  writable?: boolean;
  /** "project" or "comfy". */
  root?: unknown;
  /** Whether the empty path stands for the root itself. */
  allowRoot?: boolean;
}

export type WorkspacePaths = ReturnType<typeof createWorkspacePaths>;

/**
 * What the store keeps of a project, by itself and with what lies beside it for a moment. It clears some of these places by itself:
 * whatever is moved there would be deleted without a question.
 */
const OWN_PROJECT_FILE =
  /^(?:project\.(?:sqlite|json)|goals\.json)|^(?:canvases|sessions|backups|staging|\.recovery|\.migration|\.locks)$/i;
/** Unfinished imports and films, and locks: by the folder of a project in which they lie. */
const UNFINISHED: Readonly<Record<string, RegExp>> = { assets: /^\.import-/i, exports: /^\./ };
const OWN_FOLDERS = ['.quillion', '.locks', '_archives', '_browser-import-staging'];
const DEVICE_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?:\.|$)/i;
/** By it Windows finds a file of another name, perhaps one that is closed. */
const SHORT_NAME = /^[^.]{1,6}~\d{1,6}(?:\.[^.]{1,3})?$/;

export const refusedFor = (code: string, reason: string) => failure(code, { reason: finding(reason) });

export function createWorkspacePaths(places: WorkspacePlaces, readPolicy: () => ReadPolicy) {
  const { comfyRoot } = places;
  const byAnyName = (given: readonly string[] = []) => given.flatMap((path) => [path, realSpelling(path)]);
  const [guarded, protectedRoots] = [byAnyName(places.guarded), byAnyName(places.protectedRoots)];
  const [dataRoot, projectsRoot] = [resolve(places.dataRoot), resolve(places.projectsRoot)];

  const isWorkWithin = (root: string, path: string) =>
    [dataRoot, projectsRoot, comfyRoot].some((own) => own && isInside(root, own) && isInside(own, path));
  const isProtected = (path: string) =>
    protectedRoots.some((root) => isInside(root, path) && !isWorkWithin(root, path));

  function scopeOf(projectId: unknown): WorkspaceScope {
    if (projectId === undefined || projectId === null) return { root: dataRoot };
    if (!isText(projectId) || !PROJECT_ID.test(projectId)) throw failure('WORKSPACE_PROJECT_INVALID');
    const root = join(projectsRoot, projectId);
    requireOpen(root);
    requireNoLink(projectsRoot, root);
    statOf(root, 'directory');
    return { root, projectId };
  }

  function requireOpen(path: string): void {
    if (isProtected(path)) throw refusedFor('WORKSPACE_PATH_PROTECTED', 'workspace_place_protected');
  }

  function target(scope: WorkspaceScope, given: unknown, use: TargetUse = {}): WorkspaceTarget {
    const path = String(given ?? '').trim();
    const isWhole = isAbsolute(path);
    const found = isWhole ? absoluteTarget(path) : relativeTarget(scope, path, use);
    if (use.writable) requireWritable(scope, found.path);
    requireOpen(found.path);
    // A folder that was allowed must not lead into another tree either.
    if (isWhole) requireNoLink(parse(found.root).root, resolve(path));
    else requireNoLink(found.root, found.path);
    return found;
  }

  function relativeTarget(
    { root: projectRoot }: WorkspaceScope,
    path: string,
    { writable, root: name = 'project', allowRoot }: TargetUse,
  ): WorkspaceTarget {
    // On other systems, too: what was written for Windows means no place here.
    if ((path === '' && !allowRoot) || leadsUp(path)) {
      throw refusedFor('WORKSPACE_PATH_INVALID', 'workspace_path_relative');
    }
    if (process.platform === 'win32' && path.split(/[\\/]/).some((segment) => SHORT_NAME.test(segment))) {
      throw refusedFor('WORKSPACE_PATH_INVALID', 'workspace_path_windows');
    }
    if (name !== 'project' && name !== 'comfy') throw failure('WORKSPACE_ROOT_INVALID');
    if (name === 'comfy' && comfyRoot === undefined) throw failure('WORKSPACE_ROOT_UNAVAILABLE');
    if (name === 'comfy' && writable) throw failure('WORKSPACE_ROOT_READ_ONLY');
    const root = name === 'comfy' ? resolve(comfyRoot!) : projectRoot;
    const found = resolve(root, path);
    if (!isInside(root, found)) throw refusedFor('WORKSPACE_PATH_INVALID', 'workspace_path_outside');
    return { root, path: found, shown: shownFrom(root, found) };
  }

  function absoluteTarget(given: string): WorkspaceTarget {
    const path = resolve(given);
    const { fullAccess, authorizedRoots } = readPolicy();
    const root =
      authorizedRoots.find((allowed) => isInside(allowed, path)) ??
      (fullAccess && !isOnOtherServer(given, [dataRoot, projectsRoot]) ? parse(path).root : undefined);
    if (root === undefined) throw failure('WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED');
    return { root, path: inOwnSpelling(path), shown: path };
  }

  /** Our folders may be reached by other names than ours: through a link, or in letters of another size. */
  function inOwnSpelling(path: string): string {
    const real = realSpelling(path);
    const own = [projectsRoot, dataRoot].find((root) => isInside(realSpelling(root), real));
    return own === undefined ? real : join(own, relative(realSpelling(own), real));
  }

  /** Whether a path belongs to the store or to one of the services, or is a whole project. */
  function isOwnStorage(path: string, includeDescendants: boolean): boolean {
    const segmentsFrom = (root: string) => (isInside(root, path) ? relative(root, path).split(sep) : []);
    const [project = '', file = '', name = ''] = segmentsFrom(projectsRoot);
    if (project !== '') {
      const isWhole = file === '' && includeDescendants && PROJECT_ID.test(project);
      const isOfAll = project.startsWith('.') || OWN_FOLDERS.includes(project.toLowerCase());
      const isUnfinished = UNFINISHED[file.toLowerCase()]?.test(name) === true;
      return isWhole || isOfAll || isUnfinished || OWN_PROJECT_FILE.test(file);
    }
    return OWN_FOLDERS.includes((segmentsFrom(dataRoot)[0] ?? '').toLowerCase());
  }

  function requireWritable({ root }: WorkspaceScope, path: string, includeDescendants = false): void {
    const segments = path.slice(parse(path).root.length).split(sep);
    if (process.platform === 'win32' && segments.some(isUnwritableOnWindows)) {
      throw refusedFor('WORKSPACE_PATH_INVALID', 'workspace_path_windows');
    }
    const blocked = [
      ...[dataRoot, root].map((folder) => join(folder, 'node_modules')),
      ...guarded,
      ...[dataRoot, projectsRoot].flatMap((folder) => OWN_FOLDERS.map((name) => join(folder, name))),
    ];
    const isBlocked =
      segments.some((segment) => segment.toLowerCase() === '.git') ||
      isOwnStorage(path, includeDescendants) ||
      guarded.some((place) => isInside(comparablePath(place), comparablePath(path))) ||
      [dataRoot, root].some((folder) => isInside(join(folder, 'node_modules'), path));
    const holdsBlocked =
      includeDescendants && [...blocked, projectsRoot].some((place) => isInside(path, place));
    if (isBlocked || holdsBlocked) throw failure('WORKSPACE_PATH_WRITE_FORBIDDEN');
  }

  return Object.freeze({
    dataRoot,
    scopeOf,
    target,
    requireWritable,
    isProtected,
    isOwnStorage: (path: string) => isOwnStorage(path, false),
    holdsProtected: (path: string) => protectedRoots.some((root) => isInside(path, root)),
    /** Whether it is, or holds, a folder that everything else lies in. */
    holdsRoot: ({ root }: WorkspaceScope, path: string): boolean =>
      [dataRoot, projectsRoot, root, comfyRoot].some((known) => known !== undefined && isInside(path, known)),
    /** The project that a path belongs to, whichever was asked for. */
    ownerOf({ projectId }: WorkspaceScope, path: string): string | undefined {
      const first = isInside(projectsRoot, path) ? relative(projectsRoot, path).split(sep)[0] : '';
      const owner = first || projectId;
      return owner !== undefined && PROJECT_ID.test(owner) ? owner : undefined;
    },
  });
}

export const shownFrom = (root: string, path: string): string => relative(root, path).split(sep).join('/');

/** As the disk has it, as far as it is there. */
function realSpelling(path: string): string {
  const folder = dirname(path);
  return realPathOf(path) ?? (folder === path ? path : join(realSpelling(folder), basename(path)));
}

function requireNoLink(root: string, path: string): void {
  if (!isSamePath(root, path) && passesLink(root, path)) throw failure('WORKSPACE_SYMLINK_FORBIDDEN');
}

const isUnwritableOnWindows = (segment: string): boolean =>
  /[. ]$|[:<>"|?*]/.test(segment) || DEVICE_NAME.test(segment);

export function statOf(path: string, expected?: 'file' | 'directory'): Stats {
  let found: Stats;
  try {
    found = statSync(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') throw failure('WORKSPACE_PATH_NOT_FOUND');
    if (errorCode(error) === 'ENOTDIR') {
      throw refusedFor('WORKSPACE_PATH_NOT_DIRECTORY', 'workspace_path_through_file');
    }
    throw error;
  }
  if (expected === 'file' && !found.isFile()) throw failure('WORKSPACE_PATH_NOT_FILE');
  if (expected === 'directory' && !found.isDirectory()) {
    throw refusedFor('WORKSPACE_PATH_NOT_DIRECTORY', 'workspace_path_no_folder');
  }
  return found;
}
