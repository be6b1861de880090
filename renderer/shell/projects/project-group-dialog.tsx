/*
 * Moves one project into a group, named by typing or picked from the buttons of existing groups.
 * The primary button, the form's submit and the group buttons all run through `choose`, which
 * passes the project id and the name to `onChoose` and closes only on a true answer. The dialog is
 * open as long as `project` is set, so the parent has to clear it in `onClose`.
 */
import { useState } from 'react';
import { MAX_GROUP_NAME_LENGTH } from '../../../config/contracts/limits.ts';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';

export interface ProjectGroupDialogProps {
  /** The project to move; none while the dialog is closed. */
  project: ProjectSummary | null;
  groups: readonly string[];
  onChoose: (projectId: string, group: string) => Promise<boolean>;
  onClose: () => void;
}

/** Puts a project under a heading of the sidebar, an existing one or a new one. */
export function ProjectGroupDialog({ project, groups, onChoose, onClose }: ProjectGroupDialogProps) {
  const t = useTranslate();
  const [name, setName] = useState('');
  const [isBusy, setBusy] = useState(false);
  const choose = async (group: string) => {
    // Enter in the field submits the form without regard to the disabled footer button, so blank
    // names and repeated attempts are stopped here.
    if (!project || isBusy || !group.trim()) return;
    setBusy(true);
    const isDone = await onChoose(project.projectId, group);
    setBusy(false);
    // A false answer leaves the dialog open with the typed name still in it.
    if (!isDone) return;
    setName('');
    onClose();
  };
  return (
    <Dialog
      open={project !== null}
      title="移入项目组"
      size="s"
      busy={isBusy}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose} disabled={isBusy}>
            {t('取消')}
          </Button>
          <Button look="primary" busy={isBusy} disabled={!name.trim()} onClick={() => void choose(name)}>
            {t('移入')}
          </Button>
        </>
      }
    >
      <form
        className="project-group-form"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void choose(name);
        }}
      >
        <TextField
          label="项目组名称"
          value={name}
          maxLength={MAX_GROUP_NAME_LENGTH}
          onValueChange={setName}
          data-initial-focus=""
        />
      </form>
      {groups.length > 0 && (
        <div className="project-groups">
          {groups.map((group) => (
            <Button key={group} size="s" disabled={isBusy} onClick={() => void choose(group)}>
              {group}
            </Button>
          ))}
        </div>
      )}
    </Dialog>
  );
}
