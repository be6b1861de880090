// Finds the Python installations of this machine that already have what a model worker needs. It looks into the folders
// that the user named and those right beside them, and starts nothing.
import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { comparablePath, isInside, isSamePath } from '../../files/contained-path.ts';
import { isFile, isFolder } from '../../files/path-facts.ts';
import { withSlashes } from '../../files/with-slashes.ts';
import { configuredPackageDirectories, namesIn } from './package-folders.ts';

/**
 * Applies separately to the package folders of one walk, to the interpreters met on all walks
 * together, and to the executables examined afterwards. The list of candidates itself may grow
 * longer.
 */
const MAX_FOUND = 32;
/**
 * The root is depth 0 and folders down to depth 3 are read, so
 * `.venv/lib/python3.12/site-packages` is still found from the folder that holds `.venv`.
 */
const MAX_DEPTH = 4;
const ALWAYS_TRACKED = [
  'onnxruntime',
  'diffusers',
  'transformers',
  'torch',
  'safetensors',
  'tsr',
  'numpy',
  'kokoro_onnx',
  'qwen_tts',
];
/**
 * Names are lowercased before they are looked up here, so an entry with a capital would never
 * match.
 */
const SKIPPED = new Set([
  'node_modules',
  '.git',
  'models',
  'custom_nodes',
  'output',
  'input',
  'temp',
  '__pycache__',
  'docs',
  'tests',
]);
/**
 * Matches `python`, `python3.12` and `python.exe`, but not `pythonw.exe` or `python3-config`.
 */
const INTERPRETER = /^python(?:\d+(?:\.\d+)*)?(?:\.exe)?$/i;
const RUNTIME_FOLDERS = ['runtimes', 'Fabrio-runtimes', '.venv', 'venv', 'python', 'python_embeded'];

export interface RuntimeCandidate {
  executable: string;
  sitePackages: string;
  packages: string[];
  source: 'managed-comfyui' | 'configured-root';
  /**
   * Set only when the interpreter itself was examined; a candidate known just from its package
   * folder lacks it.
   */
  packageDirectories?: string[];
}

export interface RuntimeCandidates {
  candidates: RuntimeCandidate[];
  searched: string[];
  trackedPackages: string[];
}

export interface RuntimeSearch {
  searchRoots?: readonly unknown[];
  managedRoot?: string | undefined;
  resourceRoot?: string | undefined;
  runtimeExecutables?: readonly unknown[];
  /** Model folders are large, and rarely hold an interpreter themselves. */
  searchInsideModelRoots?: boolean;
  /** What lies in a model folder or beside one may have come with somebody's model: only what its user works with is told then. */
  isKnown?(executable: string): boolean;
  /** Packages that the speech families need. */
  neededPackages?: readonly string[];
}

/**
 * Works in two passes. The walks first lead from package folders to an interpreter; then the
 * interpreters, both given and met on the way, lead to their package folders. Both passes meet in
 * one candidate per executable path, and what may not be told is dropped at the end.
 */
export function discoverRuntimeCandidates(search: RuntimeSearch): RuntimeCandidates {
  const {
    searchRoots = [],
    managedRoot,
    resourceRoot,
    runtimeExecutables = [],
    neededPackages = [],
  } = search;
  const tracked = [...new Set([...ALWAYS_TRACKED, ...neededPackages])];
  const candidates: RuntimeCandidate[] = [];
  const interpreters: string[] = [];
  const roots = rootsToWalk(
    [...searchRoots],
    [managedRoot, resourceRoot],
    search.searchInsideModelRoots !== false,
  );

  const known = (executable: string) =>
    candidates.find((candidate) => isSamePath(candidate.executable, executable));
  for (const root of roots) {
    const found = walk(root, interpreters);
    const isManaged = isNonBlank(managedRoot) && isSamePath(managedRoot, root);
    for (const folder of found) {
      const executable = interpreterOf(folder);
      // Several package folders can lead to the same interpreter; the first one with a tracked
      // package makes the candidate.
      if (!executable || known(executable)) continue;
      const packages = packagesIn(folder, tracked);
      if (!packages.length) continue;
      const source = isManaged ? 'managed-comfyui' : 'configured-root';
      candidates.push({ executable, sitePackages: withSlashes(folder), packages, source });
    }
  }

  // Executables that the caller gave come first, so the cap cuts off those met by walking. The set
  // removes only identical texts; other spellings of a path are merged by `known` below.
  for (const given of [...new Set([...runtimeExecutables, ...interpreters])].slice(0, MAX_FOUND)) {
    if (typeof given !== 'string' || !isAbsolute(given) || !INTERPRETER.test(basename(given))) continue;
    if (!existsSync(given)) continue;
    // Only folders with a tracked package remain, which is why `folders[0]` exists once the empty
    // case is skipped.
    const folders = configuredPackageDirectories(given).filter(
      (folder) => packagesIn(folder, tracked).length,
    );
    if (!folders.length) continue;
    const executable = resolve(given);
    let candidate = known(executable);
    if (!candidate) {
      candidate = {
        executable,
        sitePackages: withSlashes(folders[0]!),
        packages: [],
        source: 'configured-root',
      };
      candidates.push(candidate);
    }
    const present = new Set([
      ...candidate.packages,
      ...folders.flatMap((folder) => packagesIn(folder, tracked)),
    ]);
    // Filtering the tracked names, rather than listing the set, keeps their order the same for
    // every candidate and drops duplicates from several folders.
    candidate.packages = tracked.filter((name) => present.has(name));
    candidate.packageDirectories = folders.map(withSlashes);
  }
  const { isKnown = () => true } = search;
  // An executable that the caller named, or one inside the managed or resource root, is told even
  // when `isKnown` denies it.
  const isOwn = (executable: string) =>
    runtimeExecutables.some((given) => isNonBlank(given) && isSamePath(given, executable)) ||
    [managedRoot, resourceRoot].some((root) => isNonBlank(root) && isInside(root, executable));
  const told = candidates.filter(({ executable }) => isKnown(executable) || isOwn(executable));
  return { candidates: told, searched: roots.map(withSlashes), trackedPackages: tracked };
}

