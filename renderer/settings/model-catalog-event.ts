/** Pickers, voice lists and whoever else shows models load again on it. */
export const MODEL_CATALOG_CHANGED_EVENT = 'fabrio:model-catalog-changed';
