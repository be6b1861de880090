// What the buttons of the asset centre do. Each action tells its outcome in the page's one line.
import { useRef, useState } from 'react';
import { failure, failureOf, finding, messageOf } from '../../../../config/contracts/failure.ts';
import { listOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { freeCopyLabel } from '../../../../config/contracts/values/copy-label.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { tellDamaged } from '../../../canvas-view/assets/tell-import.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { mayLeave, nameOutside } from '../../../media/name-outside.ts';
import { readProjectAssetBlob } from '../../../media/resources/read-project-asset.ts';
import { handOut } from '../../../media/save-file.ts';
import { readFileToSave } from '../../../media/use-project-media-stream.ts';
import { damagedPictures, mediaSizes } from '../../../model/importing/media-sizes.ts';
import { showToast } from '../../../ui/notices/toasts.ts';
import { type PageAction, useNewest } from '../page-action.ts';
import type { AssetCenterOperations, SubjectDetails, TargetProject } from './asset-center-operations.ts';
import { type AssetForm, COVER_ASPECT, formFor } from './asset-form.tsx';
import {
  type AssetFolder,
  collageKeeper,
  labelOf,
  newFolderId,
  SAVED,
  shownLabel,
  tagsOfText,
} from './asset-views.ts';
import { cropImageToAspect } from './crop-image.ts';

/**
 * What the page lends to the actions. The form is the page's state: setForm with a form opens a
 * dialog or turns it into another kind, and setForm(null) closes it.
 */
export interface AssetActionsContext {
  projectId: string;
  action: PageAction;
  operations: AssetCenterOperations;
  /**
   * Tombstoned assets are in here as well, so a search by label has to leave them out itself where
   * a deleted asset should not count.
   */
  assets: readonly ProjectAsset[];
  folders: readonly AssetFolder[];
  targetProjects: readonly TargetProject[];
  setForm(form: AssetForm | null): void;
  clearSelection(): void;
  /** Folders and assets, after something was done to them. */
  reload(): void;
}

/**
 * A longer choice isn't refused: setCollage takes the first four in the order they were chosen and
 * leaves the rest out.
 */
const MOST_OF_COLLAGE = 4;

/** What a folder dialog says of a refusal, and what the list of files says. */
const folderFault = (code: string): string =>
  code === 'revision_conflict' ? 'asset_folders_outdated' : 'asset_folder_unchanged';
/**
 * Looks for a part of the code, so a longer code with the name of the fault in it is recognised
 * too. Any other code is passed on as it is, and only an empty one becomes
 * asset_folder_operation_failed.
 */
const fileFolderFault = (code: string): string => {
  if (code.includes('asset_folder_exists')) return 'asset_folder_exists';
  return code.includes('name_invalid')
    ? 'asset_folder_name_refused'
    : code || 'asset_folder_operation_failed';
};

/**
 * Hands the page one function for each button. Nearly all the work goes through run, whose
 * callback returns the text to show or throws the reason; run then resolves to whether it was
 * done, and closing forms or reloading hangs on that answer.
 */
export function useAssetActions(context: AssetActionsContext) {
  const { projectId, action, operations, assets, folders, setForm, clearSelection, reload } = context;
  const t = useTranslate();
  // Opening the crop dialog and saving a crop draw on this same one, so whichever starts later
  // makes the earlier one outdated.
  const newestCrop = useNewest();
  const nameOfTarget = useRef('');
  // Set only while importFiles is at work, and undefined the rest of the time.
  const [progress, setProgress] = useState<{ current: number; total: number }>();
  const { run } = action;

  // Goes one by one and stops at the first refusal. If the second of three is refused, the first
  // stays changed, the third isn't tried, and the selection is still there because it is cleared
  // only after the loop.
  async function setHidden(chosen: readonly ProjectAsset[], hidden: boolean): Promise<void> {
    for (const asset of chosen) {
      if (!(await operations.onSetAssetHidden(asset.assetId, hidden))) {
        throw failure('asset_hide_refused', { label: labelOf(asset) });
      }
    }
    clearSelection();
  }

  // Shared by the plain import and the one under a copied name. The name comes in separately
  // because the second differs from what the form says.
  const importSubjects = async (file: File, form: AssetForm, name: string): Promise<string> => {
    try {
      await operations.onImportSubjectFiles([file], [detailsOf(form, name)]);
    } catch (error) {
      const reason = finding('subject_import_failed', { reason: failureOf(error) });
      showToast(reason, { tone: 'error' });
      // Thrown on after the toast, so that run learns of the failure too and commit leaves the
      // form open with what was typed.
      throw error;
    }
    showToast(t('已创建主体「{name}」(含 {count} 个文件)', { name, count: 1 }), { tone: 'success' });
    return t('已添加到主体库：{name}', { name });
  };

  // One entry for each kind of form, which the Record type enforces: a new kind doesn't compile
  // until it has its entry here. commit picks the entry by form.kind.
  const commits: Readonly<Record<AssetForm['kind'], (form: AssetForm) => Promise<string | undefined>>> = {
    async folder({ name: typed, folder }) {
      const name = typed.trim();
      if (!name) throw new Error('asset_folder_unnamed');
      // A folder being renamed doesn't collide with itself. For a new one there is no folder, so
      // each equal name counts. The comparison is exact: "Cover" and "cover" can stand side by
      // side.
      if (folders.some((other) => other.name === name && other.folderId !== folder?.folderId)) {
        throw new Error('asset_folder_exists');
      }
      const backend = getLocalBackend();
      // The basis comes from changeFolders and has to be part of the request. Whether the form
      // carries a folder decides between renaming it and creating one under a new id.
      await operations.changeFolders(
        (basis) =>
          folder
            ? backend.projectAssetFolderRename({ ...basis, folderId: folder.folderId, name })
            : backend.projectAssetFolderCreate({ ...basis, folderId: newFolderId(name), name }),
        folderFault,
      );
      return t(folder ? '已重命名文件夹' : '已新建文件夹');
    },
    // Deleting goes through remove, which takes the chosen assets. This entry is here because the
    // table needs one for the kind.
    async delete() {
      return undefined;
    },
    async info({ asset, name, description, tags }) {
      const patch = { label: name.trim(), description, tags: tagsOfText(tags) };
      if (!(await operations.onUpdateAsset(asset!.assetId, patch))) throw new Error('asset_info_not_saved');
      return t('素材信息已更新');
    },
    async prompt({ asset, prompt, classification }) {
      // The form holds the asset as it was when the dialog opened, so its id is looked up in the
      // present list before anything is written. Being gone and being refused give the same
      // message.
      const isThere = assets.some(({ assetId }) => assetId === asset!.assetId);
      if (!isThere || !(await operations.onUpdateAsset(asset!.assetId, { prompt, classification }))) {
        throw new Error('subject_prompt_not_saved');
      }
      return t('主体提示词已更新');
    },
    async subject(form) {
      return importSubjects(form.file!, form, form.name.trim());
    },
    // Here target is the asset id of a subject; in the forms for copying and moving the same field
    // holds a project id.
    async append({ file, target }) {
      const subject = assets.find(({ assetId }) => assetId === target);
      if (!subject) throw new Error('subject_target_missing');
      if (!file) throw new Error('subject_file_missing');
      try {
        await operations.onAddSubjectFile(target, file);
      } catch (error) {
        throw failure('subject_file_failed', { reason: failureOf(error) });
      }
      return t('已添加 1 个文件到「{label}」', { label: labelOf(subject) });
    },
    copy: (form) => toOtherProject(form, false),
    move: (form) => toOtherProject(form, true),
    // Reached once commit has found the name taken and the person wants to keep both. The free
    // name is sought among the labels of all assets, tombstoned ones included.
    async 'same-name'(form) {
      const name = freeCopyLabel(form.name, assets.map(labelOf));
      return importSubjects(form.file!, form, name);
    },
    // The cut picture joins the subject's attachments under a name like cover-1700000000000.png.
    // coverOfSubject finds it by that pattern, so the name given in cropImageToAspect and the
    // pattern there must change together.
    async crop({ asset, file, x, y, size }) {
      const isNewest = newestCrop();
      try {
        const cover = await cropImageToAspect(file!, COVER_ASPECT, { x, y, size });
        // The last moment at which a newer crop can stop this one. After it the file is being
        // added, and nothing takes that back.
        if (!isNewest()) return undefined;
        await operations.onAddSubjectFile(asset!.assetId, cover);
      } catch (error) {
        throw failure('cover_crop_refused', { reason: failureOf(error) });
      }
      return t('封面已裁剪并保存');
    },
  };

  // Moving is copying and then hiding the original. The copy comes first: the other way round, a
  // refused copy would leave the asset hidden here and absent there.
  async function toOtherProject({ asset, target }: AssetForm, isMove: boolean): Promise<string> {
    // Expects the target to be the id of one of targetProjects.
    const project = context.targetProjects.find((each) => each.projectId === target)!;
    const label = labelOf(asset!);
    if (!(await operations.onPromoteAsset(asset!.assetId, project))) {
      throw failure('asset_not_in_target', { label });
    }
    // The copy is in the other project by now and stays there, which is why this refusal has its
    // own message instead of the one for a failed copy.
    if (isMove && !(await operations.onSetAssetHidden(asset!.assetId, true))) {
      throw failure('asset_copied_not_moved', { label });
    }
    nameOfTarget.current = project.label || t('目标项目');
    showToast(t('已把 {count} 个素材加入“{project}”', { count: 1, project: nameOfTarget.current }), {
      tone: 'success',
    });
    return t(isMove ? '已把 {label} 移入目标项目' : '已把 {label} 加入目标项目', { label });
  }

  return {
    /** Of the files that come in. */
    progress,
    commit(form: AssetForm) {
      // One that has the name already is the person's to settle.
      const name = form.name.trim();
      // Only a new subject is checked. The name is compared with assets of every kind, but
      // tombstoned ones don't hold on to theirs.
      const same =
        form.kind === 'subject' && assets.find((asset) => !asset.tombstoned && labelOf(asset) === name);
      // Nothing is written yet. The form becomes a question and carries the asset found:
      // committing it again imports under a free name, while replace overwrites that asset.
      if (same) {
        setForm({ ...form, kind: 'same-name', asset: same });
        return;
      }
      void run(form.kind, () => commits[form.kind](form)).then((isDone) => {
        // After a failure the form stays as it is, so that the person can correct it and try
        // again.
        if (!isDone) return;
        setForm(null);
        reload();
      });
    },
    // The other answer to the same-name question. It needs form.asset, which commit put there, and
    // writes the new file and details to that asset's id.
    replace(form: AssetForm) {
      void run('replace', async () => {
        const details = detailsOf(form, form.name.trim());
        await operations.onReplaceSubject(form.asset!.assetId, form.file!, details);
        return t('已添加到主体库：{name}', { name: form.name });
      }).then((isDone) => isDone && setForm(null));
    },
    setCollage: (chosen: readonly ProjectAsset[]) =>
      run('collage', async () => {
        // Cut down before it is counted, so the checks below see at most four: none and one are
        // refused, two to four go on.
        const pictures = chosen.slice(0, MOST_OF_COLLAGE);
        if (pictures.length === 0) throw new Error('assets_none_chosen');
        if (pictures.length === 1) throw new Error('collage_too_few');
        const keeper = collageKeeper(assets, pictures);
        if (!keeper) throw new Error('collage_without_image');
        // The ids of all the pictures, in the order chosen, are stored on one asset, the keeper.
        const coverCollage = pictures.map(({ assetId }) => assetId);
        if (!(await operations.onUpdateAsset(keeper.assetId, { coverCollage }))) {
          throw new Error('collage_not_saved');
        }
        return t('已设为拼贴封面');
      }),
    // Deleting only hides, which is how restore can undo it with the same helper. The dialog
    // closes even after a failure, unlike in commit; the lists are read anew only on success.
    remove: (chosen: readonly ProjectAsset[]) =>
      run('delete', async () => {
        const count = chosen.length;
        await setHidden(chosen, true);
        return t('已删除 {count} 个素材，可随时恢复', { count });
      }).then((isDone) => {
        setForm(null);
        if (isDone) reload();
      }),
    restore: (chosen: readonly ProjectAsset[]) =>
      run('restore', async () => {
        const count = chosen.length;
        await setHidden(chosen, false);
        return t('已恢复 {count} 个素材', { count });
      }).then((isDone) => isDone && reload()),
    // Files go out one after another. An error ends the loop, and those handed out before it stay
    // where they were saved.
    exportFiles: (chosen: readonly ProjectAsset[]) =>
      run('export', async () => {
        if (!getLocalBackend().offers('projectReadWebFile')) throw new Error('asset_export_unavailable');
        let count = 0;
        try {
          for (const asset of chosen) {
            const { assetId, kind } = asset;
            const content = await readFileToSave(projectId, assetId, kind);
            const name = await nameOutside(shownLabel(asset, t), projectId, assetId);
            // Has to be asked before handOut. A file that may not leave is passed over without an
            // error and isn't counted: of three with one held back, the message says two.
            if (!(await mayLeave(content, name, projectId, assetId))) continue;
            await handOut(content, name);
            count += 1;
          }
        } catch (error) {
          throw failure('asset_export_failed', { reason: failureOf(error) });
        }
        return t('导出 {count} 项', { count });
      }),
    // With no files it answers false at once and run isn't started. Otherwise every error becomes
    // asset_import_unfinished.
    importFiles: (files: readonly File[]) =>
      files.length === 0
        ? Promise.resolve(false)
        : run(
            'import',
            async () => {
              const total = files.length;
              await operations.onImportFiles(files, (current) => setProgress({ current, total }));
              // Looked for only after the import, so damaged pictures have been imported as well
              // and are merely left out of the count: five files with two damaged report three. If
              // all are damaged there is no success text.
              const damaged = await damagedPictures(files, await mediaSizes(files));
              tellDamaged(damaged);
              const count = total - damaged.length;
              return count > 0 ? t('已导入 {count} 个文件', { count }) : undefined;
            },
            () => 'asset_import_unfinished',
          ).finally(() => {
            // Runs after a failure too: the progress must not stay on show, and some files may
            // have come in before the error.
            setProgress(undefined);
            reload();
          }),
    importSubjects(files: readonly File[]) {
      // A batch can't ask about each name as commit does, so files whose name is taken are skipped
      // and listed in a toast, and the others go on.
      const taken = new Set(assets.filter(({ tombstoned }) => !tombstoned).map(labelOf));
      const skipped = files.filter(({ name }) => taken.has(name));
      const fresh = files.filter(({ name }) => !taken.has(name));
      if (skipped.length > 0) {
        const names = skipped.map(({ name }) => name).join('、');
        const text = '已存在同名主体「{names}」, 批量导入跳过. 单独导入此文件可选择覆盖/复制.';
        showToast(t(text, { names }), { tone: 'success' });
      }
      if (fresh.length === 0) return;
      // There is no form to choose a classification in, so all of them get the one a blank subject
      // form starts with.
      const { classification } = formFor('subject');
      void run('import', async () => {
        try {
          // Files and details belong together by position, so both are made from the same list in
          // the same order.
          await operations.onImportSubjectFiles(
            fresh,
            fresh.map(({ name }) => ({ name, classification })),
          );
        } catch (error) {
          showToast(finding('subject_import_failed', { reason: failureOf(error) }), { tone: 'error' });
          throw error;
        }
        showToast(t('已导入 {count} 个主体', { count: fresh.length }), { tone: 'success' });
        return t('已添加 {count} 个文件', { count: fresh.length });
      }).finally(reload);
    },
    /** Those that were saved to the library. One that fails doesn't hold up the others. */
    joinProject: (chosen: readonly ProjectAsset[]) =>
      run('join', async () => {
        const saved = chosen.filter(({ classification }) => classification === SAVED);
        let joined = 0;
        let problem = '';
        for (const asset of saved) {
          try {
            if (await operations.onPromoteAsset(asset.assetId)) joined += 1;
            else problem ||= t(finding('asset_not_joined', { label: labelOf(asset) }));
          } catch (error) {
            // An error replaces whatever problem was noted before, while a plain refusal is noted
            // only if there is none yet. Refusal, error, refusal ends with the text of the error.
            problem = t(failureOf(error)) || messageOf(error);
          }
        }
        // Leaves before the selection is cleared, so a choice without saved assets stays chosen.
        if (saved.length === 0) return undefined;
        clearSelection();
        if (joined === 0)
          throw problem ? failure('asset_join_problem', { text: problem }) : new Error('assets_none_joined');
        // With two of three joined the toast is in the error tone and names the problem, and no
        // success text is returned. With none joined the code above has thrown already.
        const isWhole = joined === saved.length;
        showToast(
          isWhole
            ? t('已把 {count} 个素材加入“{project}”', { count: joined, project: t('当前项目') })
            : t('已完成 {count} 个。{problem}', { count: joined, problem }),
          { tone: isWhole ? 'success' : 'error' },
        );
        return isWhole ? t('已把 {count} 个素材加入项目', { count: joined }) : undefined;
      }).finally(reload),
    // onPromoteAsset without a project, as in joinProject and adopt too; toOtherProject is the one
    // that names a project.
    place: (asset: ProjectAsset) =>
      run('place', async () => {
        if (!(await operations.onPromoteAsset(asset.assetId))) {
          throw failure('asset_not_joined', { label: labelOf(asset) });
        }
        return t('已放到当前画布');
      }).finally(reload),
    // Unlike joinProject it stops at the first refusal. Those before it have joined, and the
    // reload at the end runs in either case.
    adopt: (suggested: readonly ProjectAsset[]) =>
      run('adopt', async () => {
        for (const asset of suggested) {
          if (!(await operations.onPromoteAsset(asset.assetId))) {
            throw failure('asset_not_joined', { label: labelOf(asset) });
          }
        }
        const count = suggested.length;
        showToast(t('已把 {count} 个素材加入“{project}”', { count, project: t('当前项目') }), {
          tone: 'success',
        });
        return count === 1 ? t('已采纳 Agent 推荐') : t('已批量采纳 {count} 个 Agent 推荐', { count });
      }).finally(reload),
    deleteFolder: ({ folderId }: AssetFolder) =>
      run('folder', async () => {
        await operations.changeFolders(
          (basis) => getLocalBackend().projectAssetFolderDelete({ ...basis, folderId }),
          fileFolderFault,
        );
        return t('已删除文件夹');
      }).finally(reload),
    moveToFolder: (chosen: readonly ProjectAsset[], folderId: string | null) =>
      run('folder', async () => {
        // Each change is awaited before the next begins, so every request is built on the basis
        // handed to its own call.
        for (const { assetId } of chosen) {
          await operations.changeFolders(
            (basis) => getLocalBackend().projectAssetSetFolder({ ...basis, assetId, folderId }),
            fileFolderFault,
          );
        }
        clearSelection();
        return t('已移动 {count} 个素材', { count: chosen.length });
      }).finally(reload),
    openCrop: (asset: ProjectAsset) =>
      run('crop', async () => {
        const isNewest = newestCrop();
        // A failed read becomes undefined and is reported by the size check below, together with
        // an empty file. An outdated read leaves before that check and says nothing, even if it
        // failed.
        const file = await readProjectAssetBlob({ projectId, assetKey: asset.assetId }).catch(
          () => undefined,
        );
        if (!isNewest()) return undefined;
        if (!file?.size) throw new Error('cover_crop_failed');
        // The file's own type comes first, and the recorded one fills in when it is blank. An
        // asset of kind image passes whatever the type says.
        const isPicture =
          (file.type || textOf(asset.mimeType)).startsWith('image/') || asset.kind === 'image';
        if (!isPicture) throw new Error('cover_crop_images_only');
        // Wrapped anew so that the file bears the asset's label as its name.
        setForm(formFor('crop', { asset, file: new File([file], labelOf(asset), { type: file.type }) }));
        return undefined;
      }),
  };
}

/**
 * Blank fields are left out altogether instead of being sent empty: spreading the empty string
 * adds no key.
 */
const detailsOf = (form: AssetForm, name: string): SubjectDetails => ({
  name,
  classification: form.classification,
  ...(form.description.trim() && { description: form.description.trim() }),
  ...(form.tags.trim() && { tags: tagsOfText(form.tags) }),
});

/** What a subject is shown with: the cover cut last, else its own file. */
export function coverOfSubject(subject: ProjectAsset, assets: readonly ProjectAsset[]): ProjectAsset {
  // Attachments that are gone, tombstoned or named otherwise drop out, and the order stays. With
  // cover-100.png, notes.txt and cover-200.png the last one is shown; the place in the list
  // decides, not the number.
  const covers = listOf(subject.attachments).flatMap((assetId) => {
    const file = assets.find((asset) => asset.assetId === assetId && !asset.tombstoned);
    return file && /^cover-\d+\.png$/.test(labelOf(file)) ? file : [];
  });
  return covers.at(-1) ?? subject;
}
