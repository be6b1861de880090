/*
 * Gives a component the list of waiting import requests by one of two paths, chosen by what the
 * backend offers. With a subscription, pushed lists replace the state and one read fills in the
 * start. Otherwise a foreground poll reads the list, and an import found in the page's hash is
 * queued and then wakes that poll. Without browserImportPending the list stays empty.
 */
import { useEffect, useState } from 'react';
import type { BrowserImportRequest } from '../../../config/contracts/browser-import.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { pollInForeground } from '../../backend/foreground-poll.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import { importBrowserRequestFromHash } from './hash-import.ts';

/** What browsers have sent and nobody has taken yet. A host tells of it, a server is asked. */
export function usePendingImports(): readonly BrowserImportRequest[] {
  const [pending, setPending] = useState<readonly BrowserImportRequest[]>([]);
  useEffect(() => {
    const backend = getLocalBackend();
    if (!backend.offers('browserImportPending')) return undefined;
    if (backend.offers('onBrowserImportPending')) {
      // The read below may answer after a pushed list; the flag keeps that older answer from
      // overwriting it.
      let isTold = false;
      const unfollow = backend.onBrowserImportPending((newest) => {
        isTold = true;
        setPending(newest);
      });
      backend.browserImportPending().then(
        (found) => isTold || setPending(found),
        () => {},
      );
      return unfollow;
    }
    let known = '';
    const poll = pollInForeground(async () => {
      const found = await backend.browserImportPending();
      const text = JSON.stringify(found);
      // Compared as text, so an unchanged list causes no render.
      if (text === known) return false;
      known = text;
      setPending(found);
      return true;
    });
    const readHash = () =>
      importBrowserRequestFromHash(backend, location, history).then(
        (isQueued) => isQueued && poll.wake(),
        (error) => void showToast(failureOf(error), { tone: 'error' }),
      );
    void readHash();
    window.addEventListener('hashchange', readHash);
    return () => {
      window.removeEventListener('hashchange', readHash);
      poll.dispose();
    };
  }, []);
  return pending;
}
