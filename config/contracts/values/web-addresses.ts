// Who is told something by an address that is opened, and which addresses are the same.
import { isLoopbackHost } from './loopback-url.ts';

/** Many have their names below these: "shop.com.cn". */
const SHARED = /^(?:com?|org|net|gov|edu|ac)\.[a-z]{2}$/;

/** On this machine, or in its network: whoever is asked there is no stranger far away. */
export function isNear(address: string): boolean {
  const { hostname = '' } = URL.parse(address) ?? {};
  return isLoopbackHost(hostname) || /^(?:127|10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.[\d.]+$/.test(hostname);
}

/** The name under which it is registered. Whoever has one number often has all around it. */
export function ownerOf(address: string): string {
  const { hostname = '' } = URL.parse(address) ?? {};
  if (/^(?:\[.*\]|[\d.]+)$/.test(hostname)) return '';
  const parts = hostname.split('.');
  return parts.slice(SHARED.test(parts.slice(-2).join('.')) ? -3 : -2).join('.');
}

/** What is the same for whoever writes it down: "moma.org" is "https://www.moma.org/". */
export function nameOf(address: string): string {
  const { protocol = '', href = address } = URL.parse(address) ?? URL.parse(`https://${address}`) ?? {};
  return /^https?:$/.test(protocol) ? href.replace(/^https?:\/\/(?:www\.)?/, '').replace(/\/$/, '') : address;
}

/** With a name in plain letters, which may stand within other signs, or in any. A name has 253 of them at the most. */
const WRITTEN = [
  /(?<![\w-])(?:https?:\/\/)?[a-z\d][\w.-]{0,250}\.[a-z\d-]{2,}[^\s"'<>()[\]“”，。；：！？、]*/gi,
  /(?<![\p{L}\p{N}-])(?:https?:\/\/)?[\p{L}\p{N}][\p{L}\p{N}.-]{0,250}\.\p{L}[\p{L}\p{N}-]+[^\s"'<>]*/giu,
];
/** With the text, or before words that follow without a blank, a closing bracket around it, a place in the page, where it was shared. */
const ENDS = [/$/, /[^!-~].*/su, /\)[^)]*$/, /#.*/s, /\?.*/s];

/** What stands at the end of one may end the sentence. */
const withoutEnd = (found: string): string => found.replace(/(?<![.,;:!?])[.,;:!?]+$/, '');

/** As they stand in a text. Without their protocol some are no addresses. */
export const addressesIn = (text: string): Set<string> =>
  new Set(text.includes('.') ? WRITTEN.flatMap((form) => text.match(form) ?? []).map(withoutEnd) : []);

/** That one of them may have. */
export const namesOf = (found: string): string[] =>
  ENDS.map((end) => nameOf(withoutEnd(found.replace(end, ''))));

export const writtenIn = (text: string): string[] => [...addressesIn(text)].flatMap(namesOf);

/** One after the other, each by its names. */
export const listedIn = (text: string): string[][] =>
  (text.match(WRITTEN[0]!) ?? []).filter((found) => /^https?:/i.test(found)).map(namesOf);
