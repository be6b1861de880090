// Makes the catalogue's index out of what a walk found. Whatever didn't change keeps the record it had.
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { comparablePath, isInside } from '../../files/contained-path.ts';
import { realPathOf } from '../../files/path-facts.ts';
import type { ModelCatalogState } from './catalog-state.ts';
import {
  type DiffusersPackageProbe,
  type PackageDeclaration,
  packageFolder,
} from './diffusers-package-probe.ts';
import {
  describeModelFile,
  MODEL_CLASSIFICATION_VERSION,
  retainModelIdentities,
} from './model-classification.ts';
import type { DirectoryInventory, FileStamp } from './model-walk.ts';

export const MAX_MODELS = 10_000;
/**
 * Has to change when stored records may no longer be carried over: `isReusable` then refuses them
 * and the next build describes every file anew.
 */
export const INDEX_IDENTITY_VERSION = 2;

export const byText = new Intl.Collator().compare;

/**
 * Adapters without a package are left out, so adding or removing one doesn't make the index out of
 * date.
 */
export function declarationsKeyOf(declarations: readonly PackageDeclaration[]): string {
  return JSON.stringify(
    declarations
      .filter(({ match }) => match.package)
      .map(({ id, family, match }) => [id, family, match.package]),
  );
}

/** A key that an earlier version stored also lists declarations without a package. */
export function packageDeclarationsIn(key: string): string {
  try {
    // An entry is `[id, family, package]`, and JSON stores a missing package as null:
    // `[["a","f",null],["b","f",{}]]` becomes `[["b","f",{}]]`, as `declarationsKeyOf` would write
    // it.
    const entries = JSON.parse(key) as unknown;
    return Array.isArray(entries) ? JSON.stringify(entries.filter((entry) => entry?.[2] != null)) : key;
  } catch {
    // What can't be parsed equals no present key, so it just leads to a new index.
    return key;
  }
}

/** Of everything that an index was made from: while it stays the same, so does the index. */
export function signatureOf(rootsKey: string, declarationsKey: string, files: [string, FileStamp][]): string {
  // The order of the files counts, so they have to come from `sortedFiles`.
  return sha256(JSON.stringify([rootsKey, declarationsKey, files]));
}

export function sortedFiles({ files }: DirectoryInventory): [string, FileStamp][] {
  return [...files].sort(([one], [other]) => byText(one, other));
}

/** Whether the records of a state can be carried over or served. */
export function isReusable({
  indexIdentityVersion,
  classificationVersion,
  models,
}: ModelCatalogState): boolean {
  // The cheap comparisons come first; the last one goes through all records.
  return (
    indexIdentityVersion === INDEX_IDENTITY_VERSION &&
    classificationVersion === MODEL_CLASSIFICATION_VERSION &&
    Array.isArray(models) &&
    models.length <= MAX_MODELS &&
    haveDistinctFiles(models)
  );
}

/** Indexes are large and read often: each is checked once. */
const checkedIndexes = new WeakSet<readonly unknown[]>();

export function haveDistinctFiles(models: readonly unknown[]): boolean {
  // An array is known by its identity, so one that passed must not have its records' paths altered
  // later.
  if (checkedIndexes.has(models)) return true;
  const files = models.map((model) => (isObject(model) ? model.filePath : undefined));
  // `every` runs first, so `comparablePath` gets nothing but strings. Two spellings of one path
  // make the set smaller than the list and the index is refused.
  const areDistinct =
    files.every((file) => typeof file === 'string' && isAbsolute(file)) &&
    new Set(files.map((file) => comparablePath(file as string))).size === files.length;
  if (areDistinct) checkedIndexes.add(models);
  return areDistinct;
}

/** As `checkedIndexes`, with the folders that one was checked for. */
const placedIndexes = new WeakMap<readonly unknown[], string>();

