import type { Translate } from '../../i18n/translate.ts';

export const FIRST_PROJECT_TITLE = '我的项目';
export const UNTITLED_PROJECT = '未命名项目';

const GIVEN = new RegExp(`^(${FIRST_PROJECT_TITLE}|${UNTITLED_PROJECT})( \\d+)?$`);

/** A name that nobody has chosen follows the language of its reader. */
export function shownProjectTitle(title: string, t: Translate): string {
  const [, given, number = ''] = GIVEN.exec(title) ?? [];
  return given ? t(given) + number : title;
}
