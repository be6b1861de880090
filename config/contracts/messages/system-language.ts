import type { Language } from './message-table.ts';

/** The first of the user's languages that Fabrio speaks; English for whoever reads neither. */
export function systemLanguage(tags: readonly string[]): Language {
  const spoken = tags.map((tag) => tag.slice(0, 2).toLowerCase());
  return spoken.find((tag): tag is Language => tag === 'zh' || tag === 'en') ?? 'en';
}
