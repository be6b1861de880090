// Where the file of a project's asset lies on this machine: always within the project, whatever its record says.
import { renamed, thrown } from '../../config/contracts/failure.ts';
import { requireProjectId } from '../../config/contracts/identifiers.ts';
import type { ProjectAsset } from '../../config/contracts/project-asset.ts';
import type { ProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';

export interface AssetPlaces {
  /**
   * Null and undefined both mean that there is no such asset.
   */
  projectStore: { getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined> };
  storage: Pick<ProjectFileStorage, 'resolveAsset'>;
}

/**
 * Storage's reasons by the codes that callers see; a path that leads outside and a denied reparse
 * point end up as the same one.
 */
const OUTSIDE: Readonly<Record<string, string>> = {
  file_path_outside_project: 'PROJECT_ASSET_PATH_OUTSIDE_PROJECT',
  file_reparse_point_denied: 'PROJECT_ASSET_PATH_OUTSIDE_PROJECT',
  asset_file_unavailable: 'PROJECT_ASSET_NOT_AVAILABLE',
};

export async function resolveProjectAssetForReveal(
  { projectStore, storage }: AssetPlaces,
  named: unknown,
  given: unknown,
): Promise<{ asset: ProjectAsset; path: string }> {
  const projectId = requireProjectId(named);
  // A missing id becomes empty text and is refused on the next line, before the store is asked.
  const assetId = String(given ?? '');
  if (!assetId) throw new Error('PROJECT_ASSET_ID_REQUIRED');
  const asset = await projectStore.getAsset(projectId, assetId);
  // Only an explicit false makes an asset unavailable; a record that doesn't say goes on to
  // storage.
  if (!asset || asset.tombstoned || asset.available === false || typeof asset.artifactPath !== 'string') {
    throw new Error('PROJECT_ASSET_NOT_AVAILABLE');
  }
  // Covers the resolving alone, so errors of the id check and of the store keep their own codes.
  try {
    return { asset, path: storage.resolveAsset(projectId, asset.artifactPath) };
  } catch (error) {
    throw thrown(renamed(error, OUTSIDE));
  }
}
