// What a browser extension has sent, until somebody takes it into a project.
import {
  BROWSER_IMPORT_APPROVAL,
  type BrowserImportAnswer,
  type BrowserImportQueued,
  type BrowserImportRequest,
  ONE_IMPORT,
} from '../browser-import.ts';
import { loose, record } from '../schema.ts';
import { given, nothing } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/**
 * Rejecting an import hands the service the bare requestId that its `with` picks out, while
 * approving hands over the whole checked request as one argument. The service names are split at
 * the dot and looked up when the call is made, so a name that no longer fits ends in that
 * service's unavailable code. The pairing code has a channel but neither route nor service, so
 * callService cannot carry it out. The prefix named at approval covers the paths of rejecting,
 * listing and enqueueing too; a path moved elsewhere would leave it.
 */
export const BROWSER_IMPORTS = {
  approveBrowserImport: operation({
    channel: 'browser-import:approve',
    route: 'POST /api/browser-import/approve',
    input: given(BROWSER_IMPORT_APPROVAL),
    answer: answers<BrowserImportAnswer>(),
    service: 'browserImportService.approve',
    timeout: 'none',
    refusesOthersUnder: '/api/browser-import/',
  }),
  rejectBrowserImport: operation({
    channel: 'browser-import:reject',
    route: 'POST /api/browser-import/reject',
    input: given(ONE_IMPORT),
    answer: answers<{ ok: true; rejected: boolean }>(),
    service: { method: 'browserImportService.reject', with: ({ requestId }) => [requestId] },
  }),
  browserImportPending: operation({
    channel: 'browser-import:list',
    route: 'GET /api/browser-import/pending',
    input: nothing,
    answer: answers<BrowserImportRequest[]>(),
    service: 'browserImportService.listPending',
  }),
  browserImportPairingCode: operation({
    channel: 'browser-import:pairing-code',
    input: nothing,
    answer: answers<string>(),
  }),
};

/** The desktop gets them from the system. */
export const BROWSER_IMPORT_ROUTES = {
  enqueueBrowserImport: serverOperation({
    route: 'POST /api/browser-import/enqueue',
    input: given(record({ url: loose<string>() })),
    answer: answers<BrowserImportQueued>(),
    service: { method: 'browserImportService.enqueueUrl', with: ({ url }) => [url] },
  }),
};