/** The index lies among the projects: whoever has had these could name files of his own there, which programs then load. */
export function lieWithin(roots: readonly string[], models: readonly ModelCatalogEntry[]): boolean {
  const key = JSON.stringify(roots);
  if (placedIndexes.get(models) === key) return true;
  // A record may name its root as configured or by its real path; both are accepted.
  const folders = [...new Set(roots.flatMap((root) => [root, realPathOf(root) ?? root]))];
  const isWithin = (path: string) => folders.some((folder) => isInside(folder, path));
  const areWithin = models.every(({ filePath, root, relativePath, diffusersPackage }) => {
    const [place, part] = [textOf(root), textOf(objectOf(diffusersPackage).root)];
    // The file, its root, the relative path joined to that root and the package folder must all
    // lie within. Joining exposes a `relativePath` that climbs out with `..`.
    return [filePath, place, join(place, textOf(relativePath)), resolve(place, part)].every(isWithin);
  });
  // Only a success is kept, and for one list of roots; other roots mean a new check.
  if (areWithin) placedIndexes.set(models, key);
  return areWithin;
}

/** By this path two names of one file are the same. */
export function realKey(path: string): string {
  return comparablePath(realPathOf(path) ?? path);
}

/** The same for files that a walk met: it follows no links, so only its roots can be reached by one. */
function realPathsOf({ scopes }: DirectoryInventory): (file: string) => string {
  const roots = new Map<string, string>();
  return (file) => {
    const root = scopes.get(file);
    // Not met by this walk, as may happen with a file of an earlier record: the system has to be
    // asked.
    if (root === undefined) return realPathOf(file) ?? file;
    let real = roots.get(root);
    if (real === undefined) {
      real = realPathOf(root) ?? root;
      roots.set(root, real);
    }
    // If `/m` is a link to `/disk/m`, then `/m/a/x` becomes `/disk/m/a/x` without asking the
    // system for each file.
    return real === root ? file : join(real, relative(root, file));
  };
}

export interface Rebuild {
  previous: ModelCatalogState;
  inventory: DirectoryInventory;
  roots: readonly string[];
  declarations: readonly PackageDeclaration[];
  declarationsKey: string;
  probe: DiffusersPackageProbe;
}

/**
 * Makes one record for each real file, in the order of the walk. An earlier record is carried over
 * if the file, its package and the declarations are unchanged; otherwise the file is described
 * anew. The result is sorted by name, after the earlier records were used to retain identities.
 */
export function buildIndex(rebuild: Rebuild): ModelCatalogEntry[] {
  const { previous, inventory, roots, declarations, declarationsKey, probe } = rebuild;
  const earlier = listOf(previous.models).slice(0, MAX_MODELS);
  const changed = changedFiles(previous, inventory);
  const realFileOf = realPathsOf(inventory);
  const prior = priorRecords(earlier, roots, realFileOf);
  const mayReuse = isReusable(previous) && previous.indexDeclarationsKey === declarationsKey;
  const hasChangedPackage = packageTest(declarations, changed);
  const made = new Map<string, ModelCatalogEntry>();

  for (const candidate of inventory.candidates) {
    if (made.size >= MAX_MODELS) break;
    const realPath = realFileOf(candidate);
    const key = comparablePath(realPath);
    const known = made.get(key);
    // The same file by another name: it adds an alias to the record already made, not a second
    // model.
    if (known) {
      addAliases(known, [candidate, realPath]);
      continue;
    }
    const before = prior.get(key);
    // A known file keeps the root and path it was first recorded with, even if the walk now
    // reaches it by another name.
    const root = before?.root ?? inventory.scopes.get(candidate)!;
    const filePath = before?.filePath ?? candidate;
    const name = basename(candidate);
    const [size, mtimeMs] = inventory.files.get(candidate)!;
    // Size and time of the file alone aren't enough: the description also depends on its name, the
    // declarations and the other files of its package.
    const isUnchanged =
      mayReuse &&
      before?.name === name &&
      before.fileSizeBytes === size &&
      before.lastModified === mtimeMs &&
      !changed.has(candidate) &&
      !hasChangedPackage(candidate);
    // Aliases are collected anew from this walk, so names that are gone don't linger. The copy
    // also keeps `addAliases` from writing into the previous state.
    const model = isUnchanged
      ? withoutAliases(before)
      : describeModelFile({
          root,
          filePath,
          relativePath: relative(root, filePath).split(sep).join('/'),
          name,
          size,
          mtimeMs,
          diffusersPackage: probe(root, filePath),
        });
    // Not every candidate turns out to be a model.
    if (!model) continue;
    addAliases(model, [candidate, realPath]);
    made.set(key, model);
  }
  return retainModelIdentities(earlier, [...made.values()]).sort((one, other) =>
    byText(one.name, other.name),
  );
}

