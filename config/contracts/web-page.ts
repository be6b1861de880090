// A web page that is kept in a project: where it came from, and what is taken out of it.
import { IDENTIFIER } from './identifiers.ts';
import { hasControlCharacter } from './json-values.ts';
import { ON_CANVAS } from './operations/inputs.ts';
import {
  closed,
  coded,
  loose,
  type Of,
  oneOf,
  optional,
  record,
  text,
  textLike,
  textUpTo,
  where,
  wholeBetween,
} from './schema.ts';
import { isLoopbackHost } from './values/loopback-url.ts';
import { COORDINATE } from './values/place.ts';

/** Stands in the node's `data.webPage`, and with the page's asset. */
export const WEB_PAGE = record({
  version: optional(oneOf(1)),
  /** The address that was asked for. */
  sourceUrl: optional(text),
  /** Of the document that was kept, after redirects. */
  finalUrl: optional(text),
  /** What the page's relative addresses go by. */
  baseUrl: optional(text),
  /** The file of the project that the page was made from. */
  sourceAssetId: optional(text),
});
export type WebPageRecord = Of<typeof WEB_PAGE>;

const MAX_TITLE = 180;
const MAX_TEXT_OFFSET = 2 ** 21;
const SELECTOR = /^\[data-fbo-element-id="[A-Za-z0-9_-]{1,120}"\]$/;
const TAG_NAME = /^[a-z][a-z0-9-]{0,39}$/i;
const ATTRIBUTE = /^[a-z][a-z0-9:_-]{0,79}$/i;

/** A request about saved pages: nobody may send more than it names. */
const only = <const M extends Parameters<typeof closed>[0]>(members: M) =>
  coded('web_page_params_invalid', closed(members));

const ID = textLike(IDENTIFIER);
const POSITION = coded('web_page_position_invalid', closed({ x: COORDINATE, y: COORDINATE }));
const REVISION = coded('web_page_revision_required', wholeBetween(1, Number.MAX_SAFE_INTEGER));
const SELECTION = coded('web_page_selection_invalid', ID);

export const WEB_PAGE_CREATION = only({
  ...ON_CANVAS,
  expectedRevision: REVISION,
  position: optional(POSITION),
  title: optional(
    coded(
      'web_page_title_invalid',
      where(textUpTo(MAX_TITLE), (title) => !hasControlCharacter(title)),
    ),
  ),
  source: only({
    kind: coded('web_page_source_invalid', oneOf('url', 'asset')),
    url: optional(loose<string>()),
    assetId: optional(loose<string>()),
  }),
});
export type WebPageSource = Of<typeof WEB_PAGE_CREATION.members.source>;

const CONTENT_KIND = oneOf('text', 'image', 'audio', 'video');
export type WebPageContentKind = Of<typeof CONTENT_KIND>;

const OFFSET = wholeBetween(0, MAX_TEXT_OFFSET);
/** The element of the shown page that something came from. */
const SOURCE_ELEMENT = only({
  selector: coded('web_page_element_invalid', textLike(SELECTOR)),
  tagName: coded('web_page_element_invalid', textLike(TAG_NAME)),
  attribute: optional(coded('web_page_element_invalid', textLike(ATTRIBUTE))),
  textRange: optional(
    coded(
      'web_page_element_invalid',
      where(closed({ start: OFFSET, end: OFFSET }), ({ start, end }) => start <= end),
    ),
  ),
});
export type WebPageSourceElement = Of<typeof SOURCE_ELEMENT>;

/** Which of the last four there may be depends on the kind. */
export const WEB_PAGE_SELECTION = only({
  ...ON_CANVAS,
  sourceNodeId: coded('web_page_source_node_invalid', ID),
  /** Of the page's file as it was shown. */
  sourceAssetSha256: loose<string>(),
  sourceElement: SOURCE_ELEMENT,
  kind: coded('web_page_selection_kind_invalid', CONTENT_KIND),
  text: optional(loose<string>()),
  mediaUrl: optional(loose<string>()),
  dataUrl: optional(loose<string>()),
  mediaAssetId: optional(loose<string>()),
});
export type WebPageSelectionRequest = Of<typeof WEB_PAGE_SELECTION>;

export const WEB_PAGE_EXTRACTION = only({
  ...ON_CANVAS,
  selectionId: SELECTION,
  expectedRevision: REVISION,
  position: POSITION,
});
export const WEB_PAGE_CANCELLATION = only({ ...ON_CANVAS, selectionId: SELECTION });

export const MAX_WEB_PAGE_BYTES = 2 * 1024 * 1024;
/** With what its card puts into it. */
export const MAX_WEB_PAGE_FRAME_BYTES = MAX_WEB_PAGE_BYTES + 128 * 1024;
export const WEB_PAGE_FRAME_PATH = /^\/api\/web-pages\/frame\/[0-9a-f]{64}$/;
const FRAME_HOST = /^[0-9a-f]{32}\.localhost$/;

/**
 * Where a frame is shown. Frames of one host share a process, and one page in an endless loop would blank all others: each
 * has a name of its own for this machine, which browsers know without asking anybody.
 */
export function webPageFrameAddress(framePath: string, origin: string): string {
  if (!WEB_PAGE_FRAME_PATH.test(framePath)) throw new Error('WEB_PAGE_FRAME_INVALID');
  const address = new URL(framePath, origin);
  if (isLoopbackHost(address.hostname)) address.hostname = `${framePath.slice(-32)}.localhost`;
  return address.href;
}

/** Nothing but the frame itself is answered under its name. */
export const isWebPageFrameHost = (host: string | undefined, path: string): boolean =>
  WEB_PAGE_FRAME_PATH.test(path) &&
  FRAME_HOST.test(host?.split(':')[0] ?? '') &&
  host?.startsWith(path.slice(-32)) === true;

export const WEB_PAGE_FRAME = only({
  html: coded(
    'web_page_frame_html_invalid',
    where(text, (html) => html.trim() !== '' && !html.includes('\0')),
  ),
  /** Of the one script that may run. Then nothing is fetched either. */
  nonce: optional(coded('web_page_frame_nonce_invalid', textLike(/^[\w-]{16,64}$/))),
});
export const WEB_PAGE_FRAME_RELEASE = only({
  framePath: coded('web_page_frame_path_invalid', textLike(WEB_PAGE_FRAME_PATH)),
});

export const WEB_PAGE_PICTURE = only({ url: coded('web_page_media_source_invalid', textUpTo(4000)) });
/** A page asks for each picture of the part that is taken out. */
export const MAX_WEB_PAGE_PICTURE_BYTES = 8 * 1024 * 1024;
