// Skills that others offer: the sources that the user added, and what they list.
import { loose, type Of, optional, record } from '../schema.ts';

export interface SkillMarketConfig {
  enabled: boolean;
  indexUrl: string;
  /** Absent in the older form, which has one source. */
  indexUrls?: string[];
  timeoutMs: number;
}

/** One source added or taken away; or the whole, in either form. */
export interface SkillMarketChange extends Partial<SkillMarketConfig> {
  addIndexUrl?: string;
  removeIndexUrl?: string;
}

export const MARKET_INSTALLATION = record({
  name: loose<string>(),
  /** Of the source that the user saw. */
  sourceUrl: optional(loose<string>()),
});
export type MarketInstallation = Of<typeof MARKET_INSTALLATION>;

export interface SkillMarketListing {
  name: string;
  version: string;
  summary: string;
  packageUrl: string;
  sha256: string;
  sourceUrl: string;
  sourceLabel: string;
  installed: boolean;
  installedVersion: string;
  updateAvailable: boolean;
}

export interface SkillMarketCatalog {
  state: 'not-configured' | 'error' | 'ready';
  config: SkillMarketConfig;
  skills: SkillMarketListing[];
  failures?: { url: string; error: string }[];
}
