// The web: searched, read, and brought onto the canvas.
import type { WebPageFetchResult, WebSearchResponse } from '../web-answers.ts';
import { nothing, record } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/** The fault is another server's. */
const OUTSIDE = { '*': 502 };

export const WEB_PAGES = {
  webSearch: operation({
    channel: 'web-search:query',
    route: 'GET /api/web/search?q=query&maxResults',
    input: record<{ query: string; maxResults?: number }>(),
    answer: answers<WebSearchResponse>(),
    service: 'webSearchService.search',
    statuses: OUTSIDE,
  }),
  webFetch: operation({
    channel: 'web-page:fetch',
    route: 'GET /api/web/fetch?url&maxChars',
    input: record<{ url: string; maxChars?: number }>(),
    answer: answers<WebPageFetchResult>(),
    service: 'webPageFetchService.fetchPage',
    statuses: OUTSIDE,
  }),
  webPagePrepareFrame: operation({
    channel: 'web-page:frame',
    route: 'POST /api/web-pages/frame',
    service: 'webPageService.prepareFrame',
  }),
  webPageReleaseFrame: operation({
    channel: 'web-page:frame-release',
    route: 'POST /api/web-pages/frame-release',
    service: 'webPageService.releaseFrame',
  }),
  webPageCreate: operation({
    channel: 'web-page:create',
    route: 'POST /api/web-pages/create',
    service: 'webPageService.createWebPage',
  }),
  webPagePrepareSelection: operation({
    channel: 'web-page:selection',
    route: 'POST /api/web-pages/selection',
    service: 'webPageService.prepareSelection',
  }),
  webPageExtractSelection: operation({
    channel: 'web-page:extract',
    route: 'POST /api/web-pages/extract',
    service: 'webPageService.extractSelection',
  }),
  webPageCancelSelection: operation({
    channel: 'web-page:cancel',
    route: 'POST /api/web-pages/cancel',
    service: 'webPageService.cancelSelection',
  }),
  approveBrowserImport: operation({
    channel: 'browser-import:approve',
    route: 'POST /api/browser-import/approve',
    service: 'browserImportService.approve',
  }),
  rejectBrowserImport: operation({
    channel: 'browser-import:reject',
    route: 'POST /api/browser-import/reject',
    service: 'browserImportService.reject',
  }),
  browserImportPending: operation({
    channel: 'browser-import:list',
    route: 'GET /api/browser-import/pending',
    input: nothing,
    service: 'browserImportService.listPending',
  }),
  browserImportPairingCode: operation({ channel: 'browser-import:pairing-code', input: nothing }),
};

export const WEB_PAGE_ROUTES = {
  webPageFrame: serverOperation({
    route: 'GET /api/web-pages/frame/:key',
    input: record<{ key: string }>(),
    service: { method: 'webPageService.readFrame', with: ({ key }) => [key] },
    sends: 'html',
  }),
  browserImportEnqueue: serverOperation({
    route: 'POST /api/browser-import/enqueue',
    service: 'browserImportService.enqueueUrl',
  }),
};
