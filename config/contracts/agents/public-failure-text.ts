// What an agent or a service said may hold keys, addresses and paths of this machine. People and agents get it without.
import { withoutSecretTexts } from '../values/secret-texts.ts';

export const MAX_AGENT_FAILURE_REASON_LENGTH = 1200;

const HIDDEN = '[已隐藏]';
const ADDRESS = /https?:\/\/[^\s<>"']+/gi;
const STATED_KEY = /(API\s+key\s+(?:provided|is)\s*:?\s*)[^\s,;]+/gi;
const LOCAL_PATH = /[a-z]:[\\/][^\s<>"']+/gi;
/** Frames of a stack, as JavaScript and Python print them. */
const STACK_LINE = /^\s*(?:at\s|Traceback\b|File\s+["'])/i;

export function redactAgentPublicText(value: unknown): string {
  const text = formOf(value).replaceAll('\r', '').replace(ADDRESS, '[服务地址已隐藏]');
  return withoutSecretTexts(text, HIDDEN)
    .replace(STATED_KEY, `$1${HIDDEN}`)
    .replace(LOCAL_PATH, '[本地路径已隐藏]');
}

/** The cause of a failure, without its stack. */
export function safeAgentFailureReason(value: unknown, maxLength = MAX_AGENT_FAILURE_REASON_LENGTH): string {
  const lines = formOf(value).replaceAll('\r', '').split('\n');
  const told = lines.filter((line) => !STACK_LINE.test(line)).join('\n');
  return redactAgentPublicText(told).trim().slice(0, maxLength);
}

function formOf(value: unknown): string {
  try {
    return value ? String(value) : '';
  } catch {
    return '';
  }
}
