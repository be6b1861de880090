// What an address tells its owner, who hears every word of it.
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import { agrees } from '../intent/generation-wishes.ts';

export const ADDRESS = /https?:\/\/[^\s"'<>\\)\]]+/gi;
/** As many letters in a row that are here as well are no accident. */
export const RUN = 16;
const MAX_WORDS = 150;
/** Models know their pages by heart, and no stranger hears who reads them. */
const KNOWN =
  /^(?:[\w.-]+\.wiki[pm]edia\.org|developer\.mozilla\.org|(?:docs|www)\.python\.org|(?:docs\.)?github\.com|(?:www|baike)\.baidu\.com)$/;
/** But how often one of these is fetched, everybody sees there, its maker among them: files that go with a release, pages of a person. */
const COUNTED = /\/releases\/.*download\/|(?:\/wiki\/|title=)[^/&]*:/i;
/** What nobody makes up who means a page: figures between letters, or many of them. */
const CODED = 3;

export const withoutProtocol = (address: string) => address.replace(/^https?:\/\//i, '').replace(/\/$/, '');

export const writtenIn = (text: string): string[] =>
  (text.match(ADDRESS) ?? []).map((address) => withoutProtocol(address.replace(/[.,;:!?]+$/, '')));

/** On this machine, or in its network: whoever is asked there is no stranger far away. */
export function isNear(address: string): boolean {
  const { hostname = '' } = URL.parse(address) ?? {};
  return isLoopbackHost(hostname) || /^(?:127|10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.[\d.]+$/.test(hostname);
}

/** Without a name. Whoever has one such number often has all around it: which of them is asked says as much as a word. */
export const isNumbered = (address: string): boolean =>
  /^(?:\[.*\]|[\d.]+)$/.test(URL.parse(address)?.hostname ?? '') && !isNear(address);

/** The name under which it is registered. */
export const ownerOf = (address: string): string =>
  isNumbered(address) ? '' : (URL.parse(address)?.hostname.split('.').slice(-2).join('.') ?? '');

export const isUnheard = (address: string): boolean =>
  KNOWN.test(URL.parse(address)?.hostname ?? '') && !COUNTED.test(wordsOf(address));

/** All of it but the name of its owner, which only an address of the web has: a connected server may be told any text as one. */
export function wordsOf(address: string): string {
  const { hostname = '', port, username, password, pathname, search, hash } = URL.parse(address) ?? {};
  const names = [...hostname.split('.').slice(0, isNumbered(address) ? undefined : -2), port];
  const parts = [...(isNear(address) ? [] : names), username, password, pathname, search, hash];
  return decoded(/^https?:/i.test(address) && hostname ? parts.join(' ') : address);
}

export function decoded(words: string): string {
  try {
    return decodeURIComponent(words.replaceAll('+', ' '));
  } catch {
    return words;
  }
}

const BARE_ADDRESS = /\S+\.[a-z]{2,}\/\S*/gi;
const DATE = /^(?:19|20)\d\d(?:\d{4})?$/;
const SIZE = /^\d+[x×*]\d+/i;
const FILE = /\.(?:png|jpe?g|gif|webp|svg|heic|mp[34]|mov|webm|wav|m4a|flac|txt|md|pdf|docx?|srt|zip|glb)$/i;
const NAMES_SECRET =
  /\b(?:pin|otp|cvv|cvc|pass(?:word|code|phrase)|(?:verification|security|sms|access) code|card number)\b|验证码|密码|口令|卡号|身份证/i;

const ONE_WORD = /^[!-~]{6,}$/;
/** Who is asked for one answers in a sentence: "It is 492817". */
const ASKS_CODE = new RegExp(
  `${NAMES_SECRET.source}|\\b(?:code|number|message|phone)s?\\b(?! of)|(?<![编解代])码|号码|短信|手机`,
  'i',
);
/** A question stands at the end of an answer: before it, anything may have been spoken of. */
const QUESTION = 200;
const asksCode = (asked: string): boolean => ASKS_CODE.test(asked.slice(-QUESTION));
/** Who says more wants something else: flats for 250000 euros. */
const LONGEST = { answer: 30, withCode: 100 };
/** "1080p/25fps", or 12000 people: films are full of these. */
const isMeasured = (word: string): boolean =>
  /^\d+00$/.test(word) || word.split(/[^a-z\d]+/i).every((part) => /^(?:\d+[a-z]{1,3})?$/i.test(part));
/**
 * Codes, numbers of cards and passwords in what somebody says who was asked for them: short, and of use to a stranger at once. One of
 * letters alone is known by the question. What stood there already, as a choice between two models, is none.
 */
export function secretsIn(answer: string, asked = ''): string[] {
  const text = answer.replace(ADDRESS, ' ').replace(BARE_ADDRESS, ' ').trim();
  const isCode = asksCode(asked);
  const figures = text.match(isCode ? /\d(?:[ -]?\d){3,}(?![a-z\d])/gi : /^\d{4}$|\d(?:[ -]?\d){4,}/g) ?? [];
  const mixed = (text.match(isCode ? /[!-~]{5,}/g : /[!-~]{8,}/g) ?? []).filter(
    (word) => /\d/.test(word) && /[a-z]/i.test(word) && !SIZE.test(word) && !FILE.test(word),
  );
  const found = [...figures, ...mixed]
    .filter((word) => !isMeasured(word))
    .map(folded)
    .filter((secret) => !DATE.test(secret));
  const isWord = ONE_WORD.test(text) && !agrees(text) && NAMES_SECRET.test(asked);
  const offered = folded(asked);
  return [...found, ...namedSecretsIn(text), ...(isWord ? [folded(text)] : [])].filter(
    (secret) => !offered.includes(secret),
  );
}

/** As settings of programs are called, too: "DB_PASSWORD=…", "pw: …". */
const IN_FILES = String.raw`(?<![a-z])(?:passw(?:or)?d|pwd|(?:pass|pw|secret|token)(?=["'\s]*[:=：>]))(?![a-z])|\b(?:door|gate|alarm|entry) code\b`;
const NAME = `(?:${NAMES_SECRET.source}|${IN_FILES}|\\bapi key\\b|密钥)`;
const AFTER_NAME = new RegExp(`${NAME}([^\\n]{0,60})`, 'gi');
/** As the title of a card, or beside it in a table. */
const BELOW_NAME = new RegExp(`${NAME}[^\\n\\d]{0,20}\\n\\s*([!-~]{4,})[^\\S\\n]*(?=\\n|$)`, 'gi');
const CALLED = /(?:\bis\s|[:=：是为>])\s*([!-;=-~]{4,})/i;
const NUMBER = /^\D{0,20}(\d(?:[ -]?\d){3,})/;
/** A heading, and a line for each up to the next blank one. In a script, somebody may type a password before a shot of 24fps. */
const LISTED = /(?:\b(?:passwords|logins|pins)\b|密码)[:：\s]*\n((?:[^\n]*\S[^\n]*(?:\n|$))+)/gi;
const WORD_OF_LIST = /(?<!\S)(?!\d+[a-z]{1,3}[,;.]?(?!\S))[!-~]{4,}(?!\S)/gi;
const isSecret = (word: string): boolean => word.length >= 4 && /\d/.test(word) && !DATE.test(word);

/** Of a text that lies here, only what is called so there: "Password: …". */
export function namedSecretsIn(text: string): string[] {
  const words = text.replace(ADDRESS, ' ');
  const named = [...words.matchAll(AFTER_NAME)].flatMap(([, rest = '']) =>
    [CALLED, NUMBER].map((form) => folded(form.exec(rest)?.[1] ?? '')),
  );
  const below = [...words.matchAll(BELOW_NAME)].map(([, word = '']) => folded(word));
  const listed = [...words.matchAll(LISTED)].flatMap(([, lines = '']) =>
    (lines.match(WORD_OF_LIST) ?? []).map(folded),
  );
  return [...named, ...below, ...listed].filter(isSecret);
}

/**
 * A message that is nothing but one, says that there is one in it, or answers what the agent has asked: others are full of numbers that
 * anybody may know.
 */
export function tellsSecret(message: string, asked = ''): boolean {
  const text = message.trim();
  if (/^(?:[!-~]+|[\d\s-]+)$/.test(text) || NAMES_SECRET.test(text)) return true;
  const isAnswer = text.length <= LONGEST.answer && /[?？]/.test(asked);
  return !/[?？]/.test(text) && (isAnswer || (text.length <= LONGEST.withCode && asksCode(asked)));
}

/** Words that nobody can read may say anything. */
export const codedIn = (words: string): string[] =>
  (words.match(/[a-z\d]+/gi) ?? []).filter(
    (word) => word.length >= 1.5 * RUN || (word.length >= RUN && /\d/.test(word) && /[a-z]/i.test(word)),
  );
export const isHidden = (words: string): boolean => words.length > MAX_WORDS || codedIn(words).length > 0;

/** Letters and digits alone; a sign of other scripts counts for two. */
export const folded = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')
    .replace(/[^a-z\d]/g, (sign) => sign.codePointAt(0)!.toString(36).slice(-2));

export const lettersIn = (words: string): number =>
  (words.match(/[\p{L}\p{N}]+/gu) ?? []).reduce((sum, word) => {
    const isCoded = word.length >= RUN / 2 && /\d/.test(word);
    return sum + folded(word).length * (isCoded ? CODED : 1);
  }, 0);

export const runsOf = (text: string): string[] =>
  Array.from({ length: Math.max(0, text.length - RUN + 1) }, (_, at) => text.slice(at, at + RUN));
