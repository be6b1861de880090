/*
 * Shows the open project's name on a button that opens a list for switching projects or creating
 * one. The focus rests on the list while `activeIndex` moves a mark over its rows, by arrow keys
 * or by pointer. Key presses bubble to the element around the list, which hands them to
 * `handleProjectSwitcherKey` with callbacks into this component's state. Choosing a project closes
 * the list before the workspace is asked to switch.
 */
import { Check, ChevronDown, Plus } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { focusableElements, focusQuietly } from '../../ui/surfaces/focus.ts';
import '../../ui/surfaces/menu.css';
import { Popover } from '../../ui/surfaces/popover.tsx';
import './project-switcher.css';
import type { SidebarOperations } from '../sidebar/sidebar-operations.ts';
import { useActiveProject, useProjectCatalog } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import { handleProjectSwitcherKey } from './project-switcher-keys.ts';

export interface ProjectSwitcherProps {
  workspace: Workspace;
  operations: SidebarOperations;
}

const WIDTH = 288;

/** The name of the open project; opens the list of all. */
export function ProjectSwitcher({ workspace, operations }: ProjectSwitcherProps) {
  const t = useTranslate();
  const { projects } = useProjectCatalog(workspace);
  const { activeProjectId: openId } = useActiveProject(workspace);
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // −1 stands for no marked row; the list then names no active descendant.
  const [activeIndex, setActiveIndex] = useState(-1);
  const openProject = projects.find(({ projectId }) => projectId === openId);
  // Until the list tells of it, it has no name.
  const title = openProject ? openProject.title || openId : '';
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Runs before the browser paints, so the list appears already scrolled to the open project. It
    // depends on `isOpen` alone, so changes to the projects don't move the list under the user.
    if (isOpen) list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'center' });
  }, [isOpen]);

  const close = () => setOpen(false);
  const activate = (projectId: string) => {
    close();
    workspace.selectProject(projectId);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    // On the button below the list it is for the button.
    if (event.key === 'Enter' && event.target instanceof HTMLButtonElement) return;
    // Collected anew at each key press. If the focused element isn't among them, `indexOf` gives
    // −1 and Tab goes to the first control, or with Shift to the last.
    const controls = focusableElements(event.currentTarget);
    const isTaken = handleProjectSwitcherKey(event, {
      close,
      focus: (index) => focusQuietly(controls[index]),
      currentFocusIndex: controls.indexOf(document.activeElement as HTMLElement),
      focusableCount: controls.length,
      projects,
      activeIndex,
      setActiveIndex(index) {
        setActiveIndex(index);
        // The index fits because each project is drawn as exactly one option, in the same order.
        // This has to run during the event, since React clears `currentTarget` afterwards.
        event.currentTarget.querySelectorAll('[role="option"]')[index]?.scrollIntoView({ block: 'nearest' });
      },
      // Enter on an unavailable project never gets here, as the key handler turns it down; a click
      // makes that check in the row itself.
      activate: (project) => activate(project.projectId),
    });
    // Keeps handlers further out from acting on the same Escape or Tab. Keys that weren't taken
    // travel on.
    if (isTaken) event.stopPropagation();
  };
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="project-switcher-trigger"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-label={`${t('切换项目')} ${title}`}
        data-action-ui-id="shell.project-switcher"
        onClick={() => {
          // Each press puts the mark back on the open project: with B open in A, B, C it is 1. An
          // unlisted project gives −1, from where the down arrow starts at the first row and the
          // up arrow at the last.
          setActiveIndex(projects.findIndex(({ projectId }) => projectId === openId));
          setOpen(!isOpen);
        }}
      >
        <span>{title}</span>
        <Icon icon={ChevronDown} size="menu" />
      </button>
      <Popover
        open={isOpen}
        onClose={close}
        anchor={trigger}
        label="切换项目"
        side="bottom"
        width={WIDTH}
        className="project-switcher"
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: keys of the list within */}
        <div onKeyDown={onKeyDown}>
          <div
            ref={list}
            className="project-switcher-list"
            role="listbox"
            tabIndex={0}
            aria-label={t('项目')}
            aria-activedescendant={activeIndex >= 0 ? `project-option-${activeIndex}` : undefined}
            data-initial-focus=""
          >
            {projects.map(({ projectId, title: name, unavailable }, index) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the list takes the keys
              // biome-ignore lint/a11y/useFocusableInteractive: the list keeps the focus
              <div
                key={projectId}
                id={`project-option-${index}`}
                className="ui-menu-item"
                role="option"
                aria-selected={projectId === openId}
                aria-disabled={unavailable}
                data-active={index === activeIndex || undefined}
                onPointerMove={() => setActiveIndex(index)}
                onClick={() => !unavailable && activate(projectId)}
              >
                <span className="ui-menu-label">{name || projectId}</span>
                {projectId === openId && <Icon icon={Check} size="menu" />}
              </div>
            ))}
          </div>
          <hr className="ui-menu-line" />
          <button
            type="button"
            className="ui-menu-item"
            onClick={() => {
              close();
              void operations.handleCreateProject();
            }}
          >
            <Icon icon={Plus} size="menu" />
            <span className="ui-menu-label">{t('新建项目')}</span>
          </button>
        </div>
      </Popover>
    </>
  );
}
