// The web: searched, read, and brought onto the canvas.
import { FRAME_HEADERS } from '../frame-headers.ts';
import { loose } from '../schema.ts';
import type { WebPageFetchResult, WebSearchResponse } from '../web-answers.ts';
import {
  WEB_PAGE_CANCELLATION,
  WEB_PAGE_CREATION,
  WEB_PAGE_EXTRACTION,
  WEB_PAGE_FRAME,
  WEB_PAGE_FRAME_RELEASE,
  WEB_PAGE_PICTURE,
  WEB_PAGE_SELECTION,
} from '../web-page.ts';
import type { WebPageCreated, WebPageExtracted, WebPageSelection } from '../web-page-answers.ts';
import { given, inProject } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/** The fault is another server's. */
const OUTSIDE = { '*': 502 };

/**
 * In the search route, q=query means that the address says q and the payload says query: { query:
 * 'cats', maxResults: 5 } becomes ?q=cats&maxResults=5 and comes back as { query: 'cats',
 * maxResults: '5' }. Numbers thus reach the services as texts over HTTP, despite their declared
 * type. Where refusesOtherVerbs is set, a GET on /api/web-pages/create finds no operation, but the
 * table then tries the path with every verb, meets the POST and reports that the path refuses
 * others.
 */
export const WEB_PAGES = {
  webSearch: operation({
    channel: 'web-search:query',
    route: 'GET /api/web/search?q=query&maxResults',
    input: given(loose<{ query: string; maxResults?: number }>()),
    answer: answers<WebSearchResponse>(),
    service: {
      method: 'webSearchService.search',
      // A query brings texts: an empty one says nothing, but would count as 0.
      with: ({ query, maxResults }) => [
        { query, maxResults: String(maxResults) === '' ? undefined : maxResults },
      ],
    },
    statuses: OUTSIDE,
  }),
  webFetch: operation({
    channel: 'web-page:fetch',
    route: 'GET /api/web/fetch?url&maxChars',
    input: given(loose<{ url: string; maxChars?: number }>()),
    answer: answers<WebPageFetchResult>(),
    service: 'webPageFetchService.fetchPage',
    statuses: OUTSIDE,
  }),
  webPagePrepareFrame: operation({
    channel: 'web-page:frame',
    route: 'POST /api/web-pages/frame',
    input: given(WEB_PAGE_FRAME),
    answer: answers<{ url: string }>(),
    service: 'webPageService.prepareFrame',
    refusesOtherVerbs: true,
  }),
  webPageReleaseFrame: operation({
    channel: 'web-page:frame-release',
    route: 'POST /api/web-pages/frame-release',
    input: given(WEB_PAGE_FRAME_RELEASE),
    answer: answers<{ ok: true }>(),
    service: 'webPageService.releaseFrame',
    refusesOtherVerbs: true,
  }),
  /** A picture that a page shows, but whose site doesn't hand it to scripts. */
  webPagePicture: operation({
    channel: 'web-page:picture',
    route: 'POST /api/web-pages/picture',
    input: given(WEB_PAGE_PICTURE),
    answer: answers<{ dataUrl: string }>(),
    service: 'webPageService.readPicture',
    refusesOtherVerbs: true,
  }),
  webPageCreate: operation({
    channel: 'web-page:create',
    route: 'POST /api/web-pages/create',
    scope: 'canvas',
    input: inProject(WEB_PAGE_CREATION),
    answer: answers<WebPageCreated>(),
    service: 'webPageService.createWebPage',
    refusesOtherVerbs: true,
  }),
  webPagePrepareSelection: operation({
    channel: 'web-page:selection',
    route: 'POST /api/web-pages/selection',
    scope: 'canvas',
    input: inProject(WEB_PAGE_SELECTION),
    answer: answers<WebPageSelection>(),
    service: 'webPageService.prepareSelection',
    refusesOtherVerbs: true,
  }),
  webPageExtractSelection: operation({
    channel: 'web-page:extract',
    route: 'POST /api/web-pages/extract',
    scope: 'canvas',
    input: inProject(WEB_PAGE_EXTRACTION),
    answer: answers<WebPageExtracted>(),
    service: 'webPageService.extractSelection',
    refusesOtherVerbs: true,
  }),
  webPageCancelSelection: operation({
    channel: 'web-page:cancel',
    route: 'POST /api/web-pages/cancel',
    scope: 'canvas',
    input: inProject(WEB_PAGE_CANCELLATION),
    answer: answers<{ ok: true; cancelled: boolean }>(),
    service: 'webPageService.cancelSelection',
    refusesOtherVerbs: true,
  }),
};

/**
 * The route table lets key stand only for 64 lowercase hexadecimal digits, so a shorter or
 * uppercase one doesn't match this route at all and never reaches the service. Nor does
 * refusesOtherVerbs apply to such a path through this entry, because that test matches the same
 * pattern.
 */
export const WEB_PAGE_ROUTES = {
  webPageFrame: serverOperation({
    route: 'GET /api/web-pages/frame/:key',
    input: given(loose<{ key: string }>()),
    service: {
      method: 'webPageService.readFrame',
      // Takes the place of the usual arguments, so the method receives the bare key and not the
      // record around it.
      with: ({ key }) => [key],
      // Runs after the result has settled, so frame is the value and not a promise. Null or
      // undefined becomes an empty page that still carries FRAME_HEADERS, which keeps the answer
      // in one shape for the sender of html; a frame that was found passes unchanged.
      answer: (frame) => frame ?? { html: '', headers: FRAME_HEADERS },
    },
    sends: 'html',
    refusesOtherVerbs: true,
  }),
};
