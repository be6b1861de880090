// Lists the skills of all sources together with what is installed of them, and installs one after its package was checked.

import { join, resolve } from 'node:path';
import type { SkillCatalogEntry } from '../../../../config/contracts/agents/skill-catalog.ts';
import type {
  MarketInstallation,
  SkillMarketCatalog,
  SkillMarketConfig,
  SkillMarketListing,
} from '../../../../config/contracts/agents/skill-market.ts';
import { messageOf } from '../../../../config/contracts/failure.ts';
import { isObject } from '../../../../config/contracts/json-values.ts';
import { atomicJson, keepDamaged, readJson } from '../../../files/atomic-file.ts';
import { openOwnValues } from '../../../files/own-marks.ts';
import { readSettingsFile } from '../../../files/settings-file.ts';
import { createSerialWork } from '../../../processes/serial-work.ts';
import type { SkillCatalogService } from '../skills/skill-catalog.ts';
import { githubSkillMarket } from './github-skills.ts';
import { createMarketReader, type MarketEntry } from './market-reader.ts';
import {
  normalizeMarketConfig,
  normalizeMarketSource,
  readMarketSource,
  sourceUrls,
} from './market-source.ts';

/**
 * Applies just to sources that githubSkillMarket recognises; entriesOf reads other sources anew at
 * each call.
 */
const LISTING_LIFETIME_MS = 120_000;

type LocalSkills = Pick<SkillCatalogService, 'list' | 'installMarketPackage'>;
/**
 * `load` gets the package itself. It stays inside this service: install calls it, and list strips
 * it from what callers see.
 */
type LoadedListing = SkillMarketListing & Pick<MarketEntry, 'load'>;
type Resolved = Omit<SkillMarketCatalog, 'skills'> & { skills: LoadedListing[] };

export function createSkillMarketService(
  root: string,
  localSkills: LocalSkills,
  send: typeof fetch,
  { bundledFile }: { bundledFile: string },
) {
  const file = join(resolve(root), '.quillion/catalogs/skill-market.json');
  /** Markets that came with somebody else's projects offer nothing here. */
  const ownMarkets = openOwnValues('own-markets', file, () => [readSettingsFile(file)]);
  const read = createMarketReader(send);
  const inTurn = createSerialWork();
  // Holds the promise, not its result, so a caller that comes while a source is still being read
  // shares that read.
  const repositories = new Map<string, { entries: Promise<MarketEntry[]>; startedAt: number }>();

  async function getConfig(): Promise<SkillMarketConfig> {
    const shipped = normalizeMarketConfig(await readJson<unknown>(bundledFile, {}));
    const own = await readJson<unknown>(file, undefined);
    // An own file whose value isn't marked counts as if it weren't there; it raises no error, and
    // the shipped list applies.
    return own === undefined || !ownMarkets.has(own)
      ? shipped
      : normalizeMarketConfig(own, withoutList(shipped, own));
  }

  // A shared read runs with the timeout of whoever started it; a later caller's timeoutMs has no
  // effect on it.
  function entriesOf(url: string, timeoutMs: number): Promise<MarketEntry[]> {
    if (!githubSkillMarket(url)) return readMarketSource(url, timeoutMs, read);
    const known = repositories.get(url);
    if (known && Date.now() - known.startedAt < LISTING_LIFETIME_MS) return known.entries;
    const entries = readMarketSource(url, timeoutMs, read);
    repositories.set(url, { entries, startedAt: Date.now() });
    // A failed read must not be served for two minutes, so the next call tries again. The
    // comparison spares a newer read that has taken this one's place meanwhile. The caller still
    // gets the rejection, since it holds `entries` itself.
    entries.catch(() => {
      if (repositories.get(url)?.entries === entries) repositories.delete(url);
    });
    return entries;
  }

  async function resolveCatalog(): Promise<Resolved> {
    const config = await getConfig();
    const sources = sourceUrls(config);
    if (!config.enabled || !sources.length) return { state: 'not-configured', config, skills: [] };
    // Answers stay in the order of the sources, whichever came first. The index below needs that
    // to name a failed source, and so does the precedence of earlier sources.
    const answers = await Promise.allSettled(sources.map((url) => entriesOf(url, config.timeoutMs)));
    const failures = answers.flatMap((answer, index) =>
      answer.status === 'rejected' ? [{ url: sources[index]!, error: messageOf(answer.reason) }] : [],
    );
    // With three sources of which one fails, the catalog is 'ready' and names that one in
    // `failures`; if all three fail, it is 'error'.
    if (failures.length === sources.length) {
      // A config without a list of sources passes its reason on as a rejection instead of an
      // 'error' catalog.
      if (!config.indexUrls && answers[0]?.status === 'rejected') throw answers[0].reason;
      return { state: 'error', config, skills: [], failures };
    }
    const entries = new Map<string, MarketEntry>();
    for (const entry of answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []))) {
      // The earlier source wins a name, whatever the versions: if the first lists draw 1.0 and the
      // second draw 2.0, 1.0 is offered.
      if (!entries.has(entry.name)) entries.set(entry.name, entry);
    }
    const local = new Map((await localSkills.list()).map((skill) => [skill.name, skill]));
    const skills = [...entries.values()].map((entry) => listingOf(entry, local.get(entry.name)));
    return { state: 'ready', config, skills, ...(failures.length && { failures }) };
  }

  // Resolves the catalog anew instead of relying on what the caller saw. A given sourceUrl must
  // still match, or a package of the same name from another source could be installed in its
  // place.
  async function install({ name, sourceUrl }: MarketInstallation) {
    const { state, skills } = await resolveCatalog();
    if (state === 'error') throw new Error('skill_market_unavailable');
    if (state === 'not-configured') throw new Error('skill_market_not_configured');
    const listing = skills.find((skill) => skill.name === name);
    const isExpected =
      !sourceUrl ||
      (listing && normalizeMarketSource(listing.sourceUrl) === normalizeMarketSource(sourceUrl));
    if (!listing || !isExpected) throw new Error('skill_market_entry_not_found');
    // A skill of the application counts as installed and gets no updates from here, so it ends in
    // this conflict as well.
    if (listing.installed && !listing.updateAvailable) throw new Error('skill_conflict');
    return localSkills.installMarketPackage(await listing.load(), listing.updateAvailable);
  }

  // Takes a whole config or a change by one source. A change builds on getConfig, so the first one
  // carries the shipped sources over into the user's own file. If both keys are given, adding
  // wins.
  async function changedConfig(value: unknown): Promise<SkillMarketConfig> {
    if (!isObject(value) || !('addIndexUrl' in value || 'removeIndexUrl' in value)) {
      return normalizeMarketConfig(value);
    }
    const current = await getConfig();
    const sources = sourceUrls(current);
    const { timeoutMs } = current;
    const isAdded = 'addIndexUrl' in value;
    const url = normalizeMarketSource(isAdded ? value.addIndexUrl : value.removeIndexUrl);
    const indexUrls = isAdded ? [...sources, url] : sources.filter((source) => source !== url);
    // Taking away the last source leaves an empty list and asks for the market to be off; adding
    // one asks for it to be on.
    const config = normalizeMarketConfig({ enabled: indexUrls.length > 0, indexUrls, timeoutMs });
    // A source that can't be read isn't kept.
    if (isAdded && !sources.includes(url)) await entriesOf(url, timeoutMs);
    return config;
  }

  // Reading the current sources and writing the new ones is one step: of two sources added at the
  // same time, one would otherwise be lost.
  const configure = (value: unknown) =>
    inTurn(async () => {
      const config = await changedConfig(value);
      if (!isObject(await readJson<unknown>(file, undefined))) keepDamaged(file);
      // Marked before it is written: a getConfig in between would otherwise find a file it doesn't
      // recognise and fall back to the shipped list.
      ownMarkets.add(config);
      await atomicJson(file, config);
      const sources = sourceUrls(config);
      for (const url of repositories.keys()) if (!sources.includes(url)) repositories.delete(url);
      return { ok: true as const, config };
    });

  return Object.freeze({
    getConfig,
    configure,
    async list(): Promise<SkillMarketCatalog> {
      const catalog = await resolveCatalog();
      return { ...catalog, skills: catalog.skills.map(({ load: _, ...listing }) => listing) };
    },
    install,
  });
}

