// Remembers the result of the last scan for as long as nothing that matters changed on the disk. The model folders are
// watched for that; where the system can't watch, every scan looks for itself.
import { lstatSync, readdirSync, statSync } from 'node:fs';
import { basename, dirname, extname, join, relative, resolve, sep } from 'node:path';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { comparablePath, isInside } from '../../files/contained-path.ts';
import type { Watch, WatchFolder } from '../../files/folder-watch.ts';
import { realPathOf } from '../../files/path-facts.ts';
import { createDiffusersPackageProbe, type PackageDeclaration } from './diffusers-package-probe.ts';
import { realKey } from './index-build.ts';
import { describeModelFile, isRuntimeDependency, MODEL_EXTENSIONS } from './model-classification.ts';

/**
 * The start folder is level 0, so a search still reads folders at level 12 and turns back at level
 * 13; however deep a tree is, judging one change comes to an end.
 */
const DEEPEST_LEVEL = 12;

export interface RememberedScan {
  signature: string;
  rootsKey: string;
  declarationsKey: string;
  epoch: number;
  models: readonly ModelCatalogEntry[];
}

/** What the latest scan looked for. */
export interface Observed {
  models: readonly ModelCatalogEntry[];
  /**
   * Must hold lower-case base names, because `affectsModels` lowers a changed name before it looks
   * here.
   */
  metadataNames: ReadonlySet<string>;
  declarations: readonly PackageDeclaration[];
}

interface ModelPlace {
  file: string;
  /**
   * Comparable real path of the package folder; undefined for a model that belongs to none.
   */
  packageRoot: string | undefined;
}

interface RootWatch {
  /**
   * Device and inode of the folder. A folder that was replaced under the same path gets another
   * identity and so a new watch.
   */
  identity: string;
  watch?: Watch;
}

