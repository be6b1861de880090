// Older versions wrote facts about the mask's file into the stored settings of an image edit. They are no settings.
import { isObject } from '../json-values.ts';
import {
  nativeImageActionSettingsDefinition,
  projectNativeImageActionSettings,
} from './image-action-settings.ts';

const DERIVED_FACTS = ['available', 'url', 'artifactPath', 'contentVersion'];

/** The settings without those facts; the very same settings when there are none. */
export function recoverStoredNativeImageActionSettings(actionId: unknown, settings: unknown): unknown {
  if (!correctsForegrounds(actionId) || !isObject(settings)) return settings;
  const binding = settings.foregroundCorrections;
  if (
    !isObject(binding) ||
    binding.version !== 1 ||
    !DERIVED_FACTS.some((fact) => Object.hasOwn(binding, fact))
  ) {
    return settings;
  }
  if (typeof binding.sourceAssetId !== 'string' || !binding.sourceAssetId.startsWith('asset:'))
    return settings;
  const kept = Object.entries(binding).filter(([name]) => !DERIVED_FACTS.includes(name));
  return { ...settings, foregroundCorrections: Object.fromEntries(kept) };
}

/** For settings out of a stored canvas, before they are used again. */
export function projectSavedNativeImageActionSettings(id: string, settings: unknown): unknown {
  return projectNativeImageActionSettings(id, recoverStoredNativeImageActionSettings(id, settings));
}

function correctsForegrounds(actionId: unknown): boolean {
  const declaration =
    typeof actionId === 'string' ? nativeImageActionSettingsDefinition(actionId) : undefined;
  return (
    declaration?.settingsContract === 'image-processing' &&
    declaration.controls.some(({ id }) => id === 'foregroundCorrections')
  );
}
