// Which project a window begins with.
import { DEFAULT_PROJECT_ID, PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { recall, remember } from '../../backend/stored-text.ts';
import { readWorkspaceQuery } from './project-switch.ts';

const ACTIVE_PROJECT_KEY = 'quillion:active-project';

/** The project that the address names, else the one that this window showed, else the one that any showed last. */
export function firstProject(page: Window): string {
  const { projectId, workspaceRequested } = readWorkspaceQuery(page.location.search);
  if (projectId || workspaceRequested) return projectId || DEFAULT_PROJECT_ID;
  const stored = placesOf(page).map((place) => recall(ACTIVE_PROJECT_KEY, place));
  return stored.find((id) => id && PROJECT_ID.test(id)) ?? DEFAULT_PROJECT_ID;
}

/** Nobody waits longer for a project to be drawn. */
const PATIENCE_MS = 15_000;

/**
 * For this window when it loads again, and for the next start; but only once it has been drawn. One that holds up the window for
 * minutes, as somebody else's may, would do so at each start, and keep its user from all others.
 */
export function rememberProject(page: Window, projectId: string, isShown: () => boolean): void {
  const since = performance.now();
  const noteDrawn = () => {
    if (!isShown() || performance.now() - since > PATIENCE_MS) return;
    for (const place of placesOf(page)) remember(ACTIVE_PROJECT_KEY, projectId, place);
  };
  // What is drawn for a frame is drawn between its call and the next task.
  page.requestAnimationFrame(() => page.requestAnimationFrame(() => setTimeout(noteDrawn)));
}

const placesOf = (page: Window) => [() => page.sessionStorage, () => page.localStorage];
