// What pulling at a clip does to its line. All times are milliseconds.
import {
  AUDIO_DIALOGUE_LONGEST_MS,
  type AudioDialogueLine,
  type TimeSpan,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { usedWindow } from '../mix/used-window.ts';
import type { DialoguePlacement } from './timeline-layout.ts';

export type ClipEdge = 'start' | 'end';

/** Shorter than that nobody hears it, and nobody could take hold of it again. */
const SHORTEST_MS = 100;

const clamp = (value: number, least: number, most: number): number =>
  Math.round(Math.min(Math.max(value, least), most));

/** The clip stays where it is on the screen: only what of it is heard changes. */
export function trimmedLine(
  { line, startMs, endMs }: DialoguePlacement,
  edge: ClipEdge,
  byMs: number,
  takeMs: number | undefined,
): AudioDialogueLine {
  if (takeMs === undefined) {
    // Nothing is cut of what nobody has spoken yet: it is only taken to be longer or shorter.
    if (edge === 'start') return line;
    const provisionalMs = clamp(endMs - startMs + byMs, SHORTEST_MS, AUDIO_DIALOGUE_LONGEST_MS);
    return { ...line, provisionalMs };
  }
  const used = usedWindow(line, takeMs);
  if (edge === 'end') {
    return withTrim(
      line,
      { ...used, endMs: clamp(used.endMs + byMs, used.startMs + SHORTEST_MS, takeMs) },
      takeMs,
    );
  }
  // There is nothing before the beginning of the timeline.
  const first = Math.max(0, used.startMs - startMs);
  const from = clamp(used.startMs + byMs, first, Math.max(first, used.endMs - SHORTEST_MS));
  const moved = { ...line, startMs: clamp(startMs + from - used.startMs, 0, AUDIO_DIALOGUE_LONGEST_MS) };
  return withTrim(moved, { ...used, startMs: from }, takeMs);
}

function withTrim(line: AudioDialogueLine, trim: TimeSpan, takeMs: number): AudioDialogueLine {
  const isWhole = trim.startMs <= 0 && trim.endMs >= takeMs;
  const { trim: _, ...others } = line;
  return isWhole ? others : { ...others, trim };
}

export function fadedLine(
  { line, startMs, endMs }: DialoguePlacement,
  edge: ClipEdge,
  fadeMs: number,
): AudioDialogueLine {
  const field = edge === 'start' ? 'fadeInMs' : 'fadeOutMs';
  const { [field]: _, ...others } = line;
  const length = clamp(fadeMs, 0, Math.min(endMs - startMs, AUDIO_DIALOGUE_LONGEST_MS));
  return length > 0 ? { ...others, [field]: length } : others;
}

/** Where a clip of this length catches: at the edges of others, at the playhead, at the very start. */
export function snappedStart(
  startMs: number,
  lengthMs: number,
  catches: readonly number[],
  withinMs: number,
): number {
  let best = { by: 0, distance: withinMs };
  for (const at of [0, ...catches]) {
    for (const by of [at - startMs, at - (startMs + lengthMs)]) {
      if (Math.abs(by) < best.distance) best = { by, distance: Math.abs(by) };
    }
  }
  return clamp(startMs + best.by, 0, AUDIO_DIALOGUE_LONGEST_MS);
}
