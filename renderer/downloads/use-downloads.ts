import { useSyncExternalStore } from 'react';
import type { Download } from '../../config/contracts/downloads/download-offer.ts';
import { finding } from '../../config/contracts/failure.ts';
import { getLocalBackend, type LocalBackend } from '../backend/local-backend.ts';
import { tellModelCatalogChanged } from '../settings/model-catalog-event.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { createDownloadsStore, type DownloadsStore } from './downloads-store.ts';

const stores = new WeakMap<LocalBackend, DownloadsStore>();
const NONE: readonly Download[] = [];
const NOT_SUBSCRIBED = () => () => undefined;

/** Nothing where there is no server that could fetch. */
export function currentDownloads(): DownloadsStore | undefined {
  const backend = getLocalBackend();
  if (!backend.offers('downloads')) return undefined;
  const store =
    stores.get(backend) ??
    createDownloadsStore(backend, {
      onArrived() {
        tellModelCatalogChanged();
        showToast(finding('download_ready'), { tone: 'success' });
      },
    });
  stores.set(backend, store);
  return store;
}

export function useDownloads(): readonly Download[] {
  const store = currentDownloads();
  return useSyncExternalStore(store?.subscribe ?? NOT_SUBSCRIBED, () => store?.read() ?? NONE);
}
