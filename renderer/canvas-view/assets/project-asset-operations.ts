// What a person does with one asset of a project. Each failure is told in a dialog, and changes nothing.
import type { AssetMetadataPatch } from '../../../config/contracts/asset-metadata-patch.ts';
import { failureOf, finding, refusal, thrown } from '../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { onNewestRevision } from '../../backend/on-newest-revision.ts';
import { mayBeShownOutside, saveStoredFile } from '../../media/name-outside.ts';
import { readFileToSave } from '../../media/use-project-media-stream.ts';
import { setAssetHidden, updateAssetMetadata } from '../../model/assets/asset-writes.ts';
import {
  type AssetCopy,
  type AssetCopyAnswer,
  type ConflictStrategy,
  copyAssetAcrossProjects,
} from '../../model/assets/copy-asset.ts';
import { relinkAssetToFile } from '../../model/assets/relink-asset.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { showAlert } from '../../ui/notices/alerts.ts';

export interface ProjectAssetOperations {
  handleAuthorityHide(assetId: string, hidden: boolean): Promise<boolean>;
  handleRevealAsset(assetId: string): Promise<boolean>;
  /** The user takes its file out of the program. */
  handleDownloadAsset(assetId: string, name: string, kind?: string): Promise<void>;
  /** Gives it the content of another file, wherever it is shown. Fails with the reason. */
  handleRelinkAsset(assetId: string, file: File): Promise<void>;
  handleUpdateAsset(assetId: string, patch: AssetMetadataPatch): Promise<boolean>;
  /** A name that is taken there is answered, not told. */
  handleSaveAssetToProject(
    asset: AssetCopy['asset'],
    targetProjectId: string,
    label: string,
    conflictStrategy?: ConflictStrategy,
  ): Promise<AssetCopyAnswer>;
}

/**
 * Binds the operations to one project; the canvas is used only for hiding. Most of them combine
 * two wrappers: guarded keeps an exit guard while the work runs, and told turns a failure into an
 * alert and false.
 */
export function createProjectAssetOperations(projectId: string, canvasId?: string): ProjectAssetOperations {
  async function guarded<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const release = registerExitGuard('window_work_under_way');
    try {
      // The await matters: without it the guard would be released as soon as the work had started,
      // not when it has settled.
      return await work();
    } finally {
      release();
    }
  }

  /** Answers whether it was done. */
  async function told(code: string, work: () => Promise<{ ok: boolean }>): Promise<boolean> {
    // Holds either an answer that isn't ok or a thrown error, so that both ways to fail end in the
    // same alert.
    let answer: unknown;
    try {
      const done = await work();
      if (done.ok) return true;
      answer = done;
    } catch (error) {
      answer = error;
    }
    // The alert isn't awaited: the caller gets its false, and the exit guard around it is
    // released, while the alert may still be open.
    void showAlert(finding(code, { reason: failureOf(answer) }));
    return false;
  }

  const handleAuthorityHide = (assetId: string, hidden: boolean) =>
    guarded(() =>
      told('asset_visibility_failed', async () => {
        const authority = getLocalBackend();
        // Checked before the write, so a backend that doesn't offer hiding leads to an alert with
        // that reason.
        if (!authority.offers('projectAssetSetHidden')) throw new Error('asset_visibility_unavailable');
        return setAssetHidden({ authority, projectId, canvasId, assetId, hidden });
      }),
    );

  return Object.freeze<ProjectAssetOperations>({
    handleAuthorityHide,
    handleRevealAsset: (assetId) =>
      guarded(() =>
        told('asset_reveal_failed', async () => {
          // A file that may not be shown outside is not revealed, yet this counts as done: the
          // answer is true and no second alert follows from here.
          if (await mayBeShownOutside(projectId, assetId)) {
            await getLocalBackend().projectRevealAsset({ projectId, assetId });
          }
          return { ok: true };
        }),
      ),
    // Neither guarded nor told: it resolves without a value in either case, and a failure is shown
    // with its own reason, not wrapped in another message.
    async handleDownloadAsset(assetId, name, kind) {
      try {
        await saveStoredFile(await readFileToSave(projectId, assetId, kind), name, projectId, assetId);
      } catch (error) {
        void showAlert(failureOf(error));
      }
    },
    // Unlike the operations that answer a boolean, this rejects on failure and shows no alert; the
    // caller has to tell the reason.
    handleRelinkAsset: (assetId, file) =>
      guarded(async () => {
        const authority = getLocalBackend();
        // The revision comes from onNewestRevision, so the request is built anew for each call and
        // not once outside.
        const relink = async (expectedRevision: number) => {
          const request = { projectId, assetId, file, expectedRevision };
          const answer = await relinkAssetToFile(authority, request);
          // No answer at all is turned into an error, so that the check of ok below has an object
          // to read.
          if (!answer) throw new Error('local_backend_unreachable');
          return answer as { ok: boolean };
        };
        const answer = await onNewestRevision(authority, projectId, relink);
        if (!answer.ok) throw thrown(answer);
      }),
    handleUpdateAsset: (assetId, patch) =>
      told('asset_metadata_failed', async () => {
        const authority = getLocalBackend();
        return updateAssetMetadata({ authority, projectId, assetId, patch });
      }),
    // Shows no alert itself. Failures come back as an answer, which lets the caller handle a taken
    // name differently from the rest.
    handleSaveAssetToProject: (asset, targetProjectId, label, conflictStrategy) =>
      guarded(async () => {
        try {
          const authority = getLocalBackend();
          // Taken off its object, this works only as long as the function doesn't use this.
          const { offers } = authority;
          // One of two ways is enough: the backend copies between projects itself, or it offers
          // both reading a file and importing files. It fails only if neither is complete.
          if (
            !offers('projectCopyAssetToProject') &&
            !offers('projectReadWebFile', 'projectImportWebFiles')
          ) {
            throw new Error('asset_project_copy_unavailable');
          }
          const copy = {
            authority,
            sourceProjectId: projectId,
            targetProjectId,
            asset,
            label,
            conflictStrategy,
          };
          // Awaited inside the try, since a rejection of a promise that was merely returned would
          // bypass the catch.
          return await copyAssetAcrossProjects(copy);
        } catch (error) {
          return { ...refusal(error) };
        }
      }),
  });
}
