/*
 * Narrows a project store to opening a project, importing a batch and looking up an asset
 * afterwards; it holds types only.
 */
import type { AssetImportBatch, AssetsImported } from '../../../config/contracts/asset-operations.ts';
import type { ProjectSnapshot, RevisionConflict } from '../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';

/** What bringing finished files into a project takes of it. */
export interface ImportingRepository {
  openProject(projectId: string): Promise<ProjectSnapshot>;
  /**
   * A conflict is an answer, not an exception, so tell it apart before reading the placements.
   */
  importAssets(projectId: string, batch: AssetImportBatch): Promise<AssetsImported | RevisionConflict>;
  getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
}
