// The one picture of what can generate media. It loads only while somebody watches.

import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import { isMediaRouteNotice } from '../../../config/contracts/models/media-routes.ts';
import type { ModelProductRegistrySnapshot } from '../../../config/contracts/models/registry/registry-snapshot.ts';
import {
  INFERENCE_CONFIGURATION_CHANGED_EVENT,
  MODEL_CATALOG_CHANGED_EVENT,
} from '../../settings/model-catalog-event.ts';
import {
  lacksComfy,
  type ModelCatalogSources,
  type ModelCatalogState,
  subscribeGenerationModelCatalogs,
} from './catalog-sources.ts';
import { LocalModelScannerState } from './local-model-scanner.ts';
import { type ModelPreparation, prepareOfferedModels } from './model-preparation.ts';

export type CatalogAnswer = Pick<ModelCatalogView, 'models' | 'productRegistry'>;

export interface ModelCatalogStore {
  read(): ModelCatalogState;
  readNativeImageCatalog(): void;
  /** Whether there is a ComfyUI now, where there was none. */
  lookForComfy(): Promise<boolean>;
  /** Takes a catalogue that another part of the page has just read. */
  accept(catalog: CatalogAnswer, modelConfiguration?: ModelProductRegistrySnapshot): void;
  subscribe(listener: () => void): () => void;
  /** Loads the catalogue and the products only. */
  subscribeProducts(listener: () => void): () => void;
  /** Loads nothing. */
  observe(listener: () => void): () => void;
}

export interface ModelCatalogStoreOptions {
  preparation?: ModelPreparation;
  /** Where changes of the catalogue are told. */
  page?: EventTarget;
}

/** What of the page's knowledge about models they make old. */
export const MODEL_CHANGE_EVENTS = [
  MODEL_CATALOG_CHANGED_EVENT,
  INFERENCE_CONFIGURATION_CHANGED_EVENT,
] as const;

/**
 * Already "ready" with `sourcesReady` true, because without a catalogue to ask there is nothing to
 * wait for.
 */
export const NO_MODEL_CATALOG: ModelCatalogState = Object.freeze({
  models: [],
  localStatus: 'ready',
  configuredProviderIds: [],
  workflows: [],
  version: 0,
  sourcesReady: true,
});

/** Each with the part that it fills. */
const FIRST_SOURCES = [
  ['modelCatalog', 'localStatus'],
  ['modelProductConfiguration', 'modelConfiguration'],
] as const;
const SOURCES = [
  ...FIRST_SOURCES,
  ['workflowCatalog', 'workflows'],
  ['mediaProviderSettings', 'configuredProviderIds'],
  ['comfyState', 'lacksComfy'],
] as const;

/**
 * The first subscription attaches the listeners and schedules a load; answers pass through
 * `apply`, which replaces `state` and tells the listeners. The last one to leave detaches
 * everything and cancels the load, but the state stays readable.
 */
