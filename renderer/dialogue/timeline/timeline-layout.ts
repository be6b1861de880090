// Where each line of a dialogue lies in time: in the order of the script, none over another on its track.
import {
  AUDIO_DIALOGUE_DEFAULT_TRACK,
  type AudioDialogueDraft,
  type AudioDialogueLine,
  type AudioDialogueTrack,
  type TimeSpan,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { lineColor } from '../draft/colors.ts';
import { usedWindow } from '../mix/used-window.ts';

export interface DialoguePlacement extends TimeSpan {
  readonly line: AudioDialogueLine;
  readonly trackId: string;
  readonly color: string;
}

/** How long the take of a line is; nothing for a line without one. */
export type TakeLength = (line: AudioDialogueLine) => number | undefined;

export const TRACK_HEIGHT = 72;
const ONE_TRACK: readonly AudioDialogueTrack[] = Object.freeze([
  { id: AUDIO_DIALOGUE_DEFAULT_TRACK, label: '', height: TRACK_HEIGHT },
]);
const SYLLABLE_MS = 210;
const LETTER_MS = 65;
const SHORTEST_GUESS_MS = 800;
const LONGEST_GUESS_MS = 60_000;

export const dialogueTracks = ({ tracks }: AudioDialogueDraft): readonly AudioDialogueTrack[] =>
  tracks ?? ONE_TRACK;

/** Until it is spoken: about as long as it takes to say. */
export function guessedLength(text: string): number {
  const syllables = text.match(/[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/g)?.length ?? 0;
  const length = syllables * SYLLABLE_MS + (text.trim().length - syllables) * LETTER_MS;
  return Math.min(LONGEST_GUESS_MS, Math.max(SHORTEST_GUESS_MS, length));
}

function usedLength(line: AudioDialogueLine, takeLength: TakeLength): number {
  const durationMs = takeLength(line);
  if (durationMs === undefined) return line.provisionalMs ?? guessedLength(line.text);
  const { startMs, endMs } = usedWindow(line, durationMs);
  return endMs - startMs;
}

/**
 * A line that has no start of its own follows the one before it. Where two would lie over each other on one track, the
 * later one waits.
 */
export function layoutDialogueTimeline(
  draft: AudioDialogueDraft,
  takeLength: TakeLength,
): DialoguePlacement[] {
  const tracks = dialogueTracks(draft);
  const known = new Set(tracks.map(({ id }) => id));
  let cursor = 0;
  const drafted = draft.lines.map((line) => {
    const length = usedLength(line, takeLength);
    const startMs = line.startMs ?? cursor;
    cursor = startMs + length + line.pauseMs;
    const trackId = line.trackId !== undefined && known.has(line.trackId) ? line.trackId : tracks[0]!.id;
    return { line, trackId, length, startMs };
  });

  const placed: DialoguePlacement[] = [];
  const freeFrom = new Map<string, number>();
  const candidate = (at: number): number | undefined => {
    const { line, startMs } = drafted[at]!;
    if (placed[at]) return undefined;
    if (line.startMs !== undefined || at === 0) return startMs;
    const before = placed[at - 1];
    return before && Math.max(startMs, before.endMs + before.line.pauseMs);
  };
  for (const _ of drafted) {
    let next = -1;
    let earliest = Infinity;
    for (let at = 0; at < drafted.length; at += 1) {
      const start = candidate(at);
      if (start !== undefined && start < earliest) [next, earliest] = [at, start];
    }
    const { line, trackId, length } = drafted[next]!;
    const startMs = Math.max(earliest, freeFrom.get(trackId) ?? 0);
    const endMs = startMs + length;
    placed[next] = { line, trackId, startMs, endMs, color: lineColor(draft, line) };
    freeFrom.set(trackId, endMs + line.pauseMs);
  }
  return placed;
}
