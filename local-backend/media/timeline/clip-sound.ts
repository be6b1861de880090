// The sound of a timeline: each clip cut, at its speed and volume, laid at its place, and all of them mixed.
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { isQuieted, MAKING_ROOM } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { delayed, numberWithin, plain } from '../recipes/filter-text.ts';
import { WITH_ITS_SILENCE } from '../recipes/speech-audio.ts';
import { clipStart, fadeFilters, SHORTEST_CLIP } from './clip-picture.ts';
import { AUDIO_TRACK, assetIdOf, type ClipTimelineItem } from './export-timeline.ts';

export interface SoundBinding {
  readonly item: ClipTimelineItem;
  readonly inputIndex: number;
}

/** One voice in the middle is as loud on both sides as it was alone; by itself ffmpeg makes it 3 dB quieter. */
export const MONO_TO_STEREO = 'pan=stereo|c0=c0|c1=c0';
const SPEED = { slowest: 0.1, fastest: 20 };
const LOUDEST = 2;

/** The assets that have a sound, with its channels. */
export type AudioStreams = ReadonlyMap<string, number>;

/** A sound is heard on a track of pictures, too: other programs put it there. */
export const mayHaveSound = ({ track, media }: ClipTimelineItem): boolean =>
  media?.type === 'video' || media?.type === 'audio' || (AUDIO_TRACK.test(track) && media?.type !== 'image');

/** Of a video only its file tells. */
export const hasAudioStream = (item: ClipTimelineItem, audioStreams: AudioStreams): boolean =>
  item.media?.type === 'video' ? audioStreams.has(assetIdOf(item)) : mayHaveSound(item);

/** Ends in "[aout]", as long as the timeline. */
export function buildAudioFilters(
  bindings: readonly SoundBinding[],
  duration: number,
  audioStreams: AudioStreams,
): string[] {
  const chains = bindings.map(({ item, inputIndex }, index) => {
    const speed = speedOf(item.speed);
    const length = Math.max(SHORTEST_CLIP, finite(item.duration) * speed);
    const filters = [
      WITH_ITS_SILENCE,
      `atrim=start=${plain(Math.max(0, finite(item.cropStart)))}:duration=${plain(length)}`,
      'asetpts=PTS-STARTPTS',
      ...(audioStreams.get(assetIdOf(item)) === 1 ? [MONO_TO_STEREO] : []),
      ...(item.reverse ? ['areverse'] : []),
      ...atempoFilters(speed),
      ...fadeFilters(item, 'afade'),
      `volume=${plain(numberWithin(finite(item.volume, 1), 0, LOUDEST))}`,
      delayed(clipStart(item) * 1000),
    ];
    return `[${inputIndex}:a:0]${filters.join(',')}[a${index}]`;
  });
  const named = bindings.map(({ item }, index) => ({ name: `a${index}`, isQuiet: isQuieted(item.effects) }));
  const quieted = named.filter(({ isQuiet }) => isQuiet);
  const others = named.filter(({ isQuiet }) => !isQuiet);
  const whole = `apad=whole_dur=${plain(duration)}`;
  if (quieted.length === 0 || others.length === 0) return [...chains, `${mixed(named)},${whole}[aout]`];
  const { threshold, ratio, attackMs, releaseMs } = MAKING_ROOM;
  const room = `sidechaincompress=threshold=${threshold}:ratio=${ratio}:attack=${attackMs}:release=${releaseMs}`;
  return [
    ...chains,
    `${mixed(others)},${whole},asplit[heard][key]`,
    `${mixed(quieted)},${whole}[music]`,
    `[music][key]${room}[quieted]`,
    `${mixed([{ name: 'heard' }, { name: 'quieted' }])},${whole}[aout]`,
  ];
}

/** Counts its times itself: once its first sound has ended, the filter may give none, and a second mix would drop all that follows. */
const mixed = (sounds: readonly { readonly name: string }[]): string =>
  `${sounds.map(({ name }) => `[${name}]`).join('')}amix=inputs=${sounds.length}:duration=longest:normalize=0,` +
  'asetpts=N/SR/TB';

export const atempoFilters = (speed: number): string[] =>
  tempoSteps(speedOf(speed))
    .filter((step) => Math.abs(step - 1) > 0.0001)
    .map((step) => `atempo=${plain(step)}`);

/** One filter only doubles or halves, so a speed takes several. The last step is what is left, which may be 1. */
export function tempoSteps(speed: number): number[] {
  if (speed > 2) return [2, ...tempoSteps(speed / 2)];
  if (speed < 0.5) return [0.5, ...tempoSteps(speed / 0.5)];
  return [speed];
}

const speedOf = (value: unknown): number => numberWithin(finite(value, 1), SPEED.slowest, SPEED.fastest);
