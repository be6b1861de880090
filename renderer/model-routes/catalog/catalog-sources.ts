// Where the picture of what can generate media comes from. Every source answers in its own time.
import type { WorkflowCatalogEntry } from '../../../config/contracts/agents/workflow-catalog.ts';
import type { ComfyState } from '../../../config/contracts/comfy/comfy-state.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ModelCatalogConfig } from '../../../config/contracts/models/catalog-config.ts';
import type { NativeImageCatalog } from '../../../config/contracts/models/native-image-catalog.ts';
import type { ModelProductRegistryCatalog } from '../../../config/contracts/models/registry/registry-catalog.ts';
import type { ModelProductRegistrySnapshot } from '../../../config/contracts/models/registry/registry-snapshot.ts';
import type { LocalModelRecord } from './local-model-scanner.ts';

export interface ModelCatalogState {
  readonly models: readonly LocalModelRecord[];
  readonly productRegistry?: ModelProductRegistryCatalog;
  readonly modelConfiguration?: ModelProductRegistrySnapshot;
  readonly localStatus: 'loading' | 'ready' | 'unavailable';
  /** This machine has a program that speaks without a model file of its own. */
  readonly hasNativeSpeech?: boolean;
  /** The cloud providers that have a key. */
  readonly configuredProviderIds: readonly string[];
  readonly workflows: readonly WorkflowCatalogEntry[];
  /** None runs, and there is none to start. */
  readonly lacksComfy?: boolean;
  readonly nativeImageCatalog?: NativeImageCatalog;
  /** Another one after every change. */
  readonly version: number;
  /** Every source has answered once. */
  readonly sourcesReady: boolean;
}

/** Those that are asked. */
export type ModelCatalogSources = Partial<
  Pick<
    LocalBackend,
    | 'modelCatalog'
    | 'modelProductConfiguration'
    | 'mediaProviderSettings'
    | 'workflowCatalog'
    | 'codexImageCatalog'
    | 'comfyState'
  >
>;

/** The user has configured it, or it was found. */
export function hasNativeSpeech(
  catalog: { readonly config?: Partial<ModelCatalogConfig> } | undefined,
): boolean {
  const { status, effectiveConfiguration } = catalog?.config?.audioClone ?? {};
  return status === 'valid' || Boolean(effectiveConfiguration);
}

/** Where nobody can tell, its run says what it lacks. */
export const lacksComfy = (comfy: Partial<ComfyState> | undefined): boolean => comfy?.state === 'not-found';

/** Tells each answer as it arrives, a failed one as an empty one, until it is cancelled. */
export function subscribeGenerationModelCatalogs(
  sources: ModelCatalogSources,
  report: (part: Partial<ModelCatalogState>) => void,
): () => void {
  let isCancelled = false;

  async function ask<Answer>(
    method: (() => Promise<Answer>) | undefined,
    partOf: (answer: Answer | undefined) => Partial<ModelCatalogState>,
  ): Promise<void> {
    if (!method) return;
    const answer = await Promise.resolve()
      .then(method)
      .catch(() => undefined);
    if (!isCancelled) report(partOf(answer));
  }

  const { modelCatalog } = sources;
  void ask(modelCatalog && (() => modelCatalog()), (catalog) => ({
    models: catalog?.models ?? [],
    productRegistry: catalog?.productRegistry,
    hasNativeSpeech: hasNativeSpeech(catalog),
    localStatus: catalog ? 'ready' : 'unavailable',
  }));
  void ask(sources.modelProductConfiguration, (modelConfiguration) => ({ modelConfiguration }));
  void ask(sources.mediaProviderSettings, (settings) => ({
    configuredProviderIds: settings?.configuredProviderIds ?? [],
  }));
  void ask(sources.workflowCatalog, (catalog) => ({ workflows: catalog?.workflows ?? [] }));
  void ask(sources.comfyState, (comfy) => ({ lacksComfy: lacksComfy(comfy) }));
  void ask(sources.codexImageCatalog, (nativeImageCatalog = { models: [] }) => ({ nativeImageCatalog }));
  return () => {
    isCancelled = true;
  };
}
