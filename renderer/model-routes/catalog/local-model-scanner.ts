// The page's own copy of the local models, for windows whose backend serves no catalogue, or serves it late.
import { isObject, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ListedModel } from '../../../config/contracts/models/catalog-view.ts';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';

/** Out of the catalogue, or entered by hand with no more than a name. */
export type LocalModelRecord = Partial<ListedModel> & { id: string; contextLength?: number };

export interface LocalModelScannerConfig extends JsonObject {
  /** Several are separated by ";" or line breaks. */
  rootDirectory?: string;
  lastScanTimestamp?: number;
}

type ScannerStorage = Pick<Storage, 'getItem' | 'setItem'>;

const CONFIG_KEY = 'fabrio:local-models:settings:v1';
const MODELS_KEY = 'fabrio:local-models:v1';
const DEFAULT_CONTEXT = 8192;
const CONTEXT_BY_NAME: readonly [RegExp, number][] = [
  [/nimbra|qwen/i, 32_768],
  [/llama/i, 16_384],
];

export function createLocalModelScannerState(storage: () => ScannerStorage) {
  let config: LocalModelScannerConfig = {};
  let models: LocalModelRecord[] = [];

  function keepConfig(patch: LocalModelScannerConfig): void {
    config = { ...config, ...patch };
    storage().setItem(CONFIG_KEY, JSON.stringify(config));
  }

  function keepModels(next: LocalModelRecord[]): void {
    models = next;
    storage().setItem(MODELS_KEY, JSON.stringify(models));
  }

  const getModel = (id: string) => models.find((model) => model.id === id);
  const counted = () => ({ totalCount: models.length });
  const scanned = (rootDirectory?: string) =>
    keepConfig({ lastScanTimestamp: Date.now(), ...(rootDirectory !== undefined && { rootDirectory }) });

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

    getConfig: (): LocalModelScannerConfig => ({ ...config }),
    updateConfig: keepConfig,

    getModels: (category?: string): LocalModelRecord[] =>
      models.filter((model) => category === undefined || model.category === category),
    getModel,

    /** In tokens, guessed by the name where nothing says it. */
    getContextLength(id?: string): number {
      if (!id) return DEFAULT_CONTEXT;
      const { contextLength, name } = getModel(id) ?? {};
      if (contextLength) return contextLength;
      return CONTEXT_BY_NAME.find(([pattern]) => pattern.test(textOf(name) || id))?.[1] ?? DEFAULT_CONTEXT;
    },

    importModels(given: readonly LocalModelRecord[], rootDirectory?: string) {
      const byId = new Map(models.map((model) => [model.id, model]));
      for (const model of given) byId.set(model.id, model);
      keepModels([...byId.values()]);
      scanned(rootDirectory);
      return { addedCount: given.length, ...counted() };
    },

    replaceModels(given: readonly LocalModelRecord[], rootDirectory?: string) {
      keepModels([...given]);
      scanned(rootDirectory);
      return counted();
    },

    addManualModel(given: Omit<LocalModelRecord, 'id'>): LocalModelRecord {
      const suffix = Math.random().toString(36).slice(2, 7).padEnd(5, '0');
      const now = Date.now();
      const model = { ...given, id: `local_${now}_${suffix}`, lastModified: now };
      keepModels([model, ...models]);
      return model;
    },

    performScan() {
      scanned();
      return { addedCount: 0, updatedCount: 0, ...counted() };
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
