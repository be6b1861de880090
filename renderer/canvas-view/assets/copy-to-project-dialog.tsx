/*
 * Lets the user pick another project and a name, then hands the copy to its owner and closes once
 * that succeeded. Opening it for an asset resets the fields and reads the list of projects. The
 * body and the footer have two states, switched by one value: the form, and the choice that
 * follows when the name is already taken. Both lead to the same copy function, which differs only
 * in the strategy that it passes on.
 */
import { useEffect, useState } from 'react';
import { failureOf, finding, thrown } from '../../../config/contracts/failure.ts';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { AssetCopy, ConflictStrategy } from '../../model/assets/copy-asset.ts';
import { shownProjectTitle } from '../../model/project/project-title.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import type { ProjectAssetOperations } from './project-asset-operations.ts';

export interface CopyToProjectDialogProps {
  /** What is copied; none while the dialog is closed. */
  asset: (AssetCopy['asset'] & { label?: string }) | null;
  projectId: string;
  onCopy: ProjectAssetOperations['handleSaveAssetToProject'];
  onClose(): void;
}

/** Copies an asset into another project. A name that is taken there is the person's to settle. */
export function CopyToProjectDialog({ asset, projectId, onCopy, onClose }: CopyToProjectDialogProps) {
  const t = useTranslate();
  const [projects, setProjects] = useState<readonly ProjectSummary[] | null>(null);
  const [target, setTarget] = useState('');
  const [label, setLabel] = useState('');
  // Null shows the form; a name shows the conflict with its choices. Going back sets it to null
  // and leaves target and label as they were.
  const [taken, setTaken] = useState<string | null>(null);
  const { isBusy, problem, setProblem, attempt } = useAttempt();
  useEffect(() => {
    if (!asset) return undefined;
    let isOver = false;
    // An empty label falls back to the id, so the name field doesn't start blank.
    setLabel(asset.label || asset.assetId);
    setTaken(null);
    setProblem(null);
    // Null means still being read: the project select is disabled, and the hint that there are no
    // other projects isn't shown yet.
    setProjects(null);
    const read = async () => {
      const all = (await getLocalBackend().projectList()) ?? [];
      // The dialog may have closed or got another asset during the read; a late answer must not
      // overwrite the newer state.
      if (isOver) return;
      // The project that the asset comes from and those marked unavailable can't be targets.
      const others = all.filter((project) => project.projectId !== projectId && !project.unavailable);
      setProjects(others);
      // The first project is preselected. With none, the empty target keeps the copy button
      // disabled.
      setTarget(others[0]?.projectId ?? '');
    };
    read().catch((error) => !isOver && setProblem(failureOf(error)));
    return () => {
      isOver = true;
    };
  }, [asset, projectId, setProblem]);

  // The first try passes no strategy, so a taken name comes back as a conflict. The buttons shown
  // after that call it again with 'overwrite' or 'copy'.
  const copy = (strategy?: ConflictStrategy) =>
    attempt(async () => {
      // The assertion on asset relies on the dialog being open only while there is one.
      const answer = await onCopy(asset!, target, label, strategy);
      // A conflict is a question and not a failure: it has to be caught before the check of ok,
      // which would throw it as an error.
      if (answer.error === 'asset_name_conflict') {
        setTaken(answer.existingLabel || label);
        return;
      }
      if (!answer.ok) throw thrown(answer);
      // The list may lack the project or its title; the id then stands in for it.
      const title = shownProjectTitle(
        projects?.find((project) => project.projectId === target)?.title || target,
        t,
      );
      // The name in the answer goes before the typed one, so the toast names what was reported as
      // stored.
      showToast(finding('asset_copied_to_project', { label: String(answer.label ?? label), project: title }));
      onClose();
    });
  const hasNone = projects?.length === 0;
  return (
    <Dialog
      open={asset !== null}
      size="s"
      title="复制到其他项目"
      busy={isBusy}
      onClose={onClose}
      actionId="canvas.asset-copy"
      footer={
        taken === null ? (
          <>
            <Button disabled={isBusy} onClick={onClose}>
              {t('取消')}
            </Button>
            <Button
              look="primary"
              busy={isBusy}
              disabled={!target || !label.trim()}
              actionId="canvas.asset-copy.apply"
              onClick={() => void copy()}
            >
              {t('复制')}
            </Button>
          </>
        ) : (
          <>
            <Button disabled={isBusy} onClick={() => setTaken(null)}>
              {t('返回')}
            </Button>
            <Button
              look="danger"
              disabled={isBusy}
              actionId="canvas.asset-copy.overwrite"
              onClick={() => void copy('overwrite')}
            >
              {t('替换已有素材')}
            </Button>
            <Button
              look="primary"
              busy={isBusy}
              actionId="canvas.asset-copy.keep-both"
              onClick={() => void copy('copy')}
            >
              {t('两个都保留')}
            </Button>
          </>
        )
      }
    >
      {taken !== null ? (
        <p>{t('目标项目已有名为“{label}”的素材。', { label: taken })}</p>
      ) : hasNone ? (
        <p>{t('还没有其他项目。先新建一个项目，再复制过去。')}</p>
      ) : (
        <div className="asset-copy-fields">
          <SettingsSelect
            label="目标项目"
            value={target}
            disabled={!projects}
            options={(projects ?? []).map((project) => ({
              value: project.projectId,
              label: shownProjectTitle(project.title || project.projectId, t),
            }))}
            actionUiId="canvas.asset-copy.project"
            onChange={setTarget}
          />
          <TextField label="名称" value={label} maxLength={160} onValueChange={setLabel} />
        </div>
      )}
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
    </Dialog>
  );
}
