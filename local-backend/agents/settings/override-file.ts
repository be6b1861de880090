/*
 * Reads the user's own provider settings and works out changed versions of them in memory; nothing
 * here writes to disk. A file comes in one of two shapes, a flat `providers` list or lists under
 * `tiers`, and the presence of a `tiers` object decides which way each function goes. Changes are
 * returned as new objects and leave the given file as it was, so the caller has to go on with the
 * result.
 */
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { readSettingsFile } from '../../files/settings-file.ts';
import { type ProviderTier, TIER_KINDS } from '../providers/provider-definition.ts';
import { flattenCatalog } from '../providers/provider-files.ts';

export const TIER_LABELS: Readonly<Record<ProviderTier, string>> = {
  cli: 'CLI 工具',
  api: '第三方 API',
  local: '本地模型',
};

const TIERS = Object.keys(TIER_KINDS) as ProviderTier[];
const entriesOf = (tier: unknown) => listOf(objectOf(tier).providers).filter(isObject);

export function readOverride(path: string, { defaultProvider }: { defaultProvider: string }): JsonObject {
  const stored = readSettingsFile(path);
  // What is stored is returned in whichever shape it has; a new file starts out in tiers with
  // empty lists.
  if (stored) return stored;
  const tiers = TIERS.map((tier) => [tier, { label: TIER_LABELS[tier], providers: [] }]);
  return { schemaVersion: 2, defaultProvider, tiers: Object.fromEntries(tiers) };
}

/** The flat list sorted into its tiers. */
export function inTiers(file: JsonObject): JsonObject {
  if (isObject(file.tiers)) return file;
  // The flat list is taken out of the rest, or each provider would stand in the result twice.
  const { providers: _, ...rest } = file;
  const { providers } = flattenCatalog(file);
  const tiers = TIERS.map((tier) => {
    // The tier is dropped from the entry, since the list it stands in now tells it.
    const own = providers.filter((item) => item.tier === tier).map(({ tier: _, ...item }) => item);
    return [tier, { label: TIER_LABELS[tier], providers: own }];
  });
  return { ...rest, tiers: Object.fromEntries(tiers) };
}

/** The last one of its tier, or of the flat list. */
export function withProvider(file: JsonObject, tier: ProviderTier, entry: JsonObject): JsonObject {
  // The old entry is taken out of every tier first, so a provider that changes its tier leaves no
  // second copy behind. An edited entry therefore moves to the end.
  const kept = withoutProvider(file, entry.id);
  if (!isObject(kept.tiers)) return { ...kept, providers: [...listOf(kept.providers), entry] };
  const own = objectOf(kept.tiers[tier]);
  // The tier's stored label wins over the standard one because it is spread later; `providers`
  // must come last to replace the old list.
  const changed = { label: TIER_LABELS[tier], ...own, providers: [...entriesOf(own), entry] };
  return { ...kept, tiers: { ...kept.tiers, [tier]: changed } };
}

export function withoutProvider(file: JsonObject, id: unknown): JsonObject {
  const others = (list: unknown) => listOf(list).filter((item) => objectOf(item).id !== id);
  if (!isObject(file.tiers)) return { ...file, providers: others(file.providers) };
  const tiers = Object.entries(file.tiers).map(([tier, given]) => [
    tier,
    { ...objectOf(given), providers: others(objectOf(given).providers) },
  ]);
  return { ...file, tiers: Object.fromEntries(tiers) };
}

export function storedProvider(file: JsonObject, tier: ProviderTier, id: unknown): JsonObject | undefined {
  // In the tiered shape the id is looked for in the given tier alone; in the flat shape the tier
  // plays no part.
  const list = isObject(file.tiers) ? entriesOf(file.tiers[tier]) : listOf(file.providers).filter(isObject);
  return list.find((item) => item.id === id);
}
