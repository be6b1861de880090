// Finds keys, tokens and passwords in what a program or a service said: for logs, for answers, and for reports.

const NAME = '(?:(?:api|access|secret)[_-]?key|token|password|passwd|secret|credentials?|authorization)';
/** After a name. JSON that stands within other JSON has backslashes before its quotes. */
const SEPARATOR = String.raw`\\*["']?\s*[=:]`;
const VALUE = [
  String.raw`\[(?:redacted|已隐藏)\]`,
  String.raw`"(?:[^"\\]|\\[^])*"`,
  String.raw`'(?:[^'\\]|\\[^])*'`,
  String.raw`(?<escape>\\+)(?<quote>["'])[^]*?(?<!\\)\k<escape>\k<quote>`,
  // A brace at the end belongs to the record around it.
  String.raw`(?:(?:Basic|Token|Key)\s+)?(?:[^\s,;，；、。！？}]|\}(?![\s,;}\]"'\\]|$))+`,
].join('|');

const BEARER = /\bBearer\s+[^\s,;"'\\]+/gi;
const PREFIXED = new RegExp(
  String.raw`\b((?:sk-|hf_|oc_sk_|(?:sk|pk|ghp|xox[a-z])[-_](?=[\w-]{12}))[\w-]+)(${SEPARATOR})?`,
  'gi',
);
const NAMED = new RegExp(String.raw`(${NAME}${SEPARATOR}\s*)(?:${VALUE})`, 'gi');
const IS_NAME = new RegExp(`${NAME}$`, 'i');

/** The text with `hidden` in place of each secret. */
export function withoutSecretTexts(text: string, hidden: string): string {
  return text
    .replace(BEARER, `Bearer ${hidden}`)
    .replace(PREFIXED, (whole, word: string, separator = '') =>
      // "HF_TOKEN=" begins like a token, and names one.
      separator && IS_NAME.test(word) ? whole : hidden + separator,
    )
    .replace(NAMED, (_, head: string) => head + hidden);
}

/** Whether what stands under this name is a secret. */
export const isSecretName = (name: string): boolean => IS_NAME.test(name);

/** Whether the text is a key or a token, and nothing else. */
export const isSecretText = (text: string): boolean =>
  text !== '' && /^(?:Bearer )?$/.test(withoutSecretTexts(text.trim(), ''));
