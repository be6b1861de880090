// The providers as the user sees them in the settings: the shipped ones with his own changes. Nothing is checked here, so
// that a wrong entry can be shown and mended.
import { existsSync } from 'node:fs';
import {
  DEFAULT_REASONING_EFFORTS,
  requireReasoningEfforts,
  uniqueTexts,
} from '../../../config/contracts/agents/model-settings.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { readSettingsFile } from '../../files/settings-file.ts';
import {
  defaultAmong,
  type FlatProviderFile,
  flattenCatalog,
  readProviderFile,
} from '../providers/provider-files.ts';

export interface ProviderPlaces {
  overridePath: string;
  /** The shipped file; empty where there is none. */
  bundledConfigPath: string;
}

export interface EffectiveProviders extends FlatProviderFile {
  defaultProvider: string;
  defaults: JsonObject;
}

/**
 * This goes through flattenCatalog like a real file, so readEffective needs no separate case for a
 * missing one.
 */
const NO_SHIPPED: JsonObject = { schemaVersion: 1, defaultProvider: 'opencode-go', providers: [] };

export function readShipped({ bundledConfigPath }: ProviderPlaces): FlatProviderFile {
  // A path that is set but leads to no file counts the same as an empty one.
  const isThere = bundledConfigPath !== '' && existsSync(bundledConfigPath);
  return flattenCatalog(isThere ? readProviderFile(bundledConfigPath)! : NO_SHIPPED);
}

export function readEffective(places: ProviderPlaces): EffectiveProviders {
  const base = readShipped(places);
  const stored = readSettingsFile(places.overridePath);
  const override = stored ? flattenCatalog(stored) : { providers: [], tierLabels: {} };
  const byId = new Map(base.providers.map((item) => [item.id, item]));
  // The merge is shallow: a change that names `models` replaces that whole list, and fields it
  // leaves out stay as shipped. A Map keeps the place of an id it knows, so changed providers stay
  // in shipped order and new ones follow.
  for (const change of override.providers) byId.set(change.id, { ...byId.get(change.id), ...change });
  const removed = listOf(override.removedProviderIds);
  // Removal comes after the merge, so an id that is both changed and removed is gone.
  const providers = [...byId.values()].filter(({ id }) => !removed.includes(id)).map(withShortLabel);
  const wished = override.defaultProvider ?? base.defaultProvider;
  // The wished default must have outlived the removal and have `enabled` literally true; otherwise
  // defaultAmong gets the merged list to choose from.
  const isUsable = providers.some(({ id, enabled }) => id === wished && enabled === true);
  // The named fields must follow the two spreads: `...override` alone would replace `defaults` and
  // `tierLabels` whole instead of key by key, and would bring back the unmerged providers.
  return {
    ...base,
    ...override,
    defaultProvider: isUsable ? textOf(wished) : defaultAmong(providers),
    defaults: { ...objectOf(base.defaults), ...objectOf(override.defaults) },
    tierLabels: { ...base.tierLabels, ...override.tierLabels },
    providers,
  };
}

/**
 * Id and label must both match exactly, so a label that the user has changed stays.
 */
const withShortLabel = (item: JsonObject): JsonObject =>
  item.id === 'cloud-v4evudr' && item.label === 'V4Evud · DeepSeek V4.1 Flash'
    ? { ...item, label: 'V4Evud' }
    : item;

/** For providers that name no efforts. */
export function fallbackEfforts({ defaults }: JsonObject): string[] {
  const own = uniqueTexts(objectOf(defaults).reasoningEfforts);
  return requireReasoningEfforts(own, DEFAULT_REASONING_EFFORTS);
}

export const findProvider = ({ providers }: FlatProviderFile, id: unknown): JsonObject | undefined =>
  providers.find((item) => item.id === id);
