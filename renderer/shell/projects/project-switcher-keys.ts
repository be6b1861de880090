// Keys of the list in which one switches projects: the arrows move a mark, and the focus stays where it is.
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';

type SwitcherProject = Pick<ProjectSummary, 'unavailable'>;

export interface ProjectSwitcher<Project extends SwitcherProject> {
  close(): void;
  focus(index: number): void;
  currentFocusIndex: number;
  focusableCount: number;
  projects: readonly Project[];
  activeIndex: number;
  setActiveIndex(index: number): void;
  activate(project: Project): void;
}

type SwitcherKey = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'preventDefault'>;

/** Answers whether the key was for the switcher. */
export function handleProjectSwitcherKey<Project extends SwitcherProject>(
  event: SwitcherKey,
  switcher: ProjectSwitcher<Project>,
): boolean {
  const { projects, activeIndex } = switcher;
  switch (event.key) {
    case 'Escape':
      switcher.close();
      break;
    case 'Tab':
      switcher.focus(nextFocusIndex(switcher.currentFocusIndex, switcher.focusableCount, event.shiftKey));
      break;
    case 'ArrowDown':
    case 'ArrowUp': {
      const next = nextProjectIndex(projects, activeIndex, event.key === 'ArrowDown' ? 1 : -1);
      if (next >= 0) switcher.setActiveIndex(next);
      break;
    }
    case 'Enter': {
      const project = projects[activeIndex];
      if (!project || project.unavailable) return false;
      switcher.activate(project);
      break;
    }
    default:
      return false;
  }
  event.preventDefault();
  return true;
}

export function nextFocusIndex(current: number, count: number, backwards: boolean): number {
  if (count === 0) return -1;
  if (current < 0) return backwards ? count - 1 : 0;
  return (current + (backwards ? -1 : 1) + count) % count;
}

/** The next project that can be opened, around the ends; −1 when there is none. */
export function nextProjectIndex(projects: readonly SwitcherProject[], from: number, step: 1 | -1): number {
  const start = from < 0 && step < 0 ? 0 : from;
  for (let tried = 1; tried <= projects.length; tried += 1) {
    const index = (start + step * tried + projects.length * tried) % projects.length;
    if (!projects[index]!.unavailable) return index;
  }
  return -1;
}
