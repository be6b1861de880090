// The sounds of a motion project as ffmpeg mixes them under its film.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { MotionFiles } from '../../../config/contracts/motion/motion-archive.ts';
import type { MotionAudioTrack } from '../../../config/contracts/motion/motion-program.ts';
import { delayed } from '../../../local-backend/media/recipes/filter-text.ts';
import { ONLY_MEDIA } from '../../../local-backend/processes/single-file.ts';

export interface SoundArguments {
  inputs: string[];
  output: string[];
}

/**
 * The film itself must be the first input of the command, before these: sounds are counted from 1,
 * and the picture is mapped from input 0.
 */
export async function motionScriptAudioArguments(
  work: string,
  files: MotionFiles,
  tracks: readonly MotionAudioTrack[],
  duration: number,
): Promise<SoundArguments> {
  // A sound that starts at or after the end would get a length of zero or less.
  const heard = tracks.filter(({ start }) => start < duration);
  if (heard.length === 0) return { inputs: [], output: ['-an'] };
  const inputs: string[] = [];
  for (const [index, { path, loop }] of heard.entries()) {
    // Named by index, so a path from the project never becomes a path on disk.
    const file = join(work, `audio-${index}`);
    await writeFile(file, files.get(path)!, { flag: 'wx' });
    inputs.push(...(loop ? ['-stream_loop', '-1'] : []), ...ONLY_MEDIA, '-i', file);
  }
  const chains = heard.map(
    (track, index) => `[${index + 1}:a:${track.stream}]${filtersOf(track, duration).join(',')}[a${index}]`,
  );
  const labels = heard.map((_track, index) => `[a${index}]`).join('');
  // normalize=0 keeps each sound at its own volume however many there are. apad adds endless
  // silence, so -shortest cuts at the end of the picture.
  const mix = `${labels}amix=inputs=${heard.length}:normalize=0,apad[mix]`;
  const graph = [...chains, mix].join(';');
  return {
    inputs,
    output: ['-filter_complex', graph, '-map', '0:v:0', '-map', '[mix]', '-c:a', 'aac', '-shortest'],
  };
}

/**
 * Fades come before the delay, so they count from the sound's own start. Reversing lets the fade
 * out begin at the real end, even where the sound is shorter than length. A pan of 0.5 halves the
 * left channel and leaves the right at 1.
 */
function filtersOf(track: MotionAudioTrack, filmLength: number): string[] {
  const { offset, start, volume, pan, fadeIn, fadeOut } = track;
  const length = Math.min(track.duration ?? Number.POSITIVE_INFINITY, filmLength - start);
  return [
    `atrim=start=${offset}:duration=${length}`,
    'asetpts=PTS-STARTPTS',
    'aformat=sample_rates=48000:channel_layouts=stereo',
    `volume=${volume}dB`,
    ...(pan === 0 ? [] : [`pan=stereo|c0=${Math.min(1, 1 - pan)}*c0|c1=${Math.min(1, 1 + pan)}*c1`]),
    ...(fadeIn === 0 ? [] : [`afade=t=in:d=${fadeIn}`]),
    ...(fadeOut === 0 ? [] : ['areverse', `afade=t=in:d=${fadeOut}`, 'areverse']),
    ...(start === 0 ? [] : [delayed(start * 1000)]),
  ];
}
