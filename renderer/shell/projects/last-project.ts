// Which project a window begins with.
import { DEFAULT_PROJECT_ID, PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { forget, recall, remember } from '../../backend/stored-text.ts';
import { readWorkspaceQuery } from './project-switch.ts';

const ACTIVE_PROJECT_KEY = 'quillion:active-project';
/** The project whose window hasn't come to rest yet, and since when: "id time". */
const OPENING_KEY = 'quillion:opening-project';

/** Comes into being as the first one does, where that one can't be shown any more: from here its user gets to all others. */
export const SPARE_PROJECT_ID = 'default-2';

/** Nobody waits longer for a project to be drawn. */
const PATIENCE_MS = 15_000;
/** What opens by itself beside the canvas, such as its conversation, is drawn by then. */
const REST_MS = 5000;
/** Another window may be opening the same project at this moment. */
const MOMENT_MS = 30_000;

/**
 * The project that the address names, else the one that this window showed, else the one that any showed last; but not one that has
 * held up its window until that was ended. Somebody else's may do so at each start, and keep its user from all others.
 */
export function firstProject(page: Window): string {
  const { projectId, workspaceRequested } = readWorkspaceQuery(page.location.search);
  if (projectId || workspaceRequested) return projectId || DEFAULT_PROJECT_ID;
  const last = lastProject(page);
  const { id, since } = openingIn(page);
  return id !== last || Date.now() - since <= MOMENT_MS ? last : otherThan(last);
}

/** The next start of this window, and of the application, begins with another project than the last one. */
export function beginElsewhere(page: Window): void {
  const other = otherThan(lastProject(page));
  for (const place of placesOf(page)) remember(ACTIVE_PROJECT_KEY, other, place);
}

function lastProject(page: Window): string {
  const stored = placesOf(page).map((place) => recall(ACTIVE_PROJECT_KEY, place));
  return stored.find((id) => id && PROJECT_ID.test(id)) ?? DEFAULT_PROJECT_ID;
}

const otherThan = (projectId: string): string =>
  projectId === DEFAULT_PROJECT_ID ? SPARE_PROJECT_ID : DEFAULT_PROJECT_ID;

/** For this window when it loads again, and for the next start, once it has been drawn. */
export function rememberProject(page: Window, projectId: string, isShown: () => boolean): void {
  // What nobody sees isn't drawn.
  if (page.document.hidden) {
    page.addEventListener('visibilitychange', () => rememberProject(page, projectId, isShown), {
      once: true,
    });
    return;
  }
  const begun = performance.now();
  const forGood = () => page.localStorage;
  // However often it is tried.
  if (openingIn(page).id !== projectId) remember(OPENING_KEY, `${projectId} ${Date.now()}`, forGood);
  const noteRest = () => forget(OPENING_KEY, forGood);
  const noteDrawn = () => {
    setTimeout(noteRest, REST_MS);
    if (!isShown() || performance.now() - begun > PATIENCE_MS) return;
    for (const place of placesOf(page)) remember(ACTIVE_PROJECT_KEY, projectId, place);
  };
  page.addEventListener('pagehide', noteRest, { once: true });
  // What is drawn for a frame is drawn between its call and the next task.
  page.requestAnimationFrame(() => page.requestAnimationFrame(() => setTimeout(noteDrawn)));
}

function openingIn(page: Window): { id: string; since: number } {
  const [id = '', since] = (recall(OPENING_KEY, () => page.localStorage) ?? '').split(' ');
  return { id, since: Number(since) };
}

const placesOf = (page: Window) => [() => page.sessionStorage, () => page.localStorage];
