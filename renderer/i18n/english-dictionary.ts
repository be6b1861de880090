import { SETTINGS_ENGLISH } from './english/settings.ts';
import { SHELL_ENGLISH } from './english/shell.ts';
import { UI_ENGLISH } from './english/ui.ts';

/**
 * English by the exact Chinese text. Each area of the page keeps its own file in `english/`; a text
 * without an entry is shown in Chinese.
 */
export const ENGLISH_DICTIONARY: ReadonlyMap<string, string> = new Map(
  [UI_ENGLISH, SETTINGS_ENGLISH, SHELL_ENGLISH].flatMap((area) => Object.entries(area)),
);
