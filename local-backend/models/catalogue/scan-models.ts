// Lists the model files of a folder that a person has chosen, whether or not it belongs to the catalogue. Links are not
// followed: such a folder may lead into large parts of the system.
import type { Dirent } from 'node:fs';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { createDiffusersPackageProbe, type PackageDeclaration } from './diffusers-package-probe.ts';
import { describeModelFile } from './model-classification.ts';

export const MAX_MODEL_FILES = 10_000;
/** The chosen folder has depth 0. */
const MAX_DEPTH = 24;

/** What can't be read is left out. */
export async function scanModels(
  chosen: string,
  declarations: readonly PackageDeclaration[],
): Promise<ModelCatalogEntry[]> {
  const root = resolve(chosen);
  const probe = createDiffusersPackageProbe(declarations);
  const models: ModelCatalogEntry[] = [];
  const read = new Set<string>();

  async function walk(folder: string, above: string, depth: number): Promise<void> {
    if (depth > MAX_DEPTH || models.length >= MAX_MODEL_FILES) return;
    const place = await realpath(folder).catch(() => undefined);
    if (place === undefined || read.has(place)) return;
    read.add(place);
    const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const { name } = entry;
      const [filePath, relativePath] = [join(folder, name), above + name];
      if (entry.isSymbolicLink()) continue;
      if (entry.isDirectory()) {
        await walk(filePath, `${relativePath}/`, depth + 1);
        continue;
      }
      const status = await lstat(filePath).catch(() => undefined);
      const model =
        status?.isFile() &&
        describeModelFile({
          root,
          filePath,
          relativePath,
          name,
          size: status.size,
          mtimeMs: status.mtimeMs,
          diffusersPackage: probe(root, filePath),
        });
      if (model) models.push(model);
    }
  }
  await walk(root, '', 0);
  return models;
}
