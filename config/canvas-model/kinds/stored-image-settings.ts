// Older versions wrote facts about the mask's file into the stored settings of an image edit. They are no settings.
import { isObject } from '../../contracts/json-values.ts';

const ACTIONS_WITH_CORRECTIONS: readonly unknown[] = ['image.layers', 'image.remove-bg'];
const DERIVED_FACTS = ['available', 'url', 'artifactPath', 'contentVersion'];

/** The settings without those facts; the very same settings when there are none. */
export function recoverStoredNativeImageActionSettings(actionId: unknown, settings: unknown): unknown {
  if (!ACTIONS_WITH_CORRECTIONS.includes(actionId) || !isObject(settings)) return settings;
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
