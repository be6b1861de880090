// What the asset centre does to the assets of the open project. The canvas that is open beside it stays as it is, except
// where an asset is put on it.
import type { AssetMetadataPatch } from '../../../../config/contracts/asset-metadata-patch.ts';
import type { AssetPlacement } from '../../../../config/contracts/asset-operations.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import { listOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { createProjectAssetOperations } from '../../../canvas-view/assets/project-asset-operations.ts';
import { placeBelow } from '../../../model/assets/canvas-library.ts';
import type { CanvasStore } from '../../../model/canvas-store.ts';
import { filesAt } from '../../../model/importing/imported-files.ts';
import { labelOf } from './asset-views.ts';

export interface TargetProject {
  projectId: string;
  label: string;
}

export interface SubjectDetails {
  name: string;
  classification?: string;
  description?: string;
  tags?: string[];
}

export type AssetCenterOperations = ReturnType<typeof createAssetCenterOperations>;

/**
 * Size of the card that onPromoteAsset puts on the canvas.
 */
const CARD = { width: 280, height: 180 };
/** So that one can see how far it is. */
const AT_ONCE = 5;
const NODE_TYPES = ['image', 'video', 'audio', 'file', 'text'];

/**
 * The canvas fixes the project at creation, while assets is called anew for each lookup, so a
 * long-lived set of operations still sees the current list.
 */
export function createAssetCenterOperations(canvas: CanvasStore, assets: () => readonly ProjectAsset[]) {
  const { projectId } = canvas;
  const operations = createProjectAssetOperations(projectId);
  const assetOf = (assetId: string) => assets().find((asset) => asset.assetId === assetId);

  /** The project gets the files, the canvas no card. */
  async function attach(
    files: readonly File[],
    details: readonly (Partial<SubjectDetails> | undefined)[] = [],
    importedAt = Date.now(),
  ): Promise<AssetPlacement[]> {
    if (!canvas.importFiles) throw new Error('asset_import_source_missing');
    const items = filesAt(files, { x: 0, y: 0 }).map((file, index) => {
      // Details are matched to files by index; a file without an entry gets no extra metadata.
      const { name, ...metadata } = details[index] ?? {};
      // importedAt comes last, so it wins over a field of that name. A given name becomes the
      // label and also forces a copy; without one, neither key is set.
      return {
        ...file,
        attachOnly: true as const,
        metadata: { ...file.metadata, ...metadata, importedAt },
        ...(name && { label: name, forceCopy: true as const }),
      };
    });
    const { placements, refused } = await canvas.importFiles(items);
    // One refused file fails the call with that file's reason, even if others of the same call
    // were placed.
    if (refused[0]) throw failure(refused[0].reason.code, refused[0].reason.values);
    return placements;
  }

  const onUpdateAsset = async (assetId: string, patch: AssetMetadataPatch): Promise<boolean> => {
    const asset = assetOf(assetId);
    if (!asset) return false;
    // What the patch doesn't name would be emptied.
    const { description, prompt, tags } = asset;
    const kept = { description: textOf(description), prompt: textOf(prompt), tags: listOf(tags).map(textOf) };
    // Later spreads win: a patch with only tags replaces the tags and keeps label, description and
    // prompt from the asset.
    return operations.handleUpdateAsset(assetId, { label: labelOf(asset), ...kept, ...patch });
  };

  return Object.freeze({
    onUpdateAsset,
    onSetAssetHidden: operations.handleAuthorityHide,
    /** The subject gets another file, and what was written about that one; what was left empty stays. */
    async onReplaceSubject(assetId: string, file: File, { name, ...written }: SubjectDetails): Promise<void> {
      // The details are written only after the relink has resolved, and a failure to save them
      // doesn't undo it.
      await operations.handleRelinkAsset(assetId, file);
      if (!(await onUpdateAsset(assetId, { label: name, ...written })))
        throw new Error('asset_info_not_saved');
    },
    /** On the open canvas, or into another project. */
    async onPromoteAsset(assetId: string, target?: TargetProject): Promise<boolean> {
      const asset = assetOf(assetId);
      if (!asset) return false;
      // With a target the asset is copied into that project under its label, and the open canvas
      // is left alone.
      if (target) {
        const answer = await operations.handleSaveAssetToProject(
          asset,
          target.projectId,
          labelOf(asset),
          'copy',
        );
        return answer.ok;
      }
      if (!canvas.promoteAsset) return false;
      const { document } = canvas.getState();
      // Characters other than letters, digits, underscore and hyphen become underscores, and the
      // asset's part is cut to 90: 'a/b.png' gives 'asset_a_b_png_' and the time in milliseconds.
      // The time gives a later placement of the same asset an id of its own.
      const nodeId = `asset_${assetId.replaceAll(/[^A-Za-z0-9_-]/g, '_').slice(0, 90)}_${Date.now()}`;
      // A kind that is not among the node types is placed as a file.
      const nodeType = NODE_TYPES.find((type) => type === asset.kind) ?? 'file';
      await canvas.promoteAsset({ assetId, nodeId, nodeType, position: placeBelow(document), size: CARD });
      return true;
    },
    async onImportFiles(files: readonly File[], onProgress: (current: number) => void): Promise<void> {
      // Taken once, so that all batches carry the same import time.
      const importedAt = Date.now();
      for (let start = 0; start < files.length; start += AT_ONCE) {
        // Reports the first file of the batch, counted from one: 12 files give 1, 6 and 11.
        // Batches run one after another, and an error in one stops the rest.
        onProgress(start + 1);
        await attach(files.slice(start, start + AT_ONCE), [], importedAt);
      }
    },
    /** One subject for each file. */
    async onImportSubjectFiles(files: readonly File[], subjects: readonly SubjectDetails[]): Promise<void> {
      await attach(files, subjects);
    },
    /** Keeps a file under a subject. */
    async onAddSubjectFile(subjectId: string, file: File): Promise<void> {
      // Checked before the import, so an unknown subject leaves no stray file in the project.
      const subject = assetOf(subjectId);
      if (!subject) throw new Error('asset_not_found');
      const [placed] = await attach([file]);
      // The patch replaces the whole list, so the existing ids go in again; the Set keeps an id
      // that was already attached from appearing twice.
      const attachments = [...new Set([...listOf(subject.attachments).map(textOf), placed!.assetId])];
      if (!(await onUpdateAsset(subjectId, { attachments }))) throw new Error('asset_info_not_saved');
    },
    async changeFolders(
      change: (basis: { projectId: string; expectedRevision: number }) => Promise<{ ok: boolean }>,
      explain: (code: string) => string,
    ): Promise<void> {
      const backend = getLocalBackend();
      if (!backend.offers('projectOpen', 'projectAssetFolderCreate'))
        throw new Error('asset_folders_unsupported');
      // The revision is read just before the change, which passes it on as the one it expects.
      const { revision } = await backend.projectOpen({ projectId });
      const answer = await change({ projectId, expectedRevision: revision });
      if (!answer.ok) throw new Error(explain(failureOf(answer).code));
    },
  });
}
