/*
 * Lets the user pick a project, or another canvas of the open one, from a list that a search can
 * narrow. The sheet keeps nothing but the search text; what is open comes in as props and a choice
 * goes out through onChoose. It doesn't close itself after a choice.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import type { CanvasDirectoryEntry, ProjectSummary } from '../../config/contracts/project-answers.ts';
import { useTranslate } from '../i18n/language.tsx';
import { shownProjectTitle } from '../model/project/project-title.ts';
import { shownCanvasName } from '../shell/projects/project-names.ts';
import { TextField } from '../ui/controls/field.tsx';
import { Icon } from '../ui/controls/icon.tsx';
import { MobileSheetDialog } from './mobile-sheet-dialog.tsx';

export interface MobilePlaceSheetProps {
  projects: readonly ProjectSummary[];
  projectId: string;
  canvases: readonly CanvasDirectoryEntry[];
  canvasId: string;
  /**
   * Without a canvasId only the project is chosen, and which of its canvases to show is left to
   * the caller.
   */
  onChoose: (projectId: string, canvasId?: string) => void;
  onClose: () => void;
}

/** Fewer are seen at a glance. */
const LEAST_SEARCHED = 6;

/** Which canvas the phone shows. */
export function MobilePlaceSheet(props: MobilePlaceSheetProps) {
  const { projects, projectId, canvases, canvasId, onChoose, onClose } = props;
  const t = useTranslate();
  const [search, setSearch] = useState('');
  // Spaces around the words and capitals don't count, so " POST " finds "Poster". An empty search
  // is contained in every title and keeps the whole list.
  const wanted = search.trim().toLowerCase();
  // The search runs over the title as it is displayed, including what is shown for a project that
  // has none.
  const titleOf = ({ title }: ProjectSummary) => shownProjectTitle(title ?? '', t);
  const found = projects.filter((project) => titleOf(project).toLowerCase().includes(wanted));
  // The search field depends on the number of all projects, not of those found, so it can't vanish
  // while somebody types. It appears from the seventh project on.
  return (
    <MobileSheetDialog title="项目与画布" closeLabel="关闭" onClose={onClose}>
      {projects.length > LEAST_SEARCHED && (
        <TextField label="搜索项目" type="search" value={search} onValueChange={setSearch} />
      )}
      {found.length === 0 && <p role="status">{t('没有匹配的项目')}</p>}
      <ul className="mobile-places">
        {found.map((project) => {
          // The canvases passed in are listed under this project alone, and only if there is a
          // choice between at least two.
          const isOpen = project.projectId === projectId;
          return (
            <li key={project.projectId}>
              <button
                type="button"
                disabled={project.unavailable}
                aria-current={isOpen || undefined}
                onClick={() => onChoose(project.projectId)}
              >
                <strong>{titleOf(project)}</strong>
              </button>
              {isOpen && canvases.length > 1 && (
                <ul>
                  {canvases.map((canvas) => (
                    <li key={canvas.canvasId}>
                      <button
                        type="button"
                        aria-current={canvas.canvasId === canvasId || undefined}
                        onClick={() => onChoose(projectId, canvas.canvasId)}
                      >
                        {shownCanvasName(canvas.displayName, t)}
                        {canvas.canvasId === canvasId && <Icon icon={Check} />}
                      </button>
                    </li>
                  ))}
                </ul>
              )}
            </li>
          );
        })}
      </ul>
    </MobileSheetDialog>
  );
}
