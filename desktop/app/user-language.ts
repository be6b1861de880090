// What the user reads, also before the first window and after the last one: what the windows have spoken last is kept.
// Before that it is what the system speaks.
import { readFileSync } from 'node:fs';
import { systemLanguage } from '../../config/contracts/messages/system-language.ts';
import { replaceFileSync } from '../../local-backend/files/atomic-file.ts';
import type { AppWindow } from '../runtime/desktop-runtime.ts';
import { languageOf } from './dialog-texts.ts';

export interface UserLanguage {
  /** A tag, like that of a window. */
  readonly language: string;
  follow(window: Pick<AppWindow, 'on' | 'language'>): void;
  onChange(listener: () => void): void;
}

export function createUserLanguage(file: string): UserLanguage {
  const listeners: (() => void)[] = [];
  let language = kept(file) || systemLanguage([Intl.DateTimeFormat().resolvedOptions().locale]);
  function hear(tag: string): void {
    // A window that is just being loaded speaks none.
    if (!tag || languageOf({ language: tag }) === languageOf({ language })) return;
    language = tag;
    for (const listener of listeners) listener();
    try {
      replaceFileSync(file, tag, `${file}.tmp`);
    } catch (error) {
      console.warn('[desktop] language not kept:', error);
    }
  }
  return Object.freeze({
    get language() {
      return language;
    },
    follow: (window: Pick<AppWindow, 'on' | 'language'>) =>
      void window.on('state', () => hear(window.language)),
    onChange: (listener: () => void) => void listeners.push(listener),
  });
}

function kept(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}