export function createChangeTracking(watchFolder: WatchFolder) {
  let epoch = 0;
  // Set by a change, or by a watch that failed or ended; only a scan accepted by `remember` clears
  // it.
  let dirty = false;
  let remembered: RememberedScan | undefined;
  let disposed = false;
  let observed: Observed = { models: [], metadataNames: new Set(), declarations: [] };
  let places: ModelPlace[] | undefined;
  const watched = new Map<string, RootWatch>();

  // Raising the epoch also spoils a scan that is still running: `remember` will refuse it. A call
  // with false leaves an earlier `dirty` as it is.
  function invalidate(changed = false): void {
    epoch += 1;
    remembered = undefined;
    dirty ||= changed;
  }

  // The entry leaves the map before its watch is closed, so an `onEnd` that the closing sets off
  // finds itself out of date and doesn't retire the root twice.
  function retire(root: string, changed: boolean): void {
    const entry = watched.get(root);
    watched.delete(root);
    invalidate(changed);
    entry?.watch?.close();
  }

  /** Whether every root is watched now. */
  function watchRoots(roots: readonly string[]): boolean {
    if (disposed) return false;
    const real = roots.map(realPathOf);
    // Two spellings of one folder share a comparable path and become one root; then roots that
    // another watch covers are dropped.
    const wanted = outermost([
      ...new Map(real.flatMap((root) => (root ? [[comparablePath(root), root]] : []))).values(),
    ]);
    // A root without a real path makes the answer false, but the others are still watched.
    let isComplete = !real.includes(undefined);
    for (const root of watched.keys()) if (!wanted.includes(root)) retire(root, false);
    for (const root of wanted) {
      try {
        const { dev, ino } = statSync(root);
        const identity = `${dev}:${ino}`;
        if (watched.get(root)?.identity === identity) continue;
        // Another folder now stands at this path, so whatever was known of its contents counts as
        // changed.
        if (watched.has(root)) retire(root, true);
        const entry: RootWatch = { identity };
        // Compares the entry itself, not the path: late reports of a retired watch are ignored
        // even when the same root has a new one.
        const isCurrent = () => !disposed && watched.get(root) === entry;
        entry.watch = watchFolder(root, {
          recursive: true,
          onChange: (name) => {
            if (isCurrent() && affectsModels(root, name)) invalidate(true);
          },
          onEnd: () => {
            if (isCurrent()) retire(root, true);
          },
        });
        watched.set(root, entry);
        // A scan that began before this watch existed may have missed a change, so it must not be
        // remembered.
        invalidate();
      } catch {
        isComplete = false;
        // Nobody would report changes in this root, so nothing found so far may be relied on.
        invalidate(true);
      }
    }
    // With no roots at all the answer is false, too.
    return isComplete && watched.size > 0 && watched.size === wanted.length;
  }

  function observe(latest: Observed): void {
    observed = latest;
    places = undefined;
  }

  /** Where the known models lie; worked out when the first change is judged. */
  function placesOf(models: readonly ModelCatalogEntry[]): ModelPlace[] {
    // Each root is resolved once, however many models lie in it. The places need real paths,
    // because the watches run on real roots and report names below those.
    const roots = new Map(models.map(({ root }) => [root, realPathOf(root)]));
    return models
      .filter(({ filePath }) => typeof filePath === 'string')
      .map(({ root, relativePath, filePath, diffusersPackage }) => ({
        file: comparablePath(join(roots.get(root) ?? dirname(filePath), relativePath ?? basename(filePath))),
        packageRoot: diffusersPackage && realKey(diffusersPackage.root),
      }));
  }

  /** Whether a change that the system reported could alter the index. */
  function affectsModels(root: string, name: string | null): boolean {
    // The system didn't say what changed, so it has to be taken for something that matters.
    if (name === null) return true;
    const way = name.split(sep).join('/');
    if (way.split('/').some((segment) => segment.startsWith('.')) || isRuntimeDependency(root, way))
      return false;
    const path = resolve(root, name);
    const key = comparablePath(path);
    places ??= placesOf(observed.models);
    // Comes before the look at the disk: a folder that was deleted or moved away can't be found
    // there any more, yet the models known below it are gone. A change of `/m/a` thus counts for
    // `/m/a/b/x`.
    if (places.some(({ file }) => isInside(key, file))) return true;
    const isMetadata = observed.metadataNames.has(basename(path).toLowerCase());
    const folder = comparablePath(dirname(path));
    // Metadata matters to a model in the same folder, and to all parts of a package when it lies
    // anywhere within that package.
    if (
      isMetadata &&
      places.some(
        ({ file, packageRoot }) => dirname(file) === folder || (packageRoot && isInside(packageRoot, folder)),
      )
    ) {
      return true;
    }
    // Links are not followed: a link is neither folder nor file here and changes nothing, just
    // like a path that has vanished again.
    const found = lstatSync(path, { throwIfNoEntry: false });
    // A folder that was moved in may be reported without its contents, so it is searched for
    // models.
    if (found?.isDirectory()) return containsModel(root, path, true);
    if (!found?.isFile()) return false;
    if (isModel(root, path)) return true;
    return isMetadata && (completesPackage(root, path) || containsModel(root, dirname(path), false));
  }

  // A probe remembers which packages are complete. A single question therefore gets a fresh one,
  // while `containsModel` shares one during its search.
  function isModel(root: string, path: string, probe = createDiffusersPackageProbe(observed.declarations)) {
    if (!MODEL_EXTENSIONS.has(extname(path).toLowerCase())) return false;
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) return false;
    const relativePath = relative(root, path).split(sep).join('/');
    const { size, mtimeMs } = found;
    const diffusersPackage = probe(root, path);
    const name = basename(path);
    return (
      describeModelFile({ root, filePath: path, relativePath, name, size, mtimeMs, diffusersPackage }) !==
      null
    );
  }

  function containsModel(root: string, start: string, recursive: boolean): boolean {
    const probe = createDiffusersPackageProbe(observed.declarations);
    const search = (folder: string, level: number): boolean => {
      if (level > DEEPEST_LEVEL || isRuntimeDependency(root, relative(root, folder))) return false;
      return entriesOf(folder).some((entry) => {
        // Skipping links also keeps the search from running in circles.
        if (entry.isSymbolicLink() || entry.name.startsWith('.')) return false;
        const path = join(folder, entry.name);
        // Without `recursive` only files directly in the start folder count.
        if (entry.isDirectory()) return recursive && search(path, level + 1);
        return entry.isFile() && isModel(root, path, probe);
      });
    };
    return search(start, 0);
  }

  /** Whether a metadata file is the one that a package of weights was still missing. */
  function completesPackage(root: string, path: string): boolean {
    const spelled = (text: string) => (process.platform === 'win32' ? text.toLowerCase() : text);
    const way = spelled(relative(root, path).split(sep).join('/'));
    const probe = createDiffusersPackageProbe(observed.declarations);
    return observed.declarations.some(({ id, match: { package: facts } }) =>
      [...(facts?.metadata ?? []).map(({ path }) => path), ...(facts?.requiredFiles ?? [])]
        .filter((needed) => `/${way}`.endsWith(`/${spelled(needed)}`))
        .some((needed) => {
          // Cutting the needed path off the end leaves the package folder: of
          // `a/pkg/model_index.json`, 22 characters, less the 16 of `model_index.json`, the first
          // 6 remain, `a/pkg/`. The cut is made in the path as it is really spelled.
          const folder = join(root, relative(root, path).slice(0, way.length - needed.length));
          // The probe answers only for a weight file in a complete package, so one hit for this
          // adapter shows that nothing is missing now. `facts` is present here, since the needed
          // paths came from it.
          return facts!.components.some((component) =>
            component.weights.some((weight) =>
              probe(root, join(folder, component.path, weight))?.adapterIds.includes(id),
            ),
          );
        }),
    );
  }

  return Object.freeze({
    invalidate,
    watchRoots,
    observe,
    epoch: () => epoch,
    isDirty: () => dirty,
    remembered: () => remembered,
    /** Keeps the result of a scan that began at its epoch, unless something changed since. */
    remember(scan: RememberedScan): void {
      // `dirty` stays set when a scan is refused, so the change that came in between isn't
      // forgotten.
      if (disposed || scan.epoch !== epoch) return;
      remembered = scan;
      dirty = false;
    },
    dispose(): void {
      invalidate();
      // Set before the watches are closed: an `onEnd` during the loop then no longer touches the
      // map that is being walked.
      disposed = true;
      for (const { watch } of watched.values()) watch?.close();
      watched.clear();
    },
  });
}

/** A watch sees all that lies below its folder, except below hidden folders. */
function outermost(roots: readonly string[]): string[] {
  // Of `/m`, `/m/a` and `/m/.h/b` the first and the last remain: `/m` covers `/m/a`, but the way
  // to `b` leads through a hidden folder.
  return roots.filter(
    (root) =>
      !roots.some((outer) => {
        if (outer === root || !isInside(comparablePath(outer), comparablePath(root))) return false;
        return !relative(outer, root)
          .split(sep)
          .some((segment) => segment.startsWith('.'));
      }),
  );
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    // A folder that can't be read counts as empty, so the search goes on beside it.
    return [];
  }
}
