// The sound of a film in a new MP4: as it is where an MP4 can hold it and players know it.
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { FilmReport } from '../../assets/film-colors.ts';

/** MP4 has no place for the sound of some cameras. */
export const SOUND_REFUSED =
  /could not find tag for codec|codec not currently supported in container|not supported in container/i;

export const AAC = ['aac', '-b:a', '192k'];

/** What an MP4 can hold, but browsers and phones stay silent at: "pcm_…" is that of cameras. */
const SELDOM_HEARD = /^(?:ac3|eac3|dts|truehd|mlp|mp2|alac|pcm_\w+)$/;

export const isHeardEverywhere = (report: FilmReport): boolean =>
  !listOf(report?.raw.streams).some((stream) => SELDOM_HEARD.test(String(objectOf(stream).codec_name)));

/** For who runs ffmpeg himself. Answers how the sound came along. */
export async function writeWithKnownSound(
  report: FilmReport,
  write: (sound: readonly string[]) => Promise<unknown>,
): Promise<'copied' | 'aac'> {
  if (isHeardEverywhere(report)) {
    try {
      await write(['copy']);
      return 'copied';
    } catch (error) {
      if (!SOUND_REFUSED.test((error as Error).message)) throw error;
    }
  }
  await write(AAC);
  return 'aac';
}
