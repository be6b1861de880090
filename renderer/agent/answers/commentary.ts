// What a program says of its work while it is at it.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';

export const COMMENTARY_PAGE = 200;
const PREVIEW = 90;

/**
 * Both marks in data must match, and empty text doesn't count.
 */
export function isCommentary({ role, kind, text, data }: AgentChatMessage): boolean {
  const { phase, source } = objectOf(data);
  const isOwn = phase === 'commentary' && source === 'codex-app-server';
  return role === 'assistant' && kind === 'progress' && isOwn && text !== '';
}

/**
 * The length counts characters of the raw text, so the cut comes before line ends are unified.
 * Empty text gives one empty paragraph.
 */
export const commentaryParagraphs = (text: string, length: number): string[] =>
  text
    .slice(0, length)
    .replaceAll(/\r\n?/g, '\n')
    .trimEnd()
    .split(/\n[ \t]*\n+/);

/**
 * Spaces shrink after the cut, so it may be shorter than 90.
 */
export const commentaryPreview = (text: string): string => text.slice(0, PREVIEW).replaceAll(/\s+/g, ' ');
