// Any part of the page opens the settings at the place that somebody needs.
export const OPEN_LANGUAGE_MODELS_EVENT = 'quillion:open-language-model-settings';
export const OPEN_GENERATION_MODELS_EVENT = 'quillion:open-generation-model-settings';
/** Whoever was there is back at his work. */
export const SETTINGS_CLOSED_EVENT = 'quillion:settings-closed';

/** With a source, one is added there at once. */
export function openLanguageModels(source?: 'cloud'): void {
  window.dispatchEvent(new CustomEvent(OPEN_LANGUAGE_MODELS_EVENT, { detail: { source } }));
}

/** There they can be fetched as well. With a source, one is chosen there at once. */
export function openGenerationModels(mediaKind?: string, source?: 'cloud'): void {
  window.dispatchEvent(new CustomEvent(OPEN_GENERATION_MODELS_EVENT, { detail: { mediaKind, source } }));
}
