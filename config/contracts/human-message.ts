// Which failure texts may be shown to a person as they are.

const CHINESE = /[\u4e00-\u9fff]/;
const DRIVE_PATH = /[a-z]:[\\/]/i;
const ADDRESS = /\b(?:https?|file):\/\//i;
const CODE_WORD = /\b[A-Z][A-Z0-9_]{4,}\b/;

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error ?? '');
}

/** The failure's own words when they are a Chinese sentence without paths, addresses or codes. */
export function humanMessage(error: unknown, fallback: string): string {
  const text = errorText(error);
  const shown = CHINESE.test(text) && !DRIVE_PATH.test(text) && !ADDRESS.test(text) && !CODE_WORD.test(text);
  return shown ? text : fallback;
}
