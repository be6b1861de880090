// Finds one of the hundreds of node classes of a ComfyUI: by its category, or by words.
import type { ComfyNodeCatalogEntry } from '../../../media-actions/workflows/comfy-node-catalog.ts';

type Entry = Pick<ComfyNodeCatalogEntry, 'className' | 'label' | 'category' | 'description'>;

export interface ClassLevel<Listed extends Entry> {
  /** As far as it exists. */
  readonly path: readonly string[];
  readonly categories: readonly string[];
  readonly entries: readonly Listed[];
}

/**
 * Empty parts drop out: 'latent/more' gives two parts, while '' gives none and so puts its class
 * at the root.
 */
const partsOf = ({ category }: Entry): string[] => category.split('/').filter(Boolean);

/** What stands directly below a category. */
export function classLevel<Listed extends Entry>(
  catalog: readonly Listed[],
  wanted: readonly string[],
): ClassLevel<Listed> {
  // Compares whole names from the root down; an empty path lets each entry through.
  const isBelow = (path: readonly string[]) => (entry: Listed) =>
    path.every((name, index) => partsOf(entry)[index] === name);
  // Finds the first name with nothing below it. For ['latent', 'gone', 'more'] that is index 1, so
  // the path is cut to ['latent'], the nearest category that exists. -1 means that the whole path
  // does.
  const known = wanted.findIndex((_, index) => !catalog.some(isBelow(wanted.slice(0, index + 1))));
  const path = known === -1 ? wanted : wanted.slice(0, known);
  const below = catalog.filter(isBelow(path));
  // Entries that end at this level have no next part and add nothing here; they are listed as
  // entries instead.
  const names = below.flatMap((entry) => partsOf(entry)[path.length] ?? []);
  return {
    path,
    categories: [...new Set(names)].sort((one, other) => one.localeCompare(other)),
    entries: below.filter((entry) => partsOf(entry).length === path.length),
  };
}

export function searchClasses<Listed extends Entry>(catalog: readonly Listed[], text: string): Listed[] {
  // The text is matched as one phrase, and a blank one matches each entry.
  const wanted = text.trim().toLocaleLowerCase();
  return catalog.filter(({ label, className, category, description }) =>
    `${label} ${className} ${category} ${description}`.toLocaleLowerCase().includes(wanted),
  );
}
