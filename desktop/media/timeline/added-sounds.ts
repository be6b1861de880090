// Music and other sounds, mixed into the film, whose own sound stays as loud as it was.
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { delayed, numberWithin } from '../../../local-backend/media/recipes/filter-text.ts';
import { MONO_TO_STEREO } from '../../../local-backend/media/timeline/clip-sound.ts';
import type { MediaTools } from '../media-tools.ts';
import { AAC, FAST_START } from './film-form.ts';
import { streamsOf } from './main-track.ts';
import { audioTempoFilters, finite, inputOf, readCut, type SourceCut } from './source-cut.ts';

interface AddedSound extends SourceCut {
  readonly startMs: number;
  readonly volume: number;
  readonly isMono: boolean;
}

const MOST = 32;
const LOUDEST = 2;

/**
 * Answers the given path itself when there is nothing to mix, and otherwise a new file in the
 * folder.
 */
export async function mixAudioTracks(
  film: string,
  given: unknown,
  tools: MediaTools,
  folder: string,
): Promise<string> {
  const clips = listOf(given);
  if (clips.length === 0) return film;
  if (clips.length > MOST) throw failure('timeline_sounds_limit');
  const sounds: AddedSound[] = [];
  // A clip without sound adds nothing, so from here on positions count audible sounds, not given
  // clips. The clip's own index is handed over for the failure message alone.
  for (const [index, clip] of clips.entries()) sounds.push(...(await readSound(clip, index, tools)));
  if (sounds.length === 0) return film;
  // Speed and direction are settled before the delay, or the silence in front would be stretched
  // or reversed along with the sound.
  const filters = sounds.map(({ speed, reverse, volume, startMs, isMono }, index) => {
    const chain = [
      ...audioTempoFilters(speed, reverse),
      ...(isMono ? [MONO_TO_STEREO] : []),
      `volume=${volume.toFixed(3)}`,
      delayed(startMs),
      'aresample=48000',
    ];
    // Input 0 is the film, so the first sound is input 1 and gets the label a1.
    return `[${index + 1}:a]${chain.join(',')}[a${index + 1}]`;
  });
  const count = sounds.length + 1;
  const inputs = Array.from({ length: count }, (_, index) => `[a${index}]`).join('');
  // With normalize=0 amix adds the sounds as they are, where it would otherwise turn each one down
  // by their number. The duration of the first input, the film, rules, so longer music is cut off
  // at its end.
  const mixed = `amix=inputs=${count}:duration=first:dropout_transition=0:normalize=0[mixed]`;
  // With two sounds the graph makes a0 from the film and a1 and a2 from the sounds, then feeds
  // [a0][a1][a2] to amix with inputs=3.
  const graph = ['[0:a]aresample=48000[a0]', ...filters, inputs + mixed].join(';');
  const output = join(folder, 'timeline-audio.mp4');
  // Only the sound is encoded anew; the picture is copied.
  await tools.transcode([
    ...['-i', film, ...sounds.flatMap(inputOf), '-filter_complex', graph],
    ...['-map', '0:v:0', '-map', '[mixed]', '-c:v', 'copy', ...AAC, ...FAST_START, output],
  ]);
  return output;
}

/** Nothing of a film that is silent. */
async function readSound(given: unknown, index: number, tools: MediaTools): Promise<AddedSound[]> {
  const clip = objectOf(given);
  const cut = await readCut(clip, clip.audioUrl, tools, () =>
    failure('timeline_sound_length_invalid', { index: index + 1 }),
  );
  const heard = await streamsOf(cut.path, 'a:0', tools);
  // The selector a:0 names one stream, so a clip yields one sound or none. Start times come in
  // seconds: 0.9 becomes 900 ms, and a negative one starts with the film.
  return heard.map(({ channels }) => ({
    ...cut,
    isMono: channels === 1,
    startMs: Math.max(0, finite(clip.startTime)) * 1000,
    volume: numberWithin(finite(clip.volume, 1), 0, LOUDEST),
  }));
}
