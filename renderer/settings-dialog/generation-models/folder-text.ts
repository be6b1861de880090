// The folders of models as one place of the page shows them in a field, while another may change them, too.
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';

export interface FolderText {
  /** What the field began with. */
  readonly read: string;
  readonly typed: string;
}

export const foldersIn = (text: string | undefined): string[] =>
  (text ?? '')
    .split(/[;\r\n]/)
    .map((folder) => folder.trim())
    .filter(Boolean);

export const isTyped = ({ read, typed }: FolderText): boolean =>
  foldersIn(typed).join(';') !== foldersIn(read).join(';');

/** What was typed stays, and goes on from what it began with. */
export const withRead = (text: FolderText, roots: readonly string[]): FolderText =>
  isTyped(text) ? text : { read: roots.join(';'), typed: roots.join(';') };

/** As the catalogue has them, without looking for models anew; nothing where it doesn't say. */
export async function storedFolders(
  backend: Pick<LocalBackend, 'modelCatalog'>,
): Promise<string[] | undefined> {
  const catalog = objectOf(await backend.modelCatalog(undefined, { indexOnly: true }));
  const { roots } = objectOf(catalog.config);
  return Array.isArray(roots) ? roots.map(textOf) : undefined;
}

/** Only what was changed in the field changes; what was added or removed elsewhere meanwhile stays so. */
export async function foldersToSave(
  backend: Pick<LocalBackend, 'modelCatalog'>,
  text: FolderText,
): Promise<string[]> {
  const typed = foldersIn(text.typed);
  const read = foldersIn(text.read);
  const stored = (await storedFolders(backend)) ?? read;
  const added = stored.filter((folder) => !read.includes(folder) && !typed.includes(folder));
  return [...typed.filter((folder) => !read.includes(folder) || stored.includes(folder)), ...added];
}

export async function saveFolders(
  backend: Pick<LocalBackend, 'modelCatalog' | 'modelCatalogConfigure'>,
  text: FolderText,
): Promise<ModelCatalogView> {
  const roots = await foldersToSave(backend, text);
  return (await backend.modelCatalogConfigure({ roots })) as ModelCatalogView;
}
