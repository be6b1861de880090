// The copy of an asset into another project, shaped like a row of the command table. Every failure is an answer.
import { refusal } from '../../config/contracts/failure.ts';
import type { WorkerProjectStoreManager } from '../../local-backend/repositories/manager/worker-manager.ts';
import { copyProjectAssetToProject } from './copy-project-asset.ts';

export const copyAssetToProjectCommand = Object.freeze({
  domain: 'asset',
  method: 'projectCopyAssetToProject',
  async invoke(manager: object, value: unknown, projectsRoot: string): Promise<Record<string, unknown>> {
    // Only these: a page never chooses where files are written.
    const { sourceProjectId, targetProjectId, assetId, label, conflictStrategy, position } = (value ??
      {}) as Record<string, unknown>;
    const payload = { sourceProjectId, targetProjectId, assetId, label, conflictStrategy, position };
    try {
      const answer = await copyProjectAssetToProject(
        manager as WorkerProjectStoreManager,
        projectsRoot,
        payload,
      );
      return answer.ok === false ? answer : { ...answer, ok: true };
    } catch (error) {
      return refusal(error);
    }
  },
});
