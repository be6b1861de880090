// A message that names a skill as "$name" is answered as the skill says.
import { isText, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';

const NAMED = /(?<=^|\s)[$/]([a-z0-9][a-z0-9-]{0,79})(?=\s|$)/g;
const MAX_TEXT = 24_000;
const HEAD = '\n\nThe user has chosen the skill "{name}" for this message. Follow its instructions:\n';

export const skillsNamedIn = (text: string): string[] => [
  ...new Set([...text.matchAll(NAMED)].map(([, name]) => name!)),
];

/** Nothing for words that only look like one. */
export async function skillInstructions(text: string, backend: LocalBackend | undefined): Promise<string> {
  let told = '';
  for (const name of skillsNamedIn(text)) {
    const answer = await backend?.skillFileContent?.({ name, path: 'SKILL.md' }).catch(() => undefined);
    const { content } = objectOf(answer);
    if (isText(content)) told += HEAD.replace('{name}', name) + content.slice(0, MAX_TEXT);
  }
  return told;
}
