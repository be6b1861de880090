// The models of this machine as menus, settings and agents see them.
import type { JsonObject } from '../json-values.ts';
import type { AdapterCompatibility } from './adapter-compatibility.ts';
import type { ModelCatalogConfig } from './catalog-config.ts';
import type { ModelCatalogEntry } from './catalog-entry.ts';
import type { ListedProduct, ModelProductRegistryCatalog } from './registry/registry-catalog.ts';
import type { NativeAudioCloneConfigurationUpdate } from './voice-clone-runtime.ts';

/** Whether a file is a model of its own, or only belongs to one. */
export interface ModelCompatibility extends Partial<AdapterCompatibility> {
  status: AdapterCompatibility['status'];
  packageDependency?: true;
  dependencyRoot?: string;
  dependencySource?: 'native-runtime-metadata' | 'model-product-registry';
}

export type ListedModel = ModelCatalogEntry & { readonly compatibility?: ModelCompatibility };

export interface ModelCatalogView {
  readonly authority: 'local-filesystem';
  readonly runtimeVerified: false;
  readonly config: ModelCatalogConfig;
  readonly models: readonly ListedModel[];
  readonly productRegistry?: ModelProductRegistryCatalog;
  readonly imageOperations?: unknown;
  readonly audioTools?: unknown;
}

/** What node pickers need, also on a phone: no folders, and nothing of what was used last. */
export interface NodePickerCatalog {
  readonly models: readonly JsonObject[];
  /** Where this machine has a voice of its own. */
  readonly config?: { readonly audioClone: { readonly status: 'valid' } };
  readonly productRegistry?: Pick<
    ModelProductRegistryCatalog,
    'status' | 'revision' | 'configurationDigest' | 'loras'
  > & { readonly products: readonly Omit<ListedProduct, 'lastUsedLoras'>[] };
  readonly imageOperations?: unknown;
  readonly audioTools?: unknown;
}

export interface ModelCatalogQuery {
  readonly view?: string;
  readonly category?: string;
  readonly productId?: string;
  readonly modelId?: string;
  readonly retryRuntime?: string;
  readonly indexOnly?: string;
}

export interface ModelCatalogChange {
  readonly roots?: unknown;
  /** Present, but null, it removes the configuration. */
  readonly audioClone?: NativeAudioCloneConfigurationUpdate;
}

export interface ModelTextFile {
  readonly modelId: string;
  readonly path: string;
  readonly size: number;
  readonly content: string;
  readonly truncated: false;
}
