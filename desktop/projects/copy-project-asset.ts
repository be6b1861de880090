// Copies an asset's file and record from one project into another.

export interface AssetCopyRequest {
  sourceProjectId: unknown;
  targetProjectId: unknown;
  assetId: unknown;
  label: unknown;
  conflictStrategy: unknown;
  position: unknown;
}

export async function copyProjectAssetToProject(
  _manager: object,
  _projectsRoot: string,
  { sourceProjectId, targetProjectId, assetId }: AssetCopyRequest,
): Promise<Record<string, unknown>> {
  const named = [sourceProjectId, targetProjectId, assetId].every((id) => String(id ?? '') !== '');
  if (!named || sourceProjectId === targetProjectId) throw new Error('ASSET_PROJECT_COPY_TARGET_INVALID');
  // The store has no assets to copy yet.
  throw new Error('PROJECT_METHOD_NOT_BUILT:projectCopyAssetToProject');
}
