// Addresses of the scheme "fabrio" come with a start of the application. They wait until the projects are there, and then
// show in its windows.
import type { BrowserImportRequest } from '../../../config/contracts/browser-import.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { BROWSER_IMPORTS } from '../../../config/contracts/operations/browser-import.ts';
import type { BrowserImportAuthority } from '../../../local-backend/services/browser-import/browser-import-authority.ts';
import { MAX_PROTOCOL_URL } from '../../../local-backend/services/browser-import/import-url.ts';
import type { AppWindow, DesktopRuntime, IpcRegistry, Page } from '../../runtime/desktop-runtime.ts';
import { answerOperation } from '../ipc/answer-operation.ts';
import { type BrowserImportPairing, createBrowserImportPairing } from './pairing.ts';

export interface BrowserImportProtocolOptions {
  app: Pick<DesktopRuntime['app'], 'path'>;
  windows: Pick<DesktopRuntime['windows'], 'all'>;
  getMainWindow(): AppWindow | undefined;
  /** Of this start. */
  args: readonly string[];
}

export interface BrowserImportProtocolLifecycle {
  /** What a later start of the application brings. */
  receiveArguments(args: readonly string[]): void;
  attachWindow(window: AppWindow): void;
  registerIpc(ipc: Pick<IpcRegistry, 'handle'>): void;
  setAuthority(authority: BrowserImportAuthority): void;
}

const IMPORT_URL = /^fabrio:\/\/import(?:[/?]|$)/i;

export const importUrls = (args: readonly unknown[]): string[] =>
  args.filter((arg): arg is string => typeof arg === 'string' && IMPORT_URL.test(arg));

export function createBrowserImportProtocolLifecycle(
  options: BrowserImportProtocolOptions,
): BrowserImportProtocolLifecycle {
  const { app, windows, getMainWindow } = options;
  // Filled by receive until setAuthority hands over an authority, and empty from then on.
  let waiting = importUrls(options.args);
  let authority: BrowserImportAuthority | undefined;
  let pairing: BrowserImportPairing | undefined;
  let unsubscribe = () => {};

  // Made when the first signed address or the first request for the code needs it, then shared by
  // both.
  const ownPairing = () => (pairing ??= createBrowserImportPairing(app.path('userData')));
  const isMain = (page: Page) => getMainWindow()?.page === page;

  /** What the paired extension sends by itself is for the main window alone. */
  const listFor = (page: Page): BrowserImportRequest[] =>
    (authority?.listPending() ?? []).filter(({ direct }) => !direct || isMain(page));

  // Each page gets a list of its own, since listFor leaves direct requests out for all but the
  // main window. Without an authority there is nothing to tell.
  function notify(): void {
    if (!authority) return;
    for (const { page, destroyed } of windows.all()) {
      if (!destroyed) page.send(CHANNELS.onBrowserImportPending, listFor(page));
    }
  }

  function receive(url: string): void {
    if (!authority) {
      waiting.push(url);
      return;
    }
    try {
      // The length is checked before the parsing. URL.parse gives null for a malformed address
      // instead of throwing, which leaves isSigned undefined. Such an address still goes to
      // enqueueUrl, with direct false.
      const isSigned = url.length <= MAX_PROTOCOL_URL && URL.parse(url)?.searchParams.has('sig');
      if (authority.enqueueUrl(url, { direct: isSigned === true && ownPairing().verify(url) }).accepted) {
        notify();
      }
    } catch (error) {
      // Caught here so that one bad address does not end the forEach over the rest.
      console.warn('[browser-import] rejected protocol request', (error as Error).message);
    }
  }

  function requireAuthority(): BrowserImportAuthority {
    if (!authority) throw failure('BROWSER_IMPORT_AUTHORITY_UNAVAILABLE');
    return authority;
  }

  return Object.freeze({
    receiveArguments: (args) => importUrls(args).forEach(receive),
    // A page that loads after a request has come learns of it now, since what was sent before it
    // listened is lost to it.
    attachWindow: (window) => void window.page.on('loaded', notify),
    registerIpc(ipc) {
      ipc.handle(CHANNELS.browserImportPending, ({ page }) => listFor(page));
      ipc.handle(CHANNELS.browserImportPairingCode, ({ page }) => {
        // The code is what pairs an extension, so it goes to the same window that sees the direct
        // requests.
        if (!isMain(page)) throw failure('BROWSER_IMPORT_PAIRING_UNAVAILABLE');
        return ownPairing().code();
      });
      answerOperation(ipc, BROWSER_IMPORTS.approveBrowserImport, async (approval) => {
        // The pages are told only after the authority has settled the request; if approve fails,
        // the error goes to the caller and no list is sent.
        const answer = await requireAuthority().approve(approval);
        notify();
        return answer;
      });
      answerOperation(ipc, BROWSER_IMPORTS.rejectBrowserImport, ({ requestId }) => {
        const answer = requireAuthority().reject(requestId);
        notify();
        return answer;
      });
    },
    setAuthority(given) {
      // The order matters: the former authority stops notifying first, and the new one must be in
      // place before the waiting addresses are received, or receive would put them back into the
      // queue.
      unsubscribe();
      authority = given;
      unsubscribe = given.subscribeProgress(notify);
      const early = waiting;
      waiting = [];
      early.forEach(receive);
    },
  } satisfies BrowserImportProtocolLifecycle);
}
