// The page's own copy of the local models, for windows whose backend serves no catalogue, or serves it late.
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ListedModel } from '../../../config/contracts/models/catalog-view.ts';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';

/** Out of the catalogue, or entered by hand with no more than a name. */
export type LocalModelRecord = Partial<ListedModel> & { id: string; contextLength?: number };

type ScannerStorage = Pick<Storage, 'getItem' | 'setItem'>;

const CONFIG_KEY = 'fabrio:local-models:settings:v1';
const MODELS_KEY = 'fabrio:local-models:v1';

export function createLocalModelScannerState(storage: () => ScannerStorage) {
  let config: JsonObject = {};
  let models: LocalModelRecord[] = [];

  return Object.freeze({
    init(): void {
      try {
        const storedConfig: unknown = JSON.parse(storage().getItem(CONFIG_KEY) ?? 'null');
        const storedModels: unknown = JSON.parse(storage().getItem(MODELS_KEY) ?? 'null');
        if (isObject(storedConfig)) config = storedConfig;
        if (Array.isArray(storedModels)) {
          models = storedModels.filter((model) => isObject(model) && typeof model.id === 'string');
        }
      } catch (error) {
        console.error('Failed to load model scanner state from localStorage', error);
      }
    },

    getModels: (): readonly LocalModelRecord[] => models,

    /** Several folders are separated by ";". */
    replaceModels(given: readonly LocalModelRecord[], rootDirectory?: string): void {
      models = [...given];
      storage().setItem(MODELS_KEY, JSON.stringify(models));
      config = {
        ...config,
        lastScanTimestamp: Date.now(),
        ...(rootDirectory !== undefined && { rootDirectory }),
      };
      storage().setItem(CONFIG_KEY, JSON.stringify(config));
    },
  });
}

export const LocalModelScannerState = createLocalModelScannerState(() => window.localStorage);

/** Reads the catalogue, keeps the page's copy of it, then tells whoever shows models. */
export async function refreshModelCatalog(
  backend: LocalBackend,
  before?: () => void,
  after?: (models: readonly ListedModel[]) => void,
): Promise<void> {
  const { models } = await backend.modelCatalog();
  before?.();
  after?.(models);
  try {
    LocalModelScannerState.replaceModels(models);
  } catch (error) {
    // A large catalogue outgrows the page's storage; its copy there is only a spare.
    console.warn('The copy of the local models could not be stored', error);
  }
  tellModelCatalogChanged();
}
