// Whether a path that some record names is a file of the project. Records come from callers and from restored databases:
// what they name is never taken for granted.
import { lstatSync, type Stats } from 'node:fs';
import { join, resolve } from 'node:path';
import { isInside, passesLink } from '../../files/contained-path.ts';
import type { ProjectStore } from '../projects/project-store.ts';

/** A regular file of the asset folder to which no link leads. */
export const isOwnFile = (store: ProjectStore, path: string): boolean =>
  fileWithin(store, store.assetDirectory, path) !== undefined;

/** The same for what was deleted and can still come back. */
export const isTrashedFile = (store: ProjectStore, path: string): boolean =>
  fileWithin(store, join(store.projectDirectory, 'trash'), path) !== undefined;

/** The file of an asset's record, when it is one of the project's own and holds something, or as much as it should. */
export function usableArtifact(
  store: ProjectStore,
  artifactPath: unknown,
  size?: number,
): string | undefined {
  if (typeof artifactPath !== 'string') return undefined;
  const path = resolve(artifactPath);
  const found = fileWithin(store, store.assetDirectory, path)?.size ?? 0;
  return found > 0 && found === (size ?? found) ? path : undefined;
}

/** Nor may the folder itself be a link: a project that was copied from somebody may bring one along. */
function fileWithin({ projectDirectory }: ProjectStore, folder: string, path: string): Stats | undefined {
  if (path === folder || !isInside(folder, path) || passesLink(projectDirectory, path)) return undefined;
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isFile() ? found : undefined;
}
