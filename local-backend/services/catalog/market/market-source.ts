// A source of the market, by its address: the list of skills at one place, or a repository that holds them.
import type { SkillMarketConfig } from '../../../../config/contracts/agents/skill-market.ts';
import { isWrittenDigest, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { githubSkillMarket, readGitHubSkills } from './github-skills.ts';
import { type MarketEntry, PACKAGE_MAX_BYTES, type ReadMarket } from './market-reader.ts';

export const MAX_MARKET_SOURCES = 16;
const DEFAULT_TIMEOUT_MS = 8000;
const NAME = /^[a-z0-9][a-z0-9._-]{0,127}$/;

export function safeUrl(value: unknown): string {
  const url = URL.parse(textOf(value).trim());
  if (url?.protocol !== 'https:' || url.username || url.password) throw new Error('skill_market_url_invalid');
  return url.href;
}

/** One repository has one address, however it was written. */
export function normalizeMarketSource(value: unknown): string {
  const url = safeUrl(value);
  return githubSkillMarket(url)?.url.toLowerCase() ?? url;
}

export function normalizeMarketConfig(value: unknown, fallback?: SkillMarketConfig): SkillMarketConfig {
  const { enabled, indexUrl, indexUrls, timeoutMs } = { ...fallback, ...objectOf(value) };
  const wait = Math.min(30_000, Math.max(1000, Number(timeoutMs) || DEFAULT_TIMEOUT_MS));
  if (!Array.isArray(indexUrls)) {
    const source = textOf(indexUrl).trim();
    return {
      enabled: enabled === true,
      indexUrl: source && normalizeMarketSource(source),
      timeoutMs: wait,
    };
  }
  const sources = [...new Set(indexUrls.map(normalizeMarketSource))];
  if (sources.length > MAX_MARKET_SOURCES) throw new Error('skill_market_source_limit');
  return {
    enabled: enabled === true && sources.length > 0,
    indexUrl: sources[0] ?? '',
    indexUrls: sources,
    timeoutMs: wait,
  };
}

export function sourceUrls({ indexUrl, indexUrls }: SkillMarketConfig): string[] {
  return indexUrls ?? (indexUrl ? [indexUrl] : []);
}

export async function readMarketSource(
  url: string,
  timeoutMs: number,
  read: ReadMarket,
): Promise<MarketEntry[]> {
  const repository = githubSkillMarket(url);
  return repository ? readGitHubSkills(repository, read, timeoutMs) : readJsonSkills(url, timeoutMs, read);
}

async function readJsonSkills(
  sourceUrl: string,
  timeoutMs: number,
  read: ReadMarket,
): Promise<MarketEntry[]> {
  const index = parsed(await read(sourceUrl, { timeoutMs }), 'skill_market_index_invalid');
  const skills = Array.isArray(index) ? index : objectOf(index).skills;
  if (!Array.isArray(skills)) throw new Error('skill_market_index_invalid');
  return skills
    .map(objectOf)
    .filter(({ name, sha256 }) => NAME.test(textOf(name)) && isWrittenDigest(sha256))
    .map((item) => {
      const name = textOf(item.name);
      const digest = textOf(item.sha256).toLowerCase();
      const packageUrl = safeUrl(item.packageUrl);
      return {
        name,
        version: textOf(item.version),
        summary: textOf(item.summary),
        packageUrl,
        sha256: digest,
        sourceUrl,
        sourceLabel: new URL(sourceUrl).hostname,
        async load() {
          const tooLargeCode = 'skill_market_package_too_large';
          const bytes = await read(packageUrl, { timeoutMs, maxBytes: PACKAGE_MAX_BYTES, tooLargeCode });
          if (sha256(bytes) !== digest) throw new Error('skill_market_integrity_failed');
          const { name: packed, files } = objectOf(parsed(bytes, 'skill_market_package_invalid'));
          if (packed !== name || !Array.isArray(files)) throw new Error('skill_market_package_invalid');
          return { name, files };
        },
      };
    });
}

function parsed(bytes: Buffer, code: string): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    throw new Error(code);
  }
}
