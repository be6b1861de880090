// The HTML of a page that a project keeps: read strictly, with its title and the page that it only leads to.
import { readFileSync, statSync } from 'node:fs';
import { MAX_WEB_PAGE_BYTES } from '../../../config/contracts/web-page.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { FileIdentity } from '../../files/file-identity.ts';
import { validateRemoteUrl } from '../../network/remote-url.ts';
import {
  decodeNumericEntities,
  titleMarkup,
  upToLastTag,
  withoutComments,
  withoutElements,
  withoutTags,
} from './html-text.ts';

export interface SavedHtml extends FileIdentity {
  text: string;
  bytes: Uint8Array;
}

const MAX_TITLE = 180;
/** No refresh needs more; a longer tag is there to keep the search busy. */
const MAX_META_TAG = 20_000;
const MARKUP = /<!doctype\s+html[\s>]|<(?:html|head|body|title|div|p|h[1-6])[\s>]/i;
const ATTRIBUTE = /([^\s=/>"']+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/g;
const AT_ONCE = /^\s*(?:0(?:\.\d+)?|1(?:\.0+)?)\s*;\s*url\s*=\s*(.*)$/is;
const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
};

export function readHtml(path: string): SavedHtml {
  const found = statSync(path);
  if (!found.isFile() || found.size < 1 || found.size > MAX_WEB_PAGE_BYTES) {
    throw new Error('web_page_html_size_invalid');
  }
  const bytes = readFileSync(path);
  let text = '';
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // Empty, and refused as such.
  }
  if (text.includes('\0') || !MARKUP.test(text)) throw new Error('web_page_html_invalid');
  return { text, bytes, sha256: sha256(bytes), size: bytes.length };
}

export function htmlTitle(html: string): string {
  return decodeNumericEntities(withoutTags(titleMarkup(html, /<\/title\s*>/i)), 1)
    .replace(/&(amp|lt|gt|quot|apos|nbsp);/g, (_, name: string) => ENTITIES[name] as string)
    .trim()
    .slice(0, MAX_TITLE);
}

/** The address that the page sends its readers to before they can read it. */
export function instantRefresh(html: string, address: string): string | undefined {
  const shown = withoutElements(withoutElements(withoutComments(html), ['script']), ['style']);
  for (const [tag] of upToLastTag(shown).matchAll(/<meta(?=[\s/])[^>]*>/gi)) {
    if (tag.length > MAX_META_TAG) continue;
    const attributes = new Map(
      [...tag.matchAll(ATTRIBUTE)].map(([, name = '', ...values]) => [
        name.toLowerCase(),
        values.find((value) => value !== undefined) ?? '',
      ]),
    );
    const target =
      attributes.get('http-equiv')?.toLowerCase() === 'refresh' &&
      AT_ONCE.exec(attributes.get('content') ?? '')?.[1];
    if (!target) continue;
    const written = target
      .trim()
      .replace(/^["']|["']$/g, '')
      .replaceAll(/&amp;/gi, '&');
    return validateRemoteUrl(URL.parse(written, address)?.href ?? written).href;
  }
  return undefined;
}
