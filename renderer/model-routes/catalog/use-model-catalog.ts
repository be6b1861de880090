import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import type { CanvasNode, CanvasSettings } from '../../../config/contracts/canvas-document.ts';
import type {
  MediaRoute,
  MediaRouteMap,
  MediaRouteSettings,
} from '../../../config/contracts/models/media-routes.ts';
import { pollInForeground } from '../../backend/foreground-poll.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { mediaModelRoutesStoreFor } from '../../settings/chosen-media-routes.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../settings/model-catalog-event.ts';
import type { ModelCatalogState } from './catalog-sources.ts';
import { modelCatalogStoreFor, PAGE_PREPARATION } from './model-catalog.ts';
import type { ModelCatalogStore } from './model-catalog-store.ts';
import { prepareCanvasModelCatalogs } from './model-preparation.ts';

const NO_ROUTES: MediaRouteMap = Object.freeze({});

function useStore<Value>(
  subscription: 'subscribe' | 'subscribeProducts' | 'observe',
  read: (state: ModelCatalogState) => Value,
): Value {
  const store = currentStore();
  return useSyncExternalStore(store[subscription], () => read(store.read()));
}

const currentStore = (): ModelCatalogStore => modelCatalogStoreFor(getLocalBackend());

/** What can generate media now. With `watch` false it causes no loading. */
export const useGenerationModelCatalog = (watch = true): ModelCatalogState =>
  useStore(watch ? 'subscribe' : 'observe', (state) => state);

/** Looks for the image tool of the command-line agent, which takes a moment: only where pictures are made. */
export function useNativeImageCatalog(enabled: boolean): void {
  const store = currentStore();
  useEffect(() => {
    if (!enabled) return undefined;
    if (!store.read().nativeImageCatalog) store.readNativeImageCatalog();
    window.addEventListener(MODEL_CATALOG_CHANGED_EVENT, store.readNativeImageCatalog);
    return () => window.removeEventListener(MODEL_CATALOG_CHANGED_EVENT, store.readNativeImageCatalog);
  }, [enabled, store]);
}

/** While somebody waits for it: one that was just started takes a while. */
export function useComfySearch(enabled: boolean): void {
  const store = currentStore();
  useEffect(() => (enabled ? pollInForeground(store.lookForComfy).dispose : undefined), [enabled, store]);
}

function useMediaRoutes<Part>(read: (routes: MediaRouteSettings | undefined) => Part): Part {
  const store = mediaModelRoutesStoreFor(getLocalBackend());
  return useSyncExternalStore(store.subscribe, () => read(store.read()));
}

/** The models used last, by kind of media. */
export const useLastUsedMediaRoutes = (): MediaRouteMap =>
  useMediaRoutes((routes) => routes?.lastUsed ?? NO_ROUTES);

/** The model that was chosen in the settings for one kind of media. */
export const useChosenMediaRoute = (kind: string): MediaRoute | undefined =>
  useMediaRoutes((routes) => (routes?.selection as Readonly<Record<string, MediaRoute>> | undefined)?.[kind]);

/** A canvas's settings with the models that were chosen for all of them. */
export function useRoutedSettings(settings: CanvasSettings): CanvasSettings {
  const mediaRoutes = useMediaRoutes((routes) => routes?.selection);
  return useMemo(() => (mediaRoutes ? { ...settings, mediaRoutes } : settings), [settings, mediaRoutes]);
}

interface PreparedCanvas {
  readonly nodes: readonly CanvasNode[];
  readonly settings: CanvasSettings;
  readonly canonicalCanvasId?: string;
}

/** Has the models of the open canvas ready before the first generation asks for them. */
export function useCanvasModelPreparation(key: unknown, canvas: PreparedCanvas, enabled: boolean): void {
  const backend = getLocalBackend();
  const store = currentStore();
  const isReady = useStore('subscribe', ({ sourcesReady }) => sourcesReady);
  const latest = useRef(canvas);
  latest.current = canvas;
  const { canonicalCanvasId } = canvas;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another canvas, or another key, prepares anew
  useEffect(() => {
    if (!isReady || !enabled) return undefined;
    const timer = setTimeout(() => {
      const { nodes, settings } = latest.current;
      if (nodes.length > 0) {
        void prepareCanvasModelCatalogs(backend, store.read(), nodes, settings, PAGE_PREPARATION);
      }
    });
    return () => clearTimeout(timer);
  }, [backend, store, isReady, enabled, key, canonicalCanvasId]);
}
