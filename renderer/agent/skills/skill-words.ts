// An agent is told of a skill by a word such as "$video-deconstruct". Its user reads what the skill is called.
import { wishOf } from '../../chat/put-in.ts';
import { translateHere } from '../../i18n/translate.ts';
import { presentSkill } from './skill-presentation.ts';

const WORD = /(?<!\S)\$([a-z\d][\w-]*)(?!\S)/gi;

export interface SkillWord {
  /** As it stands in the message. */
  readonly text: string;
  readonly name: string;
}

/** What is written, in its order. Words for skills that bring no name along stay as they are. */
export function partsWithSkills(written: string): readonly (string | SkillWord)[] {
  const parts: (string | SkillWord)[] = [];
  let end = 0;
  for (const { 0: text, 1: id = '', index } of written.matchAll(WORD)) {
    const { title } = presentSkill(id);
    if (title === id) continue;
    parts.push(written.slice(end, index), { text, name: translateHere(title) });
    end = index + text.length;
  }
  return [...parts, written.slice(end)].filter((part) => part !== '');
}

export const withSkillNames = (written: string, shown = (name: string) => name): string =>
  partsWithSkills(written)
    .map((part) => (typeof part === 'string' ? part : shown(part.name)))
    .join('');

/** What was asked for, as one reads it in a line. */
export const shownWishOf = (message: string): string => withSkillNames(wishOf(message));
