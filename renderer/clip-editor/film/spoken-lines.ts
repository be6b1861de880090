// What is said in a sound, as subtitles show it: one sentence after the other, none wider than the film. Nobody has measured when
// which word is said, so each takes as much of the time as of the letters.
import { estimatedEms } from '../../../config/canvas-model/kinds/text-measure.ts';
import { projectClipSubtitleCues } from '../../../config/contracts/media/clip-subtitle-cues.ts';
import type { Medium } from '../player/media.ts';
import type { SpokenLine } from './captions.ts';
import type { FilmClip } from './film.ts';

/** In heights of its letters; so many Chinese ones are read at a glance. */
const WIDEST = 26;
/** Nobody can read it by itself, and it may be no sentence at all: "Mr." */
const SHORTEST = 3;
/** Between two sentences, in the time of a letter. */
const PAUSE = 2;
/** How far from the middle a long sentence is rather broken where one breathes. */
const BREATH = 0.25;

const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' });

/** Only what is heard of them in this clip. */
export function spokenLines(
  clip: FilmClip,
  medium: Pick<Medium, 'words' | 'duration'> | undefined,
): SpokenLine[] {
  const texts = sentencesIn(medium?.words ?? '').flatMap(brokenUp);
  const lengths = texts.map((text) => estimatedEms(text) + PAUSE);
  const whole = lengths.reduce((sum, length) => sum + length, 0);
  const seconds = Number.isFinite(medium?.duration)
    ? medium!.duration
    : Number(clip.cropEnd) || clip.duration;
  let said = 0;
  const cues = texts.map((text, index) => {
    const startTime = (said / whole) * seconds;
    said += lengths[index]!;
    return { text, startTime, endTime: (said / whole) * seconds };
  });
  return projectClipSubtitleCues(cues, clip).map(({ subtitle, startTime, duration }) => ({
    text: subtitle,
    startTime,
    duration,
  }));
}

function sentencesIn(words: string): string[] {
  const found: string[] = [];
  for (const { segment } of sentences.segment(words)) {
    const last = found.at(-1);
    if (last !== undefined && estimatedEms(last) < SHORTEST) found[found.length - 1] = last + segment;
    else found.push(segment);
  }
  return found.map((text) => text.trim()).filter(Boolean);
}

/** In halves, and these again, where there is a place for it: none within a number or a time. */
function brokenUp(sentence: string): string[] {
  const width = estimatedEms(sentence);
  if (width <= WIDEST) return [sentence];
  const places = [...sentence.matchAll(/[，、；：,;:](?!\d)\s*|\s+/g)]
    .map(({ 0: { length }, index }) => ({ at: index + length, isBreath: /\S/.test(sentence[index]!) }))
    .filter(({ at }) => at < sentence.length);
  const far = ({ at, isBreath }: (typeof places)[number]) =>
    Math.abs(estimatedEms(sentence.slice(0, at)) / width - 0.5) + (isBreath ? 0 : BREATH);
  const [place] = places.toSorted((one, other) => far(one) - far(other));
  if (!place) return [sentence];
  return [sentence.slice(0, place.at), sentence.slice(place.at)].map((part) => part.trim()).flatMap(brokenUp);
}
