// What the services that change project files share: the store, the files behind it, and how an asset is named.
import type { AssetUpdateAnswer } from '../../../config/contracts/asset-operations.ts';
import type { FileReading } from '../../../config/contracts/asset-requests.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';

/** What is asked of the media probe here. */
export interface MediaFacts {
  duration?: number;
  width?: number;
  height?: number;
  codec?: string;
}

export interface FileServiceContext {
  repository: ProjectStoreManager;
  storage: ProjectFileStorage;
  mediaProbe?: { probe(file: string): Promise<MediaFacts> };
}

export interface NamedAsset {
  projectId: string;
  assetId: string;
}

export const namedAsset = (request: FileReading): NamedAsset => ({
  projectId: projectIdFrom(request),
  assetId: request.assetId,
});

export async function liveAsset(
  { repository }: FileServiceContext,
  { projectId, assetId }: NamedAsset,
): Promise<ProjectAsset> {
  const asset = await repository.getAsset(projectId, assetId);
  if (!asset || asset.tombstoned) throw new Error('asset_not_found');
  return asset;
}

/** Undoes what was done to files when the project did not take the change, because it refused or because it failed. */
export async function undoingUnlessTaken(
  change: () => Promise<AssetUpdateAnswer>,
  undo: () => void,
): Promise<AssetUpdateAnswer> {
  let isTaken = false;
  try {
    const answer = await change();
    isTaken = answer.ok;
    return answer;
  } finally {
    if (!isTaken) undo();
  }
}

export const nameOf = (asset: ProjectAsset): string => asset.label || asset.assetId;

/** Counts from 1, also for assets of before there were versions. */
export const nextVersion = (asset: ProjectAsset): number => (Number(asset.contentVersion) || 1) + 1;

/** After the work is done: a staged file that can't be removed must not make it look failed. */
export function releaseStaged(
  { storage }: FileServiceContext,
  projectId: string,
  paths: readonly string[],
): void {
  for (const path of paths) {
    try {
      storage.removeStaging(projectId, path);
    } catch {
      // It only takes up room.
    }
  }
}
