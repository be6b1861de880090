import { Check } from 'lucide-react';
import type { CanvasDirectoryEntry, ProjectSummary } from '../../config/contracts/project-answers.ts';
import { useTranslate } from '../i18n/language.tsx';
import { shownProjectTitle } from '../model/project/project-title.ts';
import { shownCanvasName } from '../shell/projects/project-names.ts';
import { Icon } from '../ui/controls/icon.tsx';
import { MobileSheetDialog } from './mobile-sheet-dialog.tsx';

export interface MobilePlaceSheetProps {
  projects: readonly ProjectSummary[];
  projectId: string;
  canvases: readonly CanvasDirectoryEntry[];
  canvasId: string;
  onChoose: (projectId: string, canvasId?: string) => void;
  onClose: () => void;
}

/** Which canvas the phone shows. */
export function MobilePlaceSheet(props: MobilePlaceSheetProps) {
  const { projects, projectId, canvases, canvasId, onChoose, onClose } = props;
  const t = useTranslate();
  return (
    <MobileSheetDialog title="项目与画布" closeLabel="关闭" onClose={onClose}>
      <ul className="mobile-places">
        {projects.map((project) => {
          const isOpen = project.projectId === projectId;
          return (
            <li key={project.projectId}>
              <button
                type="button"
                disabled={project.unavailable}
                aria-current={isOpen || undefined}
                onClick={() => onChoose(project.projectId)}
              >
                <strong>{shownProjectTitle(project.title ?? '', t)}</strong>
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