/**
 * Paths that are new, gone or have another size or time. Without stored stamps those in the model
 * records serve instead.
 */
function changedFiles({ fileMetadata, models }: ModelCatalogState, { files }: DirectoryInventory) {
  // Somebody may have written in the stored state: what has another form counts as not seen before.
  const stamps: unknown[] = Array.isArray(fileMetadata)
    ? fileMetadata
    : listOf(models).map((model) => {
        const { filePath, fileSizeBytes, lastModified } = objectOf(model);
        return [filePath, [fileSizeBytes, lastModified]];
      });
  const before = new Map(stamps.filter(isFileStamp));
  const isSame = (path: string, [size, modified]: FileStamp) => {
    const other = before.get(path);
    return other?.[0] === size && other[1] === modified;
  };
  // Files that have disappeared count too, because a package may have lost a part with them.
  const changed = new Set([...before.keys()].filter((path) => !files.has(path)));
  for (const [path, stamp] of files) if (!isSame(path, stamp)) changed.add(path);
  return changed;
}

function priorRecords(
  models: readonly unknown[],
  roots: readonly string[],
  realFileOf: (file: string) => string,
) {
  const current = new Set(roots.map(comparablePath));
  const prior = new Map<string, ModelCatalogEntry>();
  for (const model of models) {
    const { filePath, root } = objectOf(model);
    if (typeof filePath !== 'string' || typeof root !== 'string') continue;
    // Records below a folder that is no longer configured are not carried over.
    if (!current.has(comparablePath(root))) continue;
    const key = comparablePath(realFileOf(filePath));
    // If two records lead to the same real file, the first one wins.
    if (!prior.has(key)) prior.set(key, model as ModelCatalogEntry);
  }
  return prior;
}

/**
 * Looks only at the outer form; wrong values inside simply differ from the real stamp, and the
 * file counts as changed.
 */
function isFileStamp(entry: unknown): entry is [string, FileStamp] {
  return Array.isArray(entry) && typeof entry[0] === 'string' && Array.isArray(entry[1]);
}

/** A file of a package is described anew when anything in the package's folder changed. */
function packageTest(declarations: readonly PackageDeclaration[], changed: ReadonlySet<string>) {
  // From the name of a weight file to the component paths it may lie at, so that most candidates
  // are settled by one lookup.
  const places = new Map<string, Set<string>>();
  for (const { path, weights } of declarations.flatMap(({ match }) => match.package?.components ?? [])) {
    for (const name of weights) places.set(name, (places.get(name) ?? new Set()).add(path));
  }
  return (candidate: string) =>
    [...(places.get(basename(candidate)) ?? [])].some((path) => {
      const folder = packageFolder(candidate, path);
      // Going up and back down must give the same path: for the component `unet`, `/m/p/unet/w`
      // leads to `/m/p` and fits, while `/m/p/vae/w` leads to the same folder but comes back as
      // `vae`.
      if (relative(folder, dirname(candidate)).split(sep).join('/') !== path) return false;
      return [...changed].some((file) => isInside(folder, file));
    });
}

function addAliases(model: ModelCatalogEntry, paths: readonly string[]): void {
  // The record's own path is no alias, and with no other name `indexedPaths` stays absent.
  const others = paths.filter((path) => path !== model.filePath);
  if (others.length) model.indexedPaths = [...new Set([...(model.indexedPaths ?? []), ...others])];
}

function withoutAliases({ indexedPaths: _, ...model }: ModelCatalogEntry): ModelCatalogEntry {
  return model;
}
