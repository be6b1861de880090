// The catalogue stores of the page: one for each backend.

import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ModelProductRegistrySnapshot } from '../../../config/contracts/models/registry/registry-snapshot.ts';
import { warmVoiceLibrary } from '../../voices/library/voice-library-store.ts';
import { dropModelCapabilityCaches, loadModelMediaCapabilities } from '../capabilities/load-capabilities.ts';
import { LocalModelScannerState } from './local-model-scanner.ts';
import {
  type CatalogAnswer,
  createModelCatalogStore,
  type ModelCatalogStore,
} from './model-catalog-store.ts';
import type { ModelPreparation } from './model-preparation.ts';
import { dropVoiceCatalogs, loadAudioVoiceCatalog } from './voice-catalogs.ts';

/** What a generation will ask for is loaded by those who keep it. */
export const PAGE_PREPARATION: ModelPreparation = {
  warmVoiceLibrary,
  loadCapabilities: (...model) => loadModelMediaCapabilities(...model).pending,
  loadVoices: (backend, modelId, voicePath) =>
    loadAudioVoiceCatalog(backend, modelId, { voicePath, prepared: true }),
  forget(backend) {
    dropModelCapabilityCaches(backend);
    dropVoiceCatalogs(backend);
  },
};

const stores = new WeakMap<LocalBackend, ModelCatalogStore>();

export function modelCatalogStoreFor(backend: LocalBackend): ModelCatalogStore {
  let store = stores.get(backend);
  if (!store) {
    if (!backend.offers('modelCatalog')) LocalModelScannerState.init();
    store = createModelCatalogStore(backend, { preparation: PAGE_PREPARATION });
    stores.set(backend, store);
  }
  return store;
}

/** Whoever has read the catalogue hands it on, and saves everybody a reading. */
export function acceptGenerationModelCatalog(
  backend: LocalBackend,
  catalog: CatalogAnswer,
  modelConfiguration?: ModelProductRegistrySnapshot,
): void {
  if (catalog.productRegistry) modelCatalogStoreFor(backend).accept(catalog, modelConfiguration);
}
