// Whether a person has listened to a sound and liked it. Nobody else can say so.
import { isTextUpTo, listOf, objectOf } from '../../config/contracts/json-values.ts';

export interface VoiceCandidate {
  readonly assetId?: string;
  readonly modelId?: string;
  readonly voiceId?: string;
}

export interface ListeningVerdict {
  readonly status: 'unknown' | 'pass' | 'fail';
  readonly message: string;
}

const REMEMBERED = 16;
const MAX_REASON = 1000;
const UNKNOWN: ListeningVerdict = { status: 'unknown', message: '声音自然度和感染力尚未试听确认。' };

export function listeningVerdict(history: unknown, candidate: VoiceCandidate): ListeningVerdict {
  // Without this test a missing asset id would equal the missing id of some entry, and an
  // unrelated verdict could count.
  if (!candidate.assetId || !Array.isArray(history)) return UNKNOWN;
  const { assetId, modelId, voiceId } = candidate;
  // The window is cut before the search, so entries on other sounds use it up too. The search runs
  // from the end, so the latest fitting entry decides; one with another verdict or too long a
  // reason is passed over, and an older one may count.
  const heard = listOf(history)
    .slice(-REMEMBERED)
    .map(objectOf)
    .findLast(
      (entry) =>
        entry.source === 'user' &&
        entry.assetId === assetId &&
        entry.modelId === modelId &&
        entry.voiceId === voiceId &&
        (entry.verdict === 'pass' || entry.verdict === 'fail') &&
        isTextUpTo(entry.reason, MAX_REASON),
    );
  if (!heard) return UNKNOWN;
  return heard.verdict === 'fail'
    ? { status: 'fail', message: `用户试听未通过：${heard.reason}` }
    : { status: 'pass', message: '用户已确认此候选的听感。' };
}
