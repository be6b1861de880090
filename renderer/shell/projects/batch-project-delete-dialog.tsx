/*
 * Lets the user tick projects in a list and deletes them through a callback of the parent. The
 * selection is a set of ids that is matched against the current list at each render; what remains
 * is counted on the button and passed to the callback. If the answer names failures, the dialog
 * stays open with their reasons and with just those projects ticked. If it names none, the parent
 * is told first and then asked to close.
 */
import { useState } from 'react';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsCheckbox } from '../../ui/controls/switch.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import './batch-project-delete-dialog.css';
import type { ProjectDeletions } from './project-catalog.ts';
import { projectFailure } from './project-failure.ts';

export interface BatchProjectDeleteDialogProps {
  open: boolean;
  projects: readonly ProjectSummary[];
  onDeleteProjects: (projectIds: string[]) => Promise<ProjectDeletions>;
  onCompleted: (answer: ProjectDeletions) => void;
  onClose: () => void;
  label?: (project: ProjectSummary) => string;
  idPrefix: string;
}

const titleOf = ({ title, projectId }: ProjectSummary): string => title || projectId;

/** Deletes several projects at once. Those that stay are named and remain selected for another try. */
export function BatchProjectDeleteDialog(props: BatchProjectDeleteDialogProps) {
  const { open, projects, onDeleteProjects, onCompleted, onClose, label = titleOf, idPrefix } = props;
  const t = useTranslate();
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [failed, setFailed] = useState<ProjectDeletions['failed']>([]);
  const [isBusy, setBusy] = useState(false);
  const [wasOpen, setWasOpen] = useState(open);
  // Compared while rendering and not in an effect, so React starts over with the cleared state
  // before it shows the reopened dialog. Without this, the ticks and failures of the last visit
  // would return as long as the component stays mounted.
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) {
      setSelected(new Set());
      setFailed([]);
    }
  }

  const nameOf = (project: ProjectSummary): string => {
    // A `label` that throws must not take the whole dialog down, so the row falls back to title or
    // id. The failure list needs this too: a project that has left `projects` is named through an
    // object with nothing but its id, which a custom label may not cope with.
    try {
      return label(project);
    } catch {
      return titleOf(project);
    }
  };
  // An id whose project has left the list stays in `selected` but is neither counted nor sent.
  // With a, b and c ticked and b gone from the list, this gives a and c, in the order of the list.
  const chosen = projects.flatMap(({ projectId }) => (selected.has(projectId) ? projectId : []));
  // An empty list would otherwise count as fully chosen, as 0 equals 0.
  const areAllChosen = projects.length > 0 && chosen.length === projects.length;
  const toggle = (projectId: string, isIn: boolean) => {
    // A copy, because React would see no change if it got the same set back.
    const next = new Set(selected);
    if (isIn) next.add(projectId);
    else next.delete(projectId);
    setSelected(next);
  };
  const remove = async () => {
    setBusy(true);
    setFailed([]);
    // A refusal of the whole, such as staying with an unsaved editor, leaves everything as it is.
    const answer = await onDeleteProjects(chosen).catch(() => null);
    // Reached after a refusal as well, since the catch above turns it into null. The ticks are
    // then untouched for another try.
    setBusy(false);
    if (!answer) return;
    setFailed(answer.failed);
    // If two of five chosen projects fail, those two stay ticked and the next press sends just
    // them, provided they are still listed.
    setSelected(new Set(answer.failed.map(({ projectId }) => projectId)));
    if (answer.failed.length > 0) return;
    onCompleted(answer);
    onClose();
  };

  return (
    <Dialog
      open={open}
      title="批量删除项目"
      busy={isBusy}
      onClose={onClose}
      actionId={`${idPrefix}.batch-delete-dialog`}
      footer={
        <>
          <Button onClick={onClose} disabled={isBusy}>
            {t('取消')}
          </Button>
          <Button look="danger" busy={isBusy} disabled={chosen.length === 0} onClick={() => void remove()}>
            {isBusy ? t('正在删除…') : `${t('删除所选（')}${chosen.length}${t('）')}`}
          </Button>
        </>
      }
    >
      <p>{t('一次选择多个项目，确认后永久删除所选项及其创作页、聊天和项目内资产。删除后无法恢复。')}</p>
      <div className="batch-delete-count">
        <span>
          {t('已选')} {chosen.length} / {projects.length} {t('项')}
        </span>
        <Button
          size="s"
          look="quiet"
          disabled={isBusy || projects.length === 0}
          actionId={`${idPrefix}.batch-delete-toggle-all`}
          onClick={() => setSelected(new Set(areAllChosen ? [] : projects.map(({ projectId }) => projectId)))}
        >
          {t(areAllChosen ? '清空选择' : '全选')}
        </Button>
      </div>
      <ul className="batch-delete-list">
        {projects.map((project) => (
          <li key={project.projectId}>
            <SettingsCheckbox
              label={nameOf(project)}
              checked={selected.has(project.projectId)}
              disabled={isBusy}
              actionId={`${idPrefix}.batch-delete-select`}
              onChange={(isIn) => toggle(project.projectId, isIn)}
            />
          </li>
        ))}
      </ul>
      {failed.length > 0 && (
        <div className="batch-delete-failures" role="alert">
          <p>{t('以下项目没有删除：')}</p>
          {failed.map(({ projectId, reason }) => (
            <p key={projectId}>
              {nameOf(projects.find((project) => project.projectId === projectId) ?? { projectId })}
              {t('：')}
              {t(projectFailure(reason))}
            </p>
          ))}
        </div>
      )}
    </Dialog>
  );
}
