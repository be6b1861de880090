import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { Translate } from '../../i18n/translate.ts';

export const FIRST_PROJECT_TITLE = '我的项目';
export const UNTITLED_PROJECT = '未命名项目';

const GIVEN = new RegExp(`^(${FIRST_PROJECT_TITLE}|${UNTITLED_PROJECT})( \\d+)?$`);
export const GIVEN_CANVAS_NAME = /^画布(\d+)$/;

const SEEN = /[^\s\p{Default_Ignorable_Code_Point}\p{Cc}\p{Cf}\u2800]/u;

/** Of signs alone that nobody sees: its row would look empty. */
export const isUnseenName = (name: string): boolean => name !== '' && !SEEN.test(name);

/** A name that nobody has chosen follows the language of its reader. */
export function shownProjectTitle(title: string, t: Translate): string {
  if (isUnseenName(title)) return t(UNTITLED_PROJECT);
  const [, given, number = ''] = GIVEN.exec(title) ?? [];
  return given ? t(given) + number : title;
}

/** What somebody has called the canvas, or else its project: a film that is made there is about this. */
export async function chosenNameOf(
  { projectId, canvasId }: { projectId: string; canvasId: string },
  backend: Pick<LocalBackend, 'projectCanvasList' | 'projectList'>,
): Promise<string | undefined> {
  const [{ canvases }, projects] = await Promise.all([
    backend.projectCanvasList({ projectId }),
    backend.projectList(),
  ]);
  const canvas = canvases.find((each) => each.canvasId === canvasId)?.displayName;
  if (canvas && !GIVEN_CANVAS_NAME.test(canvas)) return canvas;
  const project = projects.find((each) => each.projectId === projectId)?.title;
  return project && !GIVEN.test(project) ? project : undefined;
}
