// Takes out of a program's words what only its owner should read: secrets, addresses and places on this machine. What is
// left may be shown, stored and handed to agents.
import { withoutSecretTexts } from '../../config/contracts/values/secret-texts.ts';

/** In this order: each rule reads what those before it have left. */
const RULES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/https?:\/\/[^\s"'<>]*/gi, '[url]'],
  [/[a-z]:[\\/][^\r\n"'<>]*/gi, '[local-path]'],
  [/(?:\\\\[^\s\\]+\\|\/(?:home|Users|tmp|var|mnt)\/)[^\r\n"'<>]+/g, '[local-path]'],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they have no place in a message
  [/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, ''],
];

export function withoutPrivateText(text: string): string {
  const open = withoutSecretTexts(text, '[redacted]');
  return RULES.reduce((left, [pattern, replacement]) => left.replace(pattern, replacement), open);
}
