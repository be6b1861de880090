// What somebody has picked on a saved page.
import { requireIdentifier } from '../../../config/contracts/identifiers.ts';
import type { WebPageContentKind, WebPageSelectionRequest } from '../../../config/contracts/web-page.ts';
import type { WebPageSelectionPreview } from '../../../config/contracts/web-page-answers.ts';
import { validateRemoteUrl } from '../../network/remote-url.ts';
import { bytesFromBase64 } from '../files/base64.ts';

/** What was picked: a text, or a medium from one of three places. */
export type SelectedContent = Omit<WebPageSelectionPreview, 'embedded'> & { dataUrl?: string };

const MAX_TEXT = 12_000;
const MAX_MEDIA_URL = 8192;
const MAX_DATA_BYTES = 8 * 1024 * 1024;
/**
 * Base64 writes three bytes as four characters, so 8,388,608 bytes need 11,184,812. The 200 on top
 * leave room for what stands before the data.
 */
const MAX_DATA_URL = Math.ceil(MAX_DATA_BYTES / 3) * 4 + 200;
/**
 * Captures the whole type, its first half, and the codecs if they are given.
 */
const DATA_URL_START =
  /^data:((image|audio|video)\/[a-z\d.+-]+)(?:;codecs=("[^"\r\n]{1,80}"|[^;"\r\n]{1,80}))?$/i;
/**
 * One to four names separated by commas, each of at most 40 characters.
 */
const CODECS = /^[a-z\d][a-z\d._-]{0,39}(?:\s*,\s*[a-z\d][a-z\d._-]{0,39}){0,3}$/i;

/**
 * Measures the text before it decodes anything, so an oversized one costs no memory for its bytes.
 * The declared type must agree with the kind that was picked.
 */
export function dataMedia(value: unknown, kind: WebPageContentKind): { bytes: Buffer; mimeType: string } {
  if (typeof value !== 'string' || value.length > MAX_DATA_URL) throw new Error('web_page_data_size_invalid');
  // Looked for near the start, not through megabytes of data. Without a marker the search gives
  // -1, the head becomes empty, and the type check below refuses it.
  const marker = value.slice(0, 400).search(/;base64,/i);
  const [, mimeType = '', type = '', codecs] = DATA_URL_START.exec(value.slice(0, Math.max(0, marker))) ?? [];
  // Codecs are accepted for sound and video, not for pictures.
  const hasKnownCodecs =
    codecs === undefined || (kind !== 'image' && CODECS.test(codecs.replace(/^"|"$/g, '')));
  if (type.toLowerCase() !== kind || !hasKnownCodecs) throw new Error('web_page_data_invalid');
  let bytes: Buffer = Buffer.alloc(0);
  try {
    bytes = bytesFromBase64(value.slice(marker + ';base64,'.length));
  } catch {
    // Empty, and refused as such.
  }
  // The exact limit is checked here, since a short head leaves the text room for slightly more
  // than the allowed bytes.
  if (bytes.length < 1 || bytes.length > MAX_DATA_BYTES) throw new Error('web_page_data_invalid');
  return { bytes, mimeType: mimeType.toLowerCase() };
}

/** Relative addresses of media go by the page's own. */
export function selected(request: WebPageSelectionRequest, baseUrl: string | undefined): SelectedContent {
  const { kind, text, mediaUrl, dataUrl, mediaAssetId } = request;
  // Counts what was given at all, so null counts as a source and fails further down.
  const sources = [mediaUrl, dataUrl, mediaAssetId].filter((source) => source !== undefined);
  if (kind === 'text') {
    const isText = typeof text === 'string' && text.trim() !== '' && text.length <= MAX_TEXT;
    if (!isText || sources.length > 0) throw new Error('web_page_text_invalid');
    return { kind, text: text.normalize('NFC') };
  }
  // A medium comes from exactly one place and brings no text along.
  if (text !== undefined || sources.length !== 1) throw new Error('web_page_media_source_invalid');
  if (dataUrl !== undefined) {
    // Called for its refusals. The decoded bytes are dropped and the address is passed on as it
    // came.
    dataMedia(dataUrl, kind);
    return { kind, dataUrl };
  }
  if (mediaAssetId !== undefined) {
    return { kind, mediaAssetId: requireIdentifier(mediaAssetId, 'web_page_media_asset') };
  }
  const isAddress = typeof mediaUrl === 'string' && mediaUrl.length <= MAX_MEDIA_URL;
  // A relative address without a base gives null, which is refused like a malformed one.
  const url = isAddress ? URL.parse(mediaUrl, baseUrl) : null;
  if (!url) throw new Error('web_page_media_source_invalid');
  return { kind, mediaUrl: validateRemoteUrl(url.href).href };
}
