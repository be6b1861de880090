// Which model this installation has chosen for each kind of media, and which one it used last.
import type { CloudMediaKind } from '../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../config/contracts/failure.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import type {
  MediaRoute,
  MediaRouteMap,
  MediaRouteSettings,
} from '../../config/contracts/models/media-routes.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { createMediaModelRoutesStore, type MediaModelRoutesStore } from './media-routes-store.ts';

const stores = new WeakMap<LocalBackend, MediaModelRoutesStore>();

/** The one store of a backend. */
export function mediaModelRoutesStoreFor(backend: LocalBackend): MediaModelRoutesStore {
  const store = stores.get(backend) ?? createMediaModelRoutesStore(backend);
  stores.set(backend, store);
  return store;
}

const currentStore = () => mediaModelRoutesStoreFor(getLocalBackend());

export const currentMediaModelRoutes = (): MediaRouteSettings | undefined => currentStore().read();

/** Until what it answers is called. */
export const subscribeMediaModelRoutes = (listener: () => void): (() => void) =>
  currentStore().subscribe(listener);

export const rememberLastUsedMediaRoute = (
  kind: CloudMediaKind,
  route: MediaRoute,
  forPhone = false,
): Promise<boolean> =>
  currentStore().write({ lastUsedMediaRoute: { kind, route }, ...(forPhone && { forPhone }) });

/** Only initialising leaves a selection that is there already. */
export const writeMediaRouteSelection = (
  mediaRouteSelection: MediaRouteMap,
  initializeMediaRouteSelection: boolean,
): Promise<boolean> => currentStore().write({ mediaRouteSelection, initializeMediaRouteSelection });

/** For all canvases: new cards of this kind begin with it. */
export async function chooseMediaRoute(kind: CloudMediaKind, route: MediaRoute): Promise<void> {
  const store = currentStore();
  const stored = await Promise.all([
    store.write(() => ({
      mediaRouteSelection: { ...store.read()?.selection, [kind]: route },
      initializeMediaRouteSelection: false,
    })),
    rememberLastUsedMediaRoute(kind, route),
  ]);
  if (stored.includes(false)) throw failure('MEDIA_ROUTE_NOT_STORED');
}

/** Until then a model that was chosen just now isn't among the routes. */
export const mediaRouteChoicesStored = (): Promise<unknown> => currentStore().settled();
