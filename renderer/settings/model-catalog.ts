/*
 * Builds a function that reads the model catalogue from a backend, hands it to the collaborators
 * and announces the change.
 */
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';

/**
 * Repeats the name in model-catalog-event.ts; listeners to either rely on the two being equal.
 */
export const MODEL_CATALOG_CHANGED_EVENT = 'fabrio:model-catalog-changed';

/** Reloads the model catalogue into the page's registry, then tells the pickers. */
export function createModelCatalogRefresh(collaborators: {
  replaceModels: (models: unknown[]) => void;
  followUp?: (backend: LocalBackend) => Promise<void> | void;
}) {
  return async function refreshModelCatalog(
    backend: LocalBackend,
    before?: () => void,
    after?: (models: unknown[]) => void,
  ): Promise<void> {
    const { models } = await backend.modelCatalog!();
    before?.();
    after?.(models);
    collaborators.replaceModels(models);
    await collaborators.followUp?.(backend);
    // Comes last, so listeners find the models replaced; a failed read or follow-up rejects before
    // it is sent.
    window.dispatchEvent(new Event(MODEL_CATALOG_CHANGED_EVENT));
  };
}