/** The user's single source must not be hidden behind the list that the application ships. */
function withoutList(shipped: SkillMarketConfig, own: unknown): SkillMarketConfig {
  // The own value has indexUrl but no list. If the shipped indexUrls stayed among the defaults,
  // they would fill that gap.
  if (!isObject(own) || Array.isArray(own.indexUrls) || own.indexUrl === undefined) return shipped;
  const { indexUrls: _, ...rest } = shipped;
  return rest;
}

/**
 * Matched by name alone, whatever source the installed copy came from. An entry without a version
 * offers no update, nor does a local skill that isn't the user's.
 */
function listingOf(entry: MarketEntry, local: SkillCatalogEntry | undefined): LoadedListing {
  return {
    ...entry,
    installed: local !== undefined,
    installedVersion: local?.version ?? '',
    updateAvailable:
      local?.source === 'user' && entry.version !== '' && compareVersions(entry.version, local.version) > 0,
  };
}

/** Above 0 when the first is newer. */
export function compareVersions(one: string, other: string): number {
  // 'v1.10.0' against '1.9' compares [1, 10, 0] with [1, 9]: the first parts are equal, then 10 -
  // 9 gives 1, so the first is newer. A missing part counts as 0, which makes 1.2 equal to 1.2.0.
  const [left, right] = [versionParts(one), versionParts(other)];
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    const [mine, theirs] = [left[index] ?? 0, right[index] ?? 0];
    if (mine === theirs) continue;
    if (typeof mine === 'number' && typeof theirs === 'number') return mine - theirs;
    return String(mine).localeCompare(String(theirs));
  }
  return 0;
}

/**
 * 'v2.1-RC1' becomes [2, 1, 'rc1']. Digits turn into numbers so that 10 comes after 9, which it
 * wouldn't as text.
 */
function versionParts(version: string): (string | number)[] {
  const parts = version.replace(/^v/i, '').split(/[.+-]/);
  return parts.map((part) => (/^\d+$/.test(part) ? Number(part) : part.toLowerCase()));
}
