// Decides whether a window's page really came up, and shows why when it didn't.

import type { CrashRecoveryManager } from '../release/crashes/crash-recovery.ts';
import type { AppWindow, ConsoleEntry } from '../runtime/desktop-runtime.ts';
import type { Speaking } from './dialog-texts.ts';
import { startupFailurePage } from './startup-failure-page.ts';

export interface StartupProbe {
  href: string;
  title: string;
  rootChildren: number;
  bodyText: string;
  profileSource: string;
  applicationReady: boolean;
}

export interface RendererStartup extends StartupProbe {
  frameReady: true;
  frameSize: { width: number; height: number };
  /** Grows for the life of the window. */
  consoleErrors: readonly ConsoleEntry[];
}

export interface StartupFailure extends Error {
  code?: string;
  probe?: unknown;
}

export interface StartupGuardOptions {
  timeoutMs?: number;
  crashRecovery?: Pick<CrashRecoveryManager, 'record'>;
  /** False: a failed start leaves the page as it is. */
  showFallback?: boolean;
  /** Of the page that tells of the failure. */
  reader?: Speaking;
}

/** To be called before the window's page is loaded. */
export function attachRendererStartupGuard(
  window: Pick<AppWindow, 'page' | 'destroyed'>,
  options: StartupGuardOptions = {},
): Promise<RendererStartup> {
  const { page } = window;
  const consoleErrors: ConsoleEntry[] = [];
  const { promise: outcome, resolve, reject } = Promise.withResolvers<RendererStartup>();
  let documents = 0;

  const limit = setTimeout(
    () => reject(failure('renderer startup timeout', 'E_RENDERER_STARTUP_TIMEOUT')),
    options.timeoutMs || 45_000,
  );
  page.on('console', ({ level, message, line, source }) => {
    if (level < 2) return;
    consoleErrors.push({ level, message: message.slice(0, 800), line, source: source.slice(0, 300) });
  });
  const offs = [
    page.on('load-failed', ({ code, text, address }) =>
      reject(failure(`${text}: ${address}`, `E_RENDERER_LOAD_${code}`)),
    ),
    page.on('dom-ready', () => {
      documents += 1;
      const own = documents;
      check().then(resolve, (error: unknown) => {
        // A page that crashed while starting is loaded again, and gets its chance then. So does the one that takes the
        // place of the blank page, which on a busy machine tells late that it is ready.
        const isOver = own !== documents || (isLeft(error) && !window.destroyed);
        if (!page.crashed && !isOver) reject(error);
      });
    }),
  ];

  async function check(): Promise<RendererStartup> {
    const probe = (await page.evaluate(READINESS_PROBE)) as StartupProbe;
    if (!probe.applicationReady || !(probe.rootChildren > 0) || !probe.bodyText) {
      throw failure('renderer surface was not ready after scripts loaded', 'E_RENDERER_ROOT_EMPTY', probe);
    }
    const { width, height } = await page.capture();
    if (!width || !height) throw failure('renderer frame was empty', 'E_RENDERER_FRAME_EMPTY', probe);
    return { ...probe, frameReady: true, frameSize: { width, height }, consoleErrors };
  }

  const started = outcome
    .finally(() => {
      clearTimeout(limit);
      for (const off of offs) off();
    })
    .catch(async (error: StartupFailure) => {
      // Closed before it was ready: nothing has failed.
      if (window.destroyed) throw error;
      const code = error.code ?? 'E_RENDERER_STARTUP';
      const details = { code, message: error.message, probe: error.probe, consoleErrors };
      try {
        options.crashRecovery?.record('E_DESKTOP_RENDERER_STARTUP', details, {
          action: 'show-renderer-startup-error',
        });
      } catch {
        // What the user sees matters more than the record.
      }
      if (options.showFallback !== false) {
        await page.load(startupFailurePage(code, error.message, options.reader)).catch(() => {});
      }
      throw error;
    });
  // Whoever opened the window need not wait for the outcome.
  started.catch(() => {});
  return started;
}

/** The browser's answer about a document that another one has replaced. */
const isLeft = (error: unknown): boolean =>
  error instanceof Error && /target navigated|context was destroyed/i.test(error.message);

function failure(message: string, code: string, probe?: unknown): StartupFailure {
  return Object.assign(new Error(message), { code }, probe !== undefined && { probe });
}

const READINESS_PROBE = `new Promise((resolve) => {
  const look = () => {
    const root = document.getElementById('root');
    if (root?.getAttribute('data-app-startup-ready') !== 'true') return false;
    observer.disconnect();
    resolve({
      href: location.href,
      title: document.title,
      rootChildren: root.childElementCount,
      bodyText: document.body.innerText.trim().slice(0, 240),
      profileSource: window.localBackend?.agentProfileBundle?.source ?? 'none',
      applicationReady: true,
    });
    return true;
  };
  const observer = new MutationObserver(look);
  if (!look()) {
    observer.observe(document, {
      childList: true,
      subtree: true,
      attributes: true,
      attributeFilter: ['data-app-startup-ready'],
    });
  }
})`;
