// Names and ids that the shell gives to new projects and canvases.
import { wishOf } from '../../chat/put-in.ts';
import type { Translate } from '../../i18n/translate.ts';
import { GIVEN_CANVAS_NAME, isUnseenName } from '../../model/project/project-title.ts';

const MAX_TITLE_LENGTH = 40;
const MAX_SLUG_LENGTH = 32;

/** Unnamed canvases are stored as the store names a project's first one, and shown in the user's language. */
export function nextCanvasName(taken: Iterable<string>): string {
  const names = new Set(taken);
  let number = 1;
  while (names.has(`画布${number}`)) number += 1;
  return `画布${number}`;
}

export function shownCanvasName(displayName: string, t: Translate): string {
  if (isUnseenName(displayName)) return t('画布');
  const number = GIVEN_CANVAS_NAME.exec(displayName)?.[1];
  return number ? `${t('画布')} ${number}` : displayName;
}

/** The first line of what the user wants to make. */
export function titleFromPrompt(prompt: string): string {
  const [line = ''] = wishOf(prompt).split(/\r?\n/, 1);
  const letters = [...line.trim()];
  return letters.length > MAX_TITLE_LENGTH ? `${letters.slice(0, MAX_TITLE_LENGTH).join('')}…` : line.trim();
}

/** Short enough that the ids of the project's canvases, which begin with it, stay valid. */
export function newProjectId(title: string, now = Date.now(), random = Math.random()): string {
  const slug = title
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+/, '')
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/-+$/, '');
  const mark = Math.floor(random * 36 ** 3).toString(36);
  return `${slug || 'project'}-${now.toString(36)}${mark.padStart(3, '0')}`;
}

export const newCanvasId = (projectId: string, now = Date.now()): string =>
  `${projectId}-c${now.toString(36)}`;
