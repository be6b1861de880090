// What an agent or a service said may hold keys, addresses and paths of this machine. People and agents get it without.

export const MAX_AGENT_FAILURE_REASON_LENGTH = 1200;

const HIDDEN = '[已隐藏]';
const KEY_PREFIXES = ['sk-', 'hf_', 'oc_sk_'];
const SECRET = `(?:api[_-]?key|access[_-]?token|token|password|secret|authorization)`;
const VALUE = String.raw`(?:\[已隐藏\]|"[^"]*"|'[^']*'|[^\s,;，；、。！？}]+)`;

const MASKS: readonly (readonly [RegExp, string])[] = [
  [/\r/g, ''],
  [/https?:\/\/[^\s<>"']+/gi, '[服务地址已隐藏]'],
  [/\bBearer\s+[^\s,;"']+/gi, `Bearer ${HIDDEN}`],
  [new RegExp(String.raw`\b(?:${KEY_PREFIXES.join('|')})[\w-]+`, 'gi'), HIDDEN],
  [new RegExp(String.raw`(${SECRET}["']?\s*[=:]\s*)${VALUE}`, 'gi'), `$1${HIDDEN}`],
  [/(API\s+key\s+(?:provided|is)\s*:?\s*)[^\s,;]+/gi, `$1${HIDDEN}`],
  [/[a-z]:[\\/][^\s<>"']+/gi, '[本地路径已隐藏]'],
];
/** Frames of a stack, as JavaScript and Python print them. */
const STACK_LINE = /^\s*(?:at\s|Traceback\b|File\s+["'])/i;

export const redactAgentPublicText = (value: unknown): string =>
  MASKS.reduce((text, [pattern, mask]) => text.replace(pattern, mask), formOf(value));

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
