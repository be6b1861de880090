// The projects of a whole projects folder that moves to another place. Runs before anything serves them.
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../../config/contracts/failure.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import { replacePrivateFileSync } from '../../files/atomic-file.ts';
import { isAccessError } from '../../files/error-code.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { isFile } from '../../files/path-facts.ts';
import { rewritePathsInJson } from '../../files/project-paths.ts';
import { openProjectDatabase } from '../database/database-image.ts';
import { DELETION_RECEIPT } from '../manager/deleted-projects.ts';
import { lastTitle } from '../projects/project-sidecar.ts';
import { relocateProject } from './relocate-project.ts';

/** Answers the names of the projects that are too damaged to be rewritten. */
export type ProjectStorageRelocator = (
  staging: string,
  sourceRoot: string,
  targetRoot: string,
) => readonly string[];

/**
 * Rewrites every project in `staging` that lay in `sourceRoot` and will lie in `targetRoot`. Each file holds its old or
 * its new content at any moment, and what was cut short is completed by running it again. A damaged project goes along as
 * it is: it must not keep the others in their old place.
 */
export const relocateProjectStorage: ProjectStorageRelocator = (staging, sourceRoot, targetRoot) => {
  const relocate = (storage: string, projectId: string): boolean => {
    const [source, target] = [join(sourceRoot, projectId), join(targetRoot, projectId)];
    try {
      relocateProject(storage, { source, target, projectId, nextProjectId: projectId });
      return true;
    } catch (error) {
      if (isAccessError(error) || /symlink_forbidden/.test(messageOf(error))) throw error;
      console.error('PROJECT_RELOCATION_FAILED', projectId, error);
      return false;
    }
  };
  const damaged: string[] = [];
  for (const entry of readdirSync(staging, { withFileTypes: true })) {
    if (!PROJECT_ID.test(entry.name)) continue;
    if (entry.isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
    const storage = join(staging, entry.name);
    if (entry.isDirectory() && !relocate(storage, entry.name)) damaged.push(lastTitle(storage) || entry.name);
  }
  for (const { storage, projectId } of deletedProjects(join(staging, '_deleted'))) {
    relocate(storage, projectId);
  }
  for (const file of programSettings(join(staging, '.quillion'))) {
    const before = readFileSync(file);
    // A damaged one goes along as it is.
    if (parsedJson(before.toString()) === undefined) continue;
    const after = rewritePathsInJson(before, sourceRoot, targetRoot, '', '');
    if (after !== before) replacePrivateFileSync(file, after);
  }
  return damaged;
};

/** They name the programs of models and plug-ins, which often lie among the projects. */
function programSettings(own: string): string[] {
  const [adapters, plugins] = [join(own, 'model-adapters'), join(own, 'plugins')];
  return [
    ...optionalNames(adapters).map((name) => join(adapters, name)),
    ...optionalNames(plugins).map((name) => join(plugins, name, 'manifest.json')),
  ].filter((file) => file.endsWith('.json') && isFile(file));
}

/** Loads the database engine first: where that fails, nothing has been touched. */
export function prepareProjectStorageRelocator(): ProjectStorageRelocator {
  openProjectDatabase().close();
  return relocateProjectStorage;
}

/** Projects that an earlier version put aside when they were deleted; their paths name where they lay before. */
function deletedProjects(folder: string): { storage: string; projectId: string }[] {
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (found?.isSymbolicLink()) throw new Error('project_relocation_symlink_forbidden');
  if (!found?.isDirectory()) return [];
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const storage = join(folder, entry.name);
    const receipt = join(storage, DELETION_RECEIPT);
    if (!entry.isDirectory() || !existsSync(receipt)) return [];
    const { projectId } = objectOf(parsedJson(readFileSync(receipt, 'utf8')));
    // Nobody can bring it back without its name, and nobody wants the others to wait for it.
    return typeof projectId === 'string' && PROJECT_ID.test(projectId) ? [{ storage, projectId }] : [];
  });
}