export function createModelCatalogStore(
  backend: LocalBackend,
  { preparation = {}, page = window }: ModelCatalogStoreOptions = {},
): ModelCatalogStore {
  let state: ModelCatalogState = backend.offers('modelCatalog')
    ? { ...NO_MODEL_CATALOG, localStatus: 'loading', sourcesReady: false }
    : { ...NO_MODEL_CATALOG, models: LocalModelScannerState.getModels() };
  const listeners = new Set<() => void>();
  let subscriptions = 0;
  let fullSubscriptions = 0;
  // Counts accepted catalogues, so that a running load can tell whether one came after it began.
  let accepted = 0;
  let scheduled: ReturnType<typeof setTimeout> | undefined;
  let cancelLoad: (() => void) | undefined;
  let detach: (() => void) | undefined;
  let readingNativeImages = false;

  // An older revision discards the whole change, not just its old part. State is replaced, never
  // altered in place, and the version grows by one.
  function apply(change: Partial<ModelCatalogState>): void {
    if (isOlder(change.productRegistry, state.productRegistry)) return;
    if (isOlder(change.modelConfiguration, state.modelConfiguration)) return;
    state = { ...state, ...change, version: state.version + 1 };
    // Goes over a copy, since a listener may add or remove listeners while it is being told.
    for (const listener of [...listeners]) listener();
  }

  const prepare = () => void prepareOfferedModels(backend, state, preparation).catch(() => undefined);

  // Calls made before the timer fires share one reload. The watchers are counted when it fires,
  // not when it is set.
  function scheduleReload(): void {
    scheduled ??= setTimeout(() => {
      scheduled = undefined;
      if (subscriptions > 0) reload();
    });
  }

  function reload(): void {
    // Answers of the previous load must not arrive among those of this one.
    cancelLoad?.();
    const acceptedBefore = accepted;
    const isFull = fullSubscriptions > 0;
    const asked = (isFull ? SOURCES : FIRST_SOURCES).filter(([source]) => backend.offers(source));
    const sources: ModelCatalogSources = Object.fromEntries(
      asked.map(([source]) => [source, backend[source]]),
    );
    const awaited = new Set<keyof ModelCatalogState>(asked.map(([, part]) => part));
    // One in the network may be silent for long.
    awaited.delete('lacksComfy');

    cancelLoad = subscribeGenerationModelCatalogs(sources, (part) => {
      // After an `accept`, this load's catalogue and configuration are out of date and are
      // skipped, whatever their revision. Its workflows and providers still apply, and skipped
      // parts still count as answered below.
      const isOutdated = accepted !== acceptedBefore;
      if (!isOutdated || !('localStatus' in part || 'modelConfiguration' in part)) apply(part);
      for (const key of Object.keys(part)) awaited.delete(key as keyof ModelCatalogState);
      // A load for products only never completes the picture. Once nothing is awaited, each later
      // answer, such as a slow `comfyState`, prepares the models again.
      if (awaited.size > 0 || !isFull || fullSubscriptions === 0) return;
      if (!state.sourcesReady) apply({ sourcesReady: true });
      prepare();
    });
  }

  function onChange(): void {
    // Has to stand before `scheduleReload`, which sets `scheduled`: this way a burst of changes
    // forgets once.
    if (scheduled === undefined) preparation.forget?.(backend);
    scheduleReload();
  }

  async function lookForComfy(): Promise<boolean> {
    // The backend is asked only while the state says that ComfyUI is lacking, so an ordinary focus
    // costs no request.
    if (!state.lacksComfy || lacksComfy(await backend.comfyState())) return false;
    scheduleReload();
    return true;
  }
  /** Whoever lacked one comes back from where he got or started it. */
  const onReturn = () => void lookForComfy().catch(() => undefined);

  function attach(): () => void {
    for (const name of MODEL_CHANGE_EVENTS) page.addEventListener(name, onChange);
    page.addEventListener('focus', onReturn);
    const off = backend.onModelProductConfigurationChanged((notice) => {
      // Sent through the page instead of calling `onChange`, so that other listeners there hear it
      // too; this store gets it back by its own listener. News of media routes stops here.
      if (!isMediaRouteNotice(notice)) page.dispatchEvent(new Event(MODEL_CATALOG_CHANGED_EVENT));
    });
    return () => {
      for (const name of MODEL_CHANGE_EVENTS) page.removeEventListener(name, onChange);
      page.removeEventListener('focus', onReturn);
      off();
      clearTimeout(scheduled);
      // Must be emptied along with the timer: `scheduleReload` sets none while a value is held,
      // and the next watcher would get no load.
      scheduled = undefined;
      cancelLoad?.();
      cancelLoad = undefined;
    };
  }

  /** The same function may listen twice: each time ends by itself. */
  function listen(listener: () => void): () => void {
    const own = () => listener();
    listeners.add(own);
    return () => listeners.delete(own);
  }

  function subscribeTo(isFull: boolean, listener: () => void): () => void {
    const off = listen(listener);
    subscriptions += 1;
    if (isFull) fullSubscriptions += 1;
    if (subscriptions === 1) {
      detach = attach();
      scheduleReload();
    } else if ((isFull && fullSubscriptions === 1) || state.localStatus === 'unavailable') {
      scheduleReload();
    }
    let isOver = false;
    return () => {
      if (isOver) return;
      isOver = true;
      off();
      subscriptions -= 1;
      if (isFull) fullSubscriptions -= 1;
      if (subscriptions === 0) detach?.();
    };
  }

  return Object.freeze<ModelCatalogStore>({
    read: () => state,

    readNativeImageCatalog() {
      const { offers, codexImageCatalog } = backend;
      if (!offers('codexImageCatalog') || readingNativeImages) return;
      readingNativeImages = true;
      subscribeGenerationModelCatalogs({ codexImageCatalog }, (part) => {
        // Failed answers are reported as well, so the flag is released in either case and the list
        // can be read again.
        readingNativeImages = false;
        apply(part);
      });
    },

    lookForComfy,

    accept({ models, productRegistry }, modelConfiguration) {
      // Stands before the count: a refused catalogue must not make the answers of a running load
      // outdated.
      if (isOlder(productRegistry, state.productRegistry)) return;
      accepted += 1;
      apply({
        models,
        productRegistry,
        localStatus: 'ready',
        ...(modelConfiguration && { modelConfiguration }),
      });
      prepare();
    },

    subscribe: (listener) => subscribeTo(true, listener),
    subscribeProducts: (listener) => subscribeTo(false, listener),
    observe: listen,
  });
}

/**
 * Equal revisions are not older, and neither is an answer without one. With 5 held, 4 is refused
 * and 5 is taken; with none held, the comparison is against 0.
 */
const isOlder = (next: { revision?: number } | undefined, held: { revision?: number } | undefined): boolean =>
  next?.revision !== undefined && next.revision < (held?.revision ?? 0);