function rootsToWalk(
  searchRoots: readonly unknown[],
  ownRoots: readonly unknown[],
  insideModelRoots: boolean,
): string[] {
  const selected = [...searchRoots, ...ownRoots].filter(isNonBlank).filter((root) => existsSync(root));
  // Without the search roots, their neighbours are still looked at below, since `beside` starts
  // from `selected`.
  const walked = insideModelRoots ? selected : ownRoots.filter(isNonBlank);
  // For `/a/b/c` the runtime folder names are tried in `/a/b/c`, `/a/b` and `/a`.
  const beside = selected
    .flatMap((root) => [root, dirname(resolve(root)), dirname(dirname(resolve(root)))])
    .flatMap((folder) => RUNTIME_FOLDERS.map((name) => join(folder, name)))
    .filter(isFolder);
  // Keyed by comparable path, so a folder that is both a root and a neighbour is walked once.
  return [...new Map([...walked, ...beside].map((root) => [comparablePath(root), resolve(root)])).values()];
}

/** The package folders below a root; interpreters that are met on the way are added to the list. */
function walk(root: string, interpreters: string[]): string[] {
  const found: string[] = [];
  const visited = new Set<string>();
  const visit = (folder: string, depth: number) => {
    if (depth >= MAX_DEPTH || found.length >= MAX_FOUND) return;
    let entries: ReturnType<typeof readEntries>;
    try {
      // An isolated ComfyUI links its interpreter's folder, and a link may lead back up.
      const real = realpathSync.native(folder);
      // Compares real paths, which ends a loop of links. The set belongs to one walk, so
      // overlapping roots may read a folder again.
      if (visited.has(real)) return;
      visited.add(real);
      entries = readEntries(folder);
    } catch {
      return;
    }
    for (const entry of entries) {
      const path = join(folder, entry.name);
      // A directory entry for a link doesn't report itself as a directory, so its target has to be
      // asked.
      const isDirectory = entry.isDirectory() || (entry.isSymbolicLink() && isFolder(path));
      if (!isDirectory) {
        if (INTERPRETER.test(entry.name) && interpreters.length < MAX_FOUND && isFile(path))
          interpreters.push(path);
      } else if (entry.name.toLowerCase() === 'site-packages') {
        // Package folders are collected but not entered, which keeps the walk out of the packages
        // themselves.
        if (found.length < MAX_FOUND) found.push(path);
      } else if (!SKIPPED.has(entry.name.toLowerCase())) {
        visit(path, depth + 1);
      }
    }
  };
  visit(root, 0);
  return found;
}

const readEntries = (folder: string) => readdirSync(folder, { withFileTypes: true });

/**
 * Tries the nearest folder first: for `python/Lib/site-packages` it looks in `python/Lib`, then
 * finds `python/python.exe`, or `Scripts/python.exe` in a virtual environment. Only `python.exe`
 * is sought, so interpreters with other names depend on the second pass.
 */
function interpreterOf(sitePackages: string): string | undefined {
  const above = dirname(sitePackages);
  return [above, dirname(above), dirname(dirname(above))]
    .flatMap((folder) => [join(folder, 'python.exe'), join(folder, 'Scripts', 'python.exe')])
    .find((file) => existsSync(file));
}

/**
 * For `torch`, both `torch` and `torch-2.1.0.dist-info` count, but `torchvision` doesn't. A folder
 * that can't be listed has no packages.
 */
function packagesIn(folder: string, tracked: readonly string[]): string[] {
  const names = namesIn(folder).map((name) => name.toLowerCase());
  return tracked.filter((name) => {
    const wanted = name.toLowerCase();
    return names.some(
      (entry) => entry === wanted || (entry.startsWith(`${wanted}-`) && entry.endsWith('.dist-info')),
    );
  });
}
