// The files of the models that select objects, refine their edges and find things by their names. They are products that the user
// has declared; nothing is hashed here.
import { lstatSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import {
  isDigest,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { ApplicationBackendDeclaration } from '../../../../config/contracts/media/image-processing/table.ts';
import type { ModelProductConfiguration } from '../../../../config/contracts/models/model-product.ts';
import { isInside } from '../../../files/contained-path.ts';
import { isFile, smallJsonOf } from '../../../files/path-facts.ts';
import type { WorkerFolders } from '../worker-folders.ts';
import { fetchedModels, managedModels } from './foreground-resources.ts';

export interface ProductFiles {
  readonly productId: string;
  /** Holds all of them. */
  readonly directory: string;
  /** The weights first, then what prepares their input. */
  readonly files: readonly { readonly name: string; readonly sha256: string }[];
}

export type MaskProducts = Readonly<Record<'selection' | 'matting', ProductFiles>>;

export interface GroundingProduct extends ProductFiles {
  readonly options: { readonly maximumNewTokens: number; readonly maximumVisualPixels: number };
}

type Declared = Pick<ApplicationBackendDeclaration, 'products'>;

/** ComfyUI's folder, and that of what was fetched for the user. */
export type ProductPlaces = Pick<WorkerFolders, 'toolRoot'> & { readonly managedRoot: string };

/**
 * What differs between the kinds of product; the search itself is the same for all.
 */
interface Asked {
  readonly role: keyof NonNullable<Declared['products']>;
  readonly adapterId: string;
  /** Begins the codes of all that can be wrong. */
  readonly code: string;
  /**
   * Counts the weights too, not only the files that prepare the input.
   */
  isCount(files: number): boolean;
  isThere(file: string): boolean;
}

/** Says what has come with the weights of a model: only the commit that it is of was known before. */
export const FETCHED_FILES = 'fetched-files.json';
const MAX_RECEIPT_BYTES = 64 * 1024;

/**
 * The execution profile of a product must name exactly this adapter, or its declaration is
 * refused.
 */
const MASK_ROLES = {
  selection: 'transformers-object-selection',
  matting: 'transformers-alpha-matting',
} as const;

/**
 * Both products must be complete: if either one fails, its error is thrown and nothing is returned
 * for the other.
 */
export function resolveMaskProducts(
  configuration: ModelProductConfiguration | undefined,
  declaration: Declared,
  places: ProductPlaces,
): MaskProducts {
  // Asked before any product is looked at, so it fails even for a product whose artifact has its
  // own root.
  if (!isAbsolute(places.managedRoot) && !places.toolRoot)
    throw new Error('OBJECT_MATTE_MODEL_ROOT_REQUIRED');
  const product = (role: keyof typeof MASK_ROLES) =>
    resolveProduct(configuration, declaration, places, {
      role,
      adapterId: MASK_ROLES[role],
      code: 'OBJECT_MATTE_PRODUCT',
      // The weights and exactly two processor files.
      isCount: (files) => files === 3,
      isThere: isFile,
    }).product;
  return { selection: product('selection'), matting: product('matting') };
}

/**
 * Goes the same way as the mask products, then also checks the limits set in the adapter's
 * configuration.
 */
export function resolveGroundingProduct(
  configuration: ModelProductConfiguration | undefined,
  declaration: Declared,
  places: ProductPlaces,
): GroundingProduct {
  const { product, settings } = resolveProduct(configuration, declaration, places, {
    role: 'grounding',
    adapterId: 'transformers-visual-grounding',
    code: 'IMAGE_LAYER_GROUNDING',
    isCount: (files) => files >= 3,
    isThere(file) {
      // Looks at the entry itself, so a symbolic link doesn't count as a file, and an empty file
      // doesn't either. A missing one gives undefined instead of throwing.
      const found = lstatSync(file, { throwIfNoEntry: false });
      return found?.isFile() === true && found.size > 0;
    },
  });
  const { maximumNewTokens, maximumVisualPixels } = settings;
  // The least value itself is allowed: 64 new tokens pass, 63 or 64.5 don't.
  const isLimit = (limit: unknown, least: number): limit is number => isWholeNumber(limit) && limit >= least;
  if (!isLimit(maximumNewTokens, 64) || !isLimit(maximumVisualPixels, 1024)) {
    throw new Error('IMAGE_LAYER_GROUNDING_OPTIONS_INVALID');
  }
  return { ...product, options: { maximumNewTokens, maximumVisualPixels } };
}

/**
 * Finds the declared product, works out the folders where its weights may lie, lists the files it
 * needs, and takes the first folder that has them all. Everything in the declaration is checked
 * before a folder is read, so a bad declaration is never reported as a missing file.
 */
function resolveProduct(
  configuration: ModelProductConfiguration | undefined,
  { products }: Declared,
  { managedRoot, toolRoot }: ProductPlaces,
  { role, adapterId, code, isCount, isThere }: Asked,
): { product: ProductFiles; settings: JsonObject } {
  const invalid = (problem: string) => new Error(`${code}_${problem}`);
  // A role without a declared id matches no product and ends as unavailable, as does a product
  // that was disabled.
  const product = configuration?.products.find(({ id }) => id === products?.[role]);
  if (!product || configuration?.disabledProductIds?.includes(product.id)) {
    // The mask prefix already ends in PRODUCT, so both kinds get codes that end in
    // PRODUCT_UNAVAILABLE.
    throw invalid(code === 'IMAGE_LAYER_GROUNDING' ? 'PRODUCT_UNAVAILABLE' : 'UNAVAILABLE');
  }
  const execution = objectOf(
    configuration?.executionProfiles.find(({ id }) => id === product.executionProfileId),
  );
  const artifact = configuration?.artifacts.find(({ id }) => id === product.primaryArtifactId);
  // The artifact may have one file only, the weights; the processor files stand in the adapter's
  // configuration.
  const [weights, ...others] = artifact?.files ?? [];
  const { root, relativePath, sha256 } = weights ?? {};
  if (execution.adapterId !== adapterId || others.length > 0 || !relativePath || !isDigest(sha256)) {
    throw invalid('DECLARATION_INVALID');
  }
  if (root !== undefined && !isAbsolute(root)) throw invalid('PATH_INVALID');
  // A root declared with the weights is the only place searched. Without one, the managed folder
  // comes first and the fetched models after it.
  const own = root === undefined && toolRoot ? [fetchedModels(toolRoot)] : [];
  const usual = root ?? (isAbsolute(managedRoot) ? managedModels(managedRoot) : undefined);
  const paths = [...(usual ? [usual] : []), ...own].map((folder) => {
    const models = resolve(folder);
    const path = resolve(models, relativePath);
    // Resolving folds ".." away first, so "../x" shows up as outside the models folder. A path of
    // "." gives the folder itself, which is no file.
    if (path === models || !isInside(models, path)) throw invalid('PATH_INVALID');
    return path;
  });
  const settings = objectOf(execution.adapterConfiguration);
  // The order matters: ProductFiles promises the weights first.
  const declared = [
    { name: basename(relativePath), sha256 },
    ...listOf(settings.processorFiles).map(objectOf),
  ];
  // Three entries with two different names give a set of two, which shows the duplicate.
  const names = new Set(declared.map(({ name }) => name));
  // Names are joined to a folder later, so separators, an empty name, "." and ".." are refused;
  // "a..json" passes. The digest may be absent here, since the receipt beside the files can supply
  // it.
  const isFileEntry = (file: JsonObject): file is { name: string; sha256?: string } =>
    typeof file.name === 'string' &&
    !/[\\/]|^\.{0,2}$/.test(file.name) &&
    (file.sha256 === undefined || isDigest(file.sha256));
  if (!isCount(declared.length) || names.size !== declared.length || !declared.every(isFileEntry)) {
    throw invalid('FILES_INVALID');
  }
  // One folder must hold everything. Files are never gathered from two, even if together they
  // would be complete.
  for (const directory of paths.map((path) => dirname(path))) {
    const fetched = objectOf(smallJsonOf(join(directory, FETCHED_FILES), MAX_RECEIPT_BYTES));
    // A declared digest wins; the receipt is asked only where none was declared.
    const files = declared.map(({ name, sha256: digest = fetched[name] }) => ({ name, sha256: digest }));
    // A file with a digest in neither place makes the folder incomplete, even when the file is
    // there.
    const isWhole = (file: { name: string; sha256: unknown }): file is ProductFiles['files'][number] =>
      isDigest(file.sha256) && isThere(join(directory, file.name));
    if (files.every(isWhole)) return { product: { productId: product.id, directory, files }, settings };
  }
  // Also reached when there was no folder to search, as for a grounding product without a root, a
  // managed folder or a tool folder.
  throw invalid('FILE_MISSING');
}
