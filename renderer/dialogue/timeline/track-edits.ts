// The tracks of a dialogue, and which line lies on which.
import {
  AUDIO_DIALOGUE_LONGEST_MS,
  type AudioDialogueDraft,
  type AudioDialogueTrack,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { changedLine } from '../draft/script-edits.ts';
import { dialogueTracks, TRACK_HEIGHT } from './timeline-layout.ts';

const MOST_TRACKS = 80;

/**
 * A draft that holds no tracks counts as having one, because dialogueTracks puts the default track
 * in.
 */
export const canAddTrack = (draft: AudioDialogueDraft): boolean => dialogueTracks(draft).length < MOST_TRACKS;

export function withNewTrack(draft: AudioDialogueDraft): AudioDialogueDraft {
  const tracks = dialogueTracks(draft);
  if (!canAddTrack(draft)) return draft;
  const taken = new Set(tracks.map(({ id }) => id));
  // Counting starts just past the number of tracks and skips ids in use, since removals leave
  // gaps. With track-1 and track-3, it starts at 3, finds that taken and yields track-4.
  let number = tracks.length + 1;
  while (taken.has(`track-${number}`)) number += 1;
  return { ...draft, tracks: [...tracks, { id: `track-${number}`, label: '', height: TRACK_HEIGHT }] };
}

/**
 * Going through dialogueTracks writes the default track into a draft that had none, so the patch
 * has something to land on.
 */
export const changedTrack = (
  draft: AudioDialogueDraft,
  trackId: string,
  patch: Partial<AudioDialogueTrack>,
): AudioDialogueDraft => ({
  ...draft,
  tracks: dialogueTracks(draft).map((track) => (track.id === trackId ? { ...track, ...patch } : track)),
});

/** The last one stays, and so does one that a line lies on. */
export function withoutTrack(draft: AudioDialogueDraft, trackId: string): AudioDialogueDraft {
  const tracks = dialogueTracks(draft);
  const first = tracks[0]!.id;
  // A line without a track counts as lying on the first one, which is where the layout puts it.
  const isUsed = draft.lines.some((line) => (line.trackId ?? first) === trackId);
  return tracks.length === 1 || isUsed
    ? draft
    : { ...draft, tracks: tracks.filter(({ id }) => id !== trackId) };
}

/** Without a track it goes on a new one. */
export function withLinePlaced(
  draft: AudioDialogueDraft,
  lineId: string,
  startMs: number,
  trackId: string | undefined,
): AudioDialogueDraft {
  // At the limit withNewTrack hands the draft back unchanged, and the line then lands on the last
  // track there is.
  const roomy = trackId === undefined ? withNewTrack(draft) : draft;
  const tracks = dialogueTracks(roomy);
  const target = trackId ?? tracks.at(-1)!.id;
  // Times are whole milliseconds from 0 up to the longest allowed: -40 becomes 0, and 1200.6
  // becomes 1201.
  const at = Math.round(Math.min(AUDIO_DIALOGUE_LONGEST_MS, Math.max(0, startMs)));
  return changedLine(roomy, lineId, (line) => ({ ...line, startMs: at, trackId: target }));
}
