// The models chosen and last used for each kind of media, as the backend keeps them for the whole application.

import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import {
  isMediaRouteNotice,
  type MediaRoute,
  type MediaRouteMap,
  type MediaRouteSettings,
} from '../../config/contracts/models/media-routes.ts';

export type MediaRoutesBackend = Pick<
  LocalBackend,
  'offers' | 'comfyConnectionRead' | 'comfyConnectionWrite' | 'onModelProductConfigurationChanged'
>;

export type MediaRoutesChange =
  | {
      readonly lastUsedMediaRoute: { readonly kind: string; readonly route: MediaRoute };
      /** A paired phone has had something made by it: it counts as long as the phones do. */
      readonly forPhone?: boolean;
    }
  | { readonly mediaRouteSelection: MediaRouteMap; readonly initializeMediaRouteSelection: boolean };

export interface MediaModelRoutesStore {
  /** Nothing before the first load. */
  read(): MediaRouteSettings | undefined;
  refresh(): Promise<void> | undefined;
  /** False where nothing was stored. What is to change may depend on the writes before it. */
  write(change: MediaRoutesChange | (() => MediaRoutesChange)): Promise<boolean>;
  /** Once all that was written so far is stored, or refused. */
  settled(): Promise<unknown>;
  subscribe(listener: () => void): () => void;
}

export function createMediaModelRoutesStore(backend: MediaRoutesBackend): MediaModelRoutesStore {
  const listeners = new Set<() => void>();
  let held: MediaRouteSettings | undefined;
  let loading: Promise<void> | undefined;
  let writing: Promise<unknown> = Promise.resolve();
  let completedWrites = 0;
  let detach: (() => void) | undefined;

  function apply(routes: MediaRouteSettings): void {
    if (JSON.stringify(routes) === JSON.stringify(held)) return;
    held = routes;
    for (const listener of [...listeners]) listener();
  }

  async function load(): Promise<void> {
    const before = completedWrites;
    try {
      const { mediaModelRoutes = { lastUsed: {} } } = await backend.comfyConnectionRead();
      // What was asked for before a write may be older than it.
      if (completedWrites === before) apply(mediaModelRoutes);
    } catch {
      // What was known stays.
    } finally {
      loading = undefined;
    }
  }

  function refresh(): Promise<void> | undefined {
    if (!loading && backend.offers('comfyConnectionRead')) loading = load();
    return loading;
  }

  async function write(change: MediaRoutesChange | (() => MediaRoutesChange)): Promise<boolean> {
    const { offers, comfyConnectionWrite } = backend;
    if (!offers('comfyConnectionWrite')) return false;
    const own = writing.then(async () => {
      const sent = typeof change === 'function' ? change() : change;
      const routes = (await comfyConnectionWrite(sent))?.mediaModelRoutes;
      if (!routes) return false;
      completedWrites += 1;
      apply(routes);
      return true;
    });
    writing = own.catch(() => undefined);
    return own;
  }

  return Object.freeze<MediaModelRoutesStore>({
    read: () => held,
    refresh,
    write,
    settled: () => writing,
    subscribe(listener) {
      const isFirst = listeners.size === 0;
      listeners.add(listener);
      if (isFirst) {
        detach = backend.onModelProductConfigurationChanged((notice) => {
          if (!isMediaRouteNotice(notice)) return;
          // What is being read may be older than the news.
          if (loading) loading.then(refresh);
          else refresh();
        });
      }
      if (isFirst || !held) refresh();
      return () => {
        if (!listeners.delete(listener) || listeners.size > 0) return;
        detach?.();
        detach = undefined;
      };
    },
  });
}
