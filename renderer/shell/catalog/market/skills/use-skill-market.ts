/*
 * Gives a page the skill market's listings, its sources, a load state and a message. They are read
 * on mount, when the browser comes back online, and whenever the caller uses the returned read.
 * The first render starts from a kept snapshot if there is one. Each read takes a number from
 * useNewest, so a late answer to an overtaken read changes nothing. Listings already held outlast
 * a read that throws or can't start.
 */
import { useCallback, useEffect, useState } from 'react';
import type {
  SkillMarketCatalog,
  SkillMarketListing,
} from '../../../../../config/contracts/agents/skill-market.ts';
import { failureOf } from '../../../../../config/contracts/failure.ts';
import type { Said } from '../../../../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useNewest } from '../../page-action.ts';
import { keepSnapshot, keptSnapshot } from '../capability-snapshot.ts';

interface Market {
  state: 'loading' | 'ready' | 'error' | 'not-configured';
  skills: readonly SkillMarketListing[];
  sources: readonly string[];
}

const NOTHING: Market = { state: 'loading', skills: [], sources: [] };
const OFFLINE = '当前处于离线状态；本机 Skill 仍可使用，联网后会自动刷新。';
const SOME_FAILED = '部分市场暂时无法读取，其他来源仍可使用。';

/** What others offer. A market that can't be read never stands in the way of the others, nor of what is installed. */
export function useSkillMarket() {
  const [market, setMarket] = useState<Market>(() => keptSnapshot<Market>('capability:market') ?? NOTHING);
  const [message, setMessage] = useState<Said>('');
  const newest = useNewest();
  const read = useCallback(async () => {
    const isNewest = newest();
    const settle = (state: Market['state'], said: Said) => {
      if (!isNewest()) return;
      // With 12 listings held, going offline leaves the state 'ready' and only the message tells
      // of it; with none, the given state shows.
      setMarket((now) => ({ ...now, state: now.skills.length > 0 ? 'ready' : state }));
      setMessage(said);
    };
    if (!getLocalBackend().offers('skillMarketCatalog')) return settle('not-configured', '');
    if (!navigator.onLine) return settle('error', OFFLINE);
    setMarket((now) => (now.skills.length > 0 ? now : { ...now, state: 'loading' }));
    setMessage('');
    try {
      const answer = (await getLocalBackend().skillMarketCatalog()) as SkillMarketCatalog & {
        error?: string;
      };
      if (!isNewest()) return;
      const { indexUrls, indexUrl } = answer.config;
      const sources = indexUrls ?? (indexUrl ? [indexUrl] : []);
      const { state, skills, failures = [] } = answer;
      setMarket((now) => {
        // An error answer that names no source keeps the sources known before, while its state and
        // skills replace the old ones.
        const next = {
          state,
          skills,
          sources: sources.length > 0 || state !== 'error' ? sources : now.sources,
        };
        keepSnapshot('capability:market', next);
        return next;
      });
      if (state !== 'error' && failures.length === 0) return;
      setMessage(state === 'ready' ? SOME_FAILED : marketFailure(answer.error ?? failures[0]?.error));
    } catch (error) {
      settle('error', marketFailure(error));
    }
  }, [newest]);
  useEffect(() => {
    void read();
    const again = () => void read();
    window.addEventListener('online', again);
    return () => window.removeEventListener('online', again);
  }, [read]);
  return { ...market, message, read };
}

const marketFailure = (error: unknown): Said => {
  // A code outside the skill_market_ family becomes the general one, so callers meet only that
  // family.
  const { code } = failureOf(error);
  return { code: code.startsWith('skill_market_') ? code : 'skill_market_unavailable', values: {} };
};
