// Skills that others offer: the sources that the user added, and what they list.

export interface SkillMarketConfig {
  enabled: boolean;
  indexUrl: string;
  /** Absent in the older form, which has one source. */
  indexUrls?: string[];
  timeoutMs: number;
}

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
