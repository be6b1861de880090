// What a request about a saved page may hold.
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { projectIdFrom, requireIdentifier, requirePayload } from '../../../config/contracts/identifiers.ts';
import { isFiniteNumber, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type {
  WebPageContentKind,
  WebPageSelectionPreview,
  WebPageSourceElement,
} from '../../../config/contracts/web-page.ts';
import { validateRemoteUrl } from '../../network/remote-url.ts';
import { bytesFromBase64 } from '../files/base64.ts';

/** What was picked: a text, or a medium from one of three places. */
export type SelectedContent = Omit<WebPageSelectionPreview, 'embedded'> & { dataUrl?: string };

const MAX_COORDINATE = 1_000_000;
const MAX_TEXT = 12_000;
const MAX_TEXT_OFFSET = 2 ** 21;
const MAX_MEDIA_URL = 8192;
const MAX_DATA_BYTES = 8 * 1024 * 1024;
const MAX_DATA_URL = Math.ceil(MAX_DATA_BYTES / 3) * 4 + 200;
const KINDS: readonly unknown[] = ['text', 'image', 'audio', 'video'];
const SELECTOR = /^\[data-fbo-element-id="[A-Za-z0-9_-]{1,120}"\]$/;
const TAG_NAME = /^[a-z][a-z0-9-]{0,39}$/i;
const ATTRIBUTE = /^[a-z][a-z0-9:_-]{0,79}$/i;
const DATA_URL_START =
  /^data:((image|audio|video)\/[a-z\d.+-]+)(?:;codecs=("[^"\r\n]{1,80}"|[^;"\r\n]{1,80}))?$/i;
const CODECS = /^[a-z\d][a-z\d._-]{0,39}(?:\s*,\s*[a-z\d][a-z\d._-]{0,39}){0,3}$/i;

/** The payload with these members at most. */
export function fields(value: unknown, allowed: readonly string[]): JsonObject {
  const payload = requirePayload(value);
  if (Object.keys(payload).some((key) => !allowed.includes(key))) throw new Error('web_page_params_invalid');
  return payload;
}

/** The same for an operation on a canvas of a project. */
export function canvasFields(value: unknown, allowed: readonly string[]) {
  const payload = fields(value, ['projectId', 'canvasId', ...allowed]);
  const { canvasId } = payload;
  const scope = canvasId === undefined ? {} : { canvasId: requireIdentifier(canvasId, 'canvas_id') };
  return { payload, projectId: projectIdFrom(payload), scope };
}

export function position(value: unknown): Point {
  const isNear = (coordinate: unknown) =>
    isFiniteNumber(coordinate) && Math.abs(coordinate) <= MAX_COORDINATE;
  const isPlace = isObject(value) && Object.keys(value).every((key) => key === 'x' || key === 'y');
  if (!isPlace || !isNear(value.x) || !isNear(value.y)) throw new Error('web_page_position_invalid');
  return { x: value.x as number, y: value.y as number };
}

export function revision(value: unknown): number {
  if (!Number.isSafeInteger(value) || (value as number) < 1) throw new Error('web_page_revision_required');
  return value as number;
}

export function element(value: unknown): WebPageSourceElement {
  const { selector, tagName, attribute, textRange } = fields(value, [
    'selector',
    'tagName',
    'attribute',
    'textRange',
  ]);
  const matches = (text: unknown, pattern: RegExp) => typeof text === 'string' && pattern.test(text);
  const isKnown =
    matches(selector, SELECTOR) &&
    matches(tagName, TAG_NAME) &&
    (attribute === undefined || matches(attribute, ATTRIBUTE));
  if (!isKnown) throw new Error('web_page_element_invalid');
  return {
    selector: selector as string,
    tagName: (tagName as string).toLowerCase(),
    ...(attribute !== undefined && { attribute: attribute as string }),
    ...(textRange !== undefined && { textRange: range(textRange) }),
  };
}

function range(value: unknown): { start: number; end: number } {
  const { start, end } = fields(value, ['start', 'end']) as { start: number; end: number };
  const isOffset = (offset: unknown) =>
    Number.isInteger(offset) && (offset as number) >= 0 && (offset as number) <= MAX_TEXT_OFFSET;
  if (!isOffset(start) || !isOffset(end) || end < start) throw new Error('web_page_element_invalid');
  return { start, end };
}

export function dataMedia(value: unknown, kind: WebPageContentKind): { bytes: Buffer; mimeType: string } {
  if (typeof value !== 'string' || value.length > MAX_DATA_URL) throw new Error('web_page_data_size_invalid');
  const marker = value.slice(0, 400).search(/;base64,/i);
  const [, mimeType = '', type = '', codecs] = DATA_URL_START.exec(value.slice(0, Math.max(0, marker))) ?? [];
  const hasKnownCodecs =
    codecs === undefined || (kind !== 'image' && CODECS.test(codecs.replace(/^"|"$/g, '')));
  if (type.toLowerCase() !== kind || !hasKnownCodecs) throw new Error('web_page_data_invalid');
  let bytes: Buffer = Buffer.alloc(0);
  try {
    bytes = bytesFromBase64(value.slice(marker + ';base64,'.length));
  } catch {
    // Empty, and refused as such.
  }
  if (bytes.length < 1 || bytes.length > MAX_DATA_BYTES) throw new Error('web_page_data_invalid');
  return { bytes, mimeType: mimeType.toLowerCase() };
}

/** Relative addresses of media go by the page's own. */
export function selected(payload: JsonObject, baseUrl: string | undefined): SelectedContent {
  const { text, mediaUrl, dataUrl, mediaAssetId } = payload;
  if (!KINDS.includes(payload.kind)) throw new Error('web_page_selection_kind_invalid');
  const kind = payload.kind as WebPageContentKind;
  const sources = [mediaUrl, dataUrl, mediaAssetId].filter((source) => source !== undefined);
  if (kind === 'text') {
    const isText = typeof text === 'string' && text.trim() !== '' && text.length <= MAX_TEXT;
    if (!isText || sources.length > 0) throw new Error('web_page_text_invalid');
    return { kind, text: text.normalize('NFC') };
  }
  if (text !== undefined || sources.length !== 1) throw new Error('web_page_media_source_invalid');
  if (dataUrl !== undefined) {
    dataMedia(dataUrl, kind);
    return { kind, dataUrl: dataUrl as string };
  }
  if (mediaAssetId !== undefined) {
    return { kind, mediaAssetId: requireIdentifier(mediaAssetId, 'web_page_media_asset') };
  }
  const isAddress = typeof mediaUrl === 'string' && mediaUrl.length <= MAX_MEDIA_URL;
  const url = isAddress ? URL.parse(mediaUrl, baseUrl) : null;
  if (!url) throw new Error('web_page_media_source_invalid');
  return { kind, mediaUrl: validateRemoteUrl(url.href).href };
}
