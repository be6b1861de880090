/*
 * Connects components to one downloads store for each backend, and finds the download that would
 * solve a problem. An arrival announces a changed model catalog, shows a toast and lets a problem
 * waiting for that item disappear.
 */
import { useRef, useSyncExternalStore } from 'react';
import { type Download, downloadAgainst } from '../../config/contracts/downloads/download-offer.ts';
import { finding } from '../../config/contracts/failure.ts';
import type { Said } from '../../config/contracts/messages/said.ts';
import { getLocalBackend, type LocalBackend } from '../backend/local-backend.ts';
import { tellModelCatalogChanged } from '../settings/model-catalog-event.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { createDownloadsStore, type DownloadsStore } from './downloads-store.ts';

/**
 * Components on the same backend share readings and arrival counts. The weak key doesn't keep a
 * replaced backend alive.
 */
const stores = new WeakMap<LocalBackend, DownloadsStore>();
/**
 * One constant array: useSyncExternalStore compares snapshots by identity, and a new empty array
 * at each read would render without end.
 */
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

/** What would solve it, where that can be fetched. */
export const downloadFor = (problem: Said | null): string | undefined =>
  problem === null || typeof problem === 'string' ? undefined : downloadAgainst(problem);

/** A problem as long as it stands: what was fetched since it was told has solved it. */
export function useUnsolved<Problem extends Said>(problem: Problem | null): Problem | null {
  const id = downloadFor(problem);
  const store = id === undefined ? undefined : currentDownloads();
  const arrivals = useSyncExternalStore(store?.subscribe ?? NOT_SUBSCRIBED, () => store?.arrivals(id!) ?? 0);
  // Remembers the count at which the problem was told. Told at 2 arrivals, it disappears once the
  // count is 3. A new problem object sets a new mark, so the same trouble shows again if it comes
  // back.
  const told = useRef({ problem, arrivals });
  if (told.current.problem !== problem) told.current = { problem, arrivals };
  return arrivals > told.current.arrivals ? null : problem;
}
