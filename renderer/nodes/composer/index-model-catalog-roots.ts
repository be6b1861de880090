// Brings model files that lie elsewhere into the catalogue: it looks into their folders from then on.

import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ListedModel, ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../settings/model-catalog-event.ts';

export type IndexedKind = 'files' | 'directory';

/**
 * Just the calls used here, so a caller can pass less than the whole backend.
 */
type CatalogBackend = Pick<
  LocalBackend,
  'offers' | 'modelCatalog' | 'modelCatalogConfigure' | 'selectModelFiles' | 'selectModelDirectory'
>;

/**
 * `catalog` is the state after saving, and `addedModels` the part of it that the chosen paths
 * account for.
 */
export interface IndexedRoots {
  readonly catalog: ModelCatalogView;
  readonly addedModels: readonly ListedModel[];
}

/** Answers nothing when the user chose nothing. */
export async function indexModelCatalogRoots(
  backend: CatalogBackend,
  kind: IndexedKind,
  explicitPath?: string,
): Promise<IndexedRoots | undefined> {
  // Taken off the object and called bare, so these two can't rely on `this`.
  const { offers, modelCatalog, modelCatalogConfigure } = backend;
  if (!offers('modelCatalog', 'modelCatalogConfigure')) throw new Error('model_catalog_unavailable');
  // Asked before anything is read or written: a dismissed choice leaves the configuration as it
  // was.
  const paths = await chosenPaths(backend, kind, explicitPath);
  if (paths.length === 0) return undefined;

  const readCatalog = async () => (await modelCatalog()) as unknown as ModelCatalogView;
  const { roots } = (await readCatalog()).config;
  // Roots are folders, so a file stands for the one it lies in.
  const added = kind === 'files' ? paths.map(folderOf) : paths;
  // Saving replaces the list, so the old roots have to go along. Two files from one folder add it
  // once.
  const saved = await modelCatalogConfigure({ roots: [...new Set([...roots, ...added])] });
  // An explicit `ok: false` counts as refused; any other answer passes.
  if ((saved as { ok?: unknown } | undefined)?.ok === false) throw new Error('model_catalog_not_saved');
  // The first reading knows nothing of the new folders, so the models are read again after saving.
  const catalog = await readCatalog();
  const { models } = catalog;
  window.dispatchEvent(new CustomEvent(MODEL_CATALOG_CHANGED_EVENT, { detail: { models } }));

  const wanted = paths.map(comparable);
  // Files must match exactly: their neighbours in the folder are indexed too, but don't count as
  // added. For a folder the slash matters: `/models` takes in `/models/a` but not `/models-old/a`.
  const isAdded = (path: string) =>
    wanted.some((each) => path === each || (kind === 'directory' && path.startsWith(`${each}/`)));
  return { catalog, addedModels: models.filter(({ filePath }) => isAdded(comparable(filePath))) };
}

async function chosenPaths(
  { selectModelFiles, selectModelDirectory }: CatalogBackend,
  kind: IndexedKind,
  explicitPath = '',
): Promise<string[]> {
  // A typed path spares the dialog; blanks alone count as nothing typed.
  const typed = explicitPath.trim();
  if (typed) return [typed];
  const chosen = await (kind === 'files' ? selectModelFiles() : selectModelDirectory());
  // One path or a list of them both end as a list, without empty or missing entries.
  return [chosen].flat().filter((path) => typeof path === 'string' && path !== '') as string[];
}

/** A drive by itself stands for whatever folder was open there last. A bare name is no path: the catalogue refuses it. */
function folderOf(path: string): string {
  // `D:\Models\a.bin` gives `D:\Models`, and `/a.bin` gives an empty string, which stands for the
  // root.
  const folder = path.replace(/[\\/][^\\/]*$/, '');
  if (folder === '') return '/';
  return /^[A-Za-z]:$/.test(folder) ? `${folder}\\` : folder;
}

/**
 * For comparing, not for opening: `D:\Models\` and `d:/models` both become `d:/models`.
 */
const comparable = (path: string): string => path.replaceAll('\\', '/').replace(/\/$/, '').toLowerCase();
