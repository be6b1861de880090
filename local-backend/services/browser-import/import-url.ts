// The address by which a browser extension hands over a piece of a page.
import type { BrowserImportClip, BrowserImportRequest } from '../../../config/contracts/browser-import.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { identifyVexloVideoLink } from '../../../config/contracts/media/vexlo-video-input.ts';
import { validateRemoteUrl } from '../../network/remote-url.ts';
import { platformAccess } from './platform-access.ts';

export const BROWSER_IMPORT_SCHEME = 'fabrio:';
export const MAX_PROTOCOL_URL = 28_000;
export const MAX_SELECTED_TEXT = 12_000;
const MAX_CLEANED_URL = 4096;
const MAX_TITLE = 200;

const REQUEST_ID = /^[\w-]{8,80}$/;
const KINDS = ['text', 'image', 'audio', 'video'] as const;
/**
 * Plain decimals: '1.5' and '3' pass, while '.5', '-1' and '3e1' don't, although Number would read
 * them.
 */
const SECONDS = /^\d+(?:\.\d+)?$/;

export function parseBrowserImportUrl(raw: unknown, now: () => number = Date.now): BrowserImportRequest {
  const isBounded = typeof raw === 'string' && raw.length <= MAX_PROTOCOL_URL;
  // The length is checked first, so an oversized text isn't parsed at all. URL.parse answers null
  // where the constructor would throw.
  const url = isBounded ? URL.parse(raw) : null;
  const isImport =
    url?.protocol === BROWSER_IMPORT_SCHEME && url.hostname === 'import' && /^\/?$/.test(url.pathname);
  if (!isImport) throw failure('BROWSER_IMPORT_PROTOCOL_INVALID');
  const query = url.searchParams;
  // A missing field reads as empty text, and of a repeated one the first value counts.
  const given = (name: string) => query.get(name) ?? '';
  const version = given('v');
  if (version !== '1' && version !== '2') throw failure('BROWSER_IMPORT_PROTOCOL_VERSION_UNSUPPORTED');
  const requestId = given('id');
  const kind = KINDS.find((each) => each === given('kind'));
  if (!REQUEST_ID.test(requestId) || !kind) throw failure('BROWSER_IMPORT_PROTOCOL_INVALID');

  const sourceUrl = cleanedSourceUrl(given('source'));
  // Composing before the cut makes the 200 count composed characters. A blank title gives way to
  // the host name.
  const sourceTitle =
    given('title').normalize('NFC').trim().slice(0, MAX_TITLE) || new URL(sourceUrl).hostname;
  // Version 2 always asks for a clip, so a text sent with it fails here on its range, before its
  // text is looked at.
  const clip = version === '2' ? previewClip(query, kind, sourceUrl) : undefined;
  const request = { requestId, kind, sourceUrl, sourceTitle };
  if (kind === 'text') {
    const text = given('text').normalize('NFC').trim();
    if (text === '' || text.length > MAX_SELECTED_TEXT) throw failure('BROWSER_IMPORT_TEXT_SIZE_INVALID');
    return { ...request, text, receivedAt: now() };
  }
  const mediaUrl = cleanedSourceUrl(given('media'));
  // Only a clip binds the media to the platform of the page; without one, passing the address
  // check is enough.
  if (clip && !platformAccess(sourceUrl, mediaUrl)) throw failure('BROWSER_IMPORT_PREVIEW_SOURCE_INVALID');
  return { ...request, mediaUrl, ...(clip && { clip }), receivedAt: now() };
}

function cleanedSourceUrl(text: string): string {
  const url = validateRemoteUrl(text);
  // The fragment goes before the length is measured, so it doesn't count towards the 4096.
  url.hash = '';
  if (url.href.length > MAX_CLEANED_URL) throw failure('BROWSER_IMPORT_SOURCE_URL_INVALID');
  return url.href;
}

/** Only the previews of one platform are cut. */
function previewClip(query: URLSearchParams, kind: string, sourceUrl: string): BrowserImportClip {
  const link = identifyVexloVideoLink(sourceUrl);
  const isPreview = kind === 'video' && link?.kind === 'platform' && link.platform === 'bilibili';
  const [start, end] = ['clipStart', 'clipEnd'].map((name) => {
    // A field given twice is ambiguous and becomes NaN, as does a badly written one.
    const [value = '', ...more] = query.getAll(name);
    return more.length === 0 && SECONDS.test(value) ? Number(value) : Number.NaN;
  }) as [number, number];
  // Comparisons with NaN are false, so the negated form refuses NaN along with empty and reversed
  // ranges. The last test catches a row of digits so long that Number makes it Infinity.
  if (!isPreview || !(end > start) || !Number.isFinite(end)) {
    throw failure('BROWSER_IMPORT_PREVIEW_RANGE_INVALID');
  }
  return { start, end };
}
