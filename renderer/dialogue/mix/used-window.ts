import type { AudioDialogueLine, TimeSpan } from '../../../config/contracts/media/dialogue-draft.ts';

/** What of a take is heard: its trim, as far as the take reaches; all of it when nothing of that is left. */
export function usedWindow({ trim }: Pick<AudioDialogueLine, 'trim'>, takeMs: number): TimeSpan {
  const startMs = trim ? Math.min(trim.startMs, takeMs) : 0;
  const endMs = trim ? Math.min(trim.endMs, takeMs) : takeMs;
  return endMs > startMs ? { startMs, endMs } : { startMs: 0, endMs: takeMs };
}
