/** Pickers, voice lists and whoever else shows models load again on it. */
export const MODEL_CATALOG_CHANGED_EVENT = 'fabrio:model-catalog-changed';

export function tellModelCatalogChanged(): void {
  globalThis.window?.dispatchEvent(new Event(MODEL_CATALOG_CHANGED_EVENT));
}

/** Another ComfyUI is used from now on, or the same in another way. */
export const INFERENCE_CONFIGURATION_CHANGED_EVENT = 'quillion:inference-configuration-changed';

/** Opens the dialog about the model files of this machine. */
export const OPEN_MODEL_FILES_EVENT = 'quillion:open-model-settings';
