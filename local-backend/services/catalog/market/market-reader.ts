// Reads what a market sends: within a time, up to a size, and from nowhere but the address that was asked.
import type { SkillPackage } from '../../../../config/contracts/agents/skill-catalog.ts';
import type { SkillMarketListing } from '../../../../config/contracts/agents/skill-market.ts';

export interface MarketEntry
  extends Omit<SkillMarketListing, 'installed' | 'installedVersion' | 'updateAvailable'> {
  /** What it holds is checked when it is installed. */
  load(): Promise<SkillPackage>;
}

export interface MarketRead {
  timeoutMs: number;
  maxBytes?: number;
  tooLargeCode?: string;
  accept?: string;
}

export type ReadMarket = (url: string, options: MarketRead) => Promise<Buffer>;

export const INDEX_MAX_BYTES = 1024 * 1024;
export const PACKAGE_MAX_BYTES = 8 * 1024 * 1024;

const GITHUB_API_HOST = 'api.github.com';

export function createMarketReader(send: typeof fetch): ReadMarket {
  return async (url, options) => {
    const { timeoutMs, maxBytes = INDEX_MAX_BYTES, accept = 'application/json' } = options;
    const { tooLargeCode = 'skill_market_index_too_large' } = options;
    const abort = new AbortController();
    const timer = setTimeout(() => abort.abort(), timeoutMs);
    const headers: Record<string, string> = { Accept: accept };
    if (new URL(url).host === GITHUB_API_HOST) headers['User-Agent'] = 'Fabrio-Skill-Market';
    try {
      const response = await send(url, { headers, redirect: 'error', signal: abort.signal });
      if (!response.ok) throw new Error(`skill_market_http_${response.status}`);
      if (Number(response.headers.get('content-length')) > maxBytes) throw new Error(tooLargeCode);
      const chunks: Uint8Array[] = [];
      let size = 0;
      for await (const chunk of response.body ?? []) {
        size += chunk.length;
        if (size > maxBytes) throw new Error(tooLargeCode);
        chunks.push(chunk);
      }
      return Buffer.concat(chunks);
    } finally {
      clearTimeout(timer);
      // Whatever is still on its way is not wanted any more.
      abort.abort();
    }
  };
}
