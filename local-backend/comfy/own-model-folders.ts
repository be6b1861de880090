// Programs are looked for in the folders of models and beside them. The list of these folders lies among the projects, so that
// somebody else's may have come there: only those count that were chosen or found here.
import { join } from 'node:path';
import { listOf, objectOf } from '../../config/contracts/json-values.ts';
import { parseCatalogJson } from '../files/catalog-files.ts';
import { optionalBytes } from '../files/optional-file.ts';
import { type OwnValues, openOwnValues } from '../files/own-marks.ts';

const listFile = (dataRoot: string): string => join(dataRoot, '.quillion', 'catalogs', 'models.json');

export const openOwnModelFolders = (dataRoot: string): OwnValues =>
  openOwnValues('own-model-folders', listFile(dataRoot), () => {
    const { configuredRoots, roots, manualRoots, indexedRoots } = storedList(dataRoot);
    return [configuredRoots, roots, manualRoots, indexedRoots].flatMap(listOf);
  });

/** The chosen ones, else those that were found. */
export function ownModelFolders(dataRoot: string): unknown[] {
  try {
    const { configuredRoots, roots, indexedRoots } = storedList(dataRoot);
    return listOf(configuredRoots ?? roots ?? indexedRoots).filter(openOwnModelFolders(dataRoot).has);
  } catch {
    return [];
  }
}

function storedList(dataRoot: string) {
  const bytes = optionalBytes(listFile(dataRoot));
  return objectOf(bytes && parseCatalogJson(bytes));
}
