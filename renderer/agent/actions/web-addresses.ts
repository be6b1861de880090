// Who is told something by an address that is opened, and which addresses are the same.
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';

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

const namesOf = (found: string): string[] =>
  ENDS.map((end) => nameOf(found.replace(end, '').replace(/[.,;:!?]+$/, '')));

export const writtenIn = (text: string): string[] =>
  WRITTEN.flatMap((form) => text.match(form) ?? []).flatMap(namesOf);

/** One after the other, each by the names that it may have. Without their protocol some are no addresses. */
export const listedIn = (text: string): string[][] =>
  (text.match(WRITTEN[0]!) ?? []).filter((found) => /^https?:/i.test(found)).map(namesOf);
