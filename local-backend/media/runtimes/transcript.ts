// What a recogniser has heard, as captions. Every recogniser's words go through here, so that each file of subtitles can be
// read again.
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, objectOf } from '../../../config/contracts/json-values.ts';
import { exportSRT } from '../../../config/contracts/media/subtitle-codec.ts';

/** In seconds from the start of the recording. */
export interface TranscriptCue {
  start: number;
  end: number;
  text: string;
}

export interface Transcript {
  cues: TranscriptCue[];
  srt: string;
}

const MAX_SEGMENTS = 100_000;
const MAX_TEXT = 4000;
const TIMES_INVALID = 'subtitle_speech_times_invalid';

export function transcriptSrt({ segments }: { segments?: unknown }, duration: number): Transcript {
  const isSound = Array.isArray(segments) && segments.length <= MAX_SEGMENTS;
  if (!isSound || !(Number.isFinite(duration) && duration > 0)) throw failure(TIMES_INVALID);
  const cues: TranscriptCue[] = [];
  let previousEnd = 0;
  for (const segment of segments) {
    const cue = cueOf(segment, previousEnd, duration);
    cues.push(cue);
    previousEnd = cue.end;
  }
  if (cues.length === 0) throw failure('subtitle_speech_missing');
  const timed = cues.map(({ start, end, text }) => ({ startTime: start, endTime: end, text }));
  return { cues, srt: `${exportSRT(timed)}\n` };
}

function cueOf(segment: unknown, previousEnd: number, duration: number): TranscriptCue {
  const { start, end, text } = objectOf(segment);
  const isInOrder =
    isFiniteNumber(start) &&
    isFiniteNumber(end) &&
    typeof text === 'string' &&
    start >= previousEnd &&
    end > start &&
    start < duration;
  if (!isInOrder) throw failure(TIMES_INVALID);
  const line = text
    .replaceAll(/[\r\n]+/g, ' ')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they have no place in a caption
    .replaceAll(/[\u0000-\u0008\u000b-\u001f]/g, '')
    .trim();
  if (line === '' || line.length > MAX_TEXT || /[<>]/.test(line)) {
    throw failure('subtitle_speech_words_invalid');
  }
  return { start, end: Math.min(end, duration), text: line };
}
