// Which colours the numbers of a film mean. Players and ffmpeg differ where a film doesn't say it, and both would show one that
// is written without a word as they think right.
import { type JsonObject, listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { ProbeReport } from './probe-report.ts';
import { lightOnScreen } from './screen-light.ts';

const marks = (transfer: string): string => `colorspace=bt709:color_primaries=bt709:color_trc=${transfer}`;
const BT709 = marks('bt709');
const SCREEN = 'iec61966-2-1';
/** From so many lines on, players take a film without a word for one of BT.709. ffmpeg never does. */
const HIGH_DEFINITION = 720;

const written = (range: 'tv' | 'pc', form: string, said = BT709): string =>
  `scale=out_color_matrix=bt709:out_range=${range},format=${form},setparams=range=${range}:${said}`;

/** The last filters of every film: it is of BT.709, and says so. */
export const WRITTEN_COLORS = written('tv', 'yuv420p');
export const WRITTEN_COLORS_AND_ALPHA = written('tv', 'yuva444p10le');
/** The last filters of a picture whose format has the colours of a film. */
export const STILL_COLORS = written('pc', 'yuv444p', marks(SCREEN));

/** The last filter of a PNG that is taken from a film: with the film's own words ffmpeg gives it a gamma that makes it brighter. */
export const PICTURE_COLORS = `setparams=color_primaries=bt709:color_trc=${SCREEN}`;

/** Nothing of a film that can't be measured. */
export type FilmReport = Pick<ProbeReport, 'raw'> | undefined;

/** What ffprobe has to be asked of a film's streams. */
export const COLOR_ENTRIES = 'codec_type,codec_name,height,color_range,color_space,color_transfer';

/** The first filters wherever a film is read, so that its colours are those that people see. */
export function shownColors(report: FilmReport): readonly string[] {
  const film = pictureOf(report);
  const onScreen = lightOnScreen(film.color_transfer);
  if (onScreen) return [`${onScreen},${WRITTEN_COLORS}`];
  if (!isMarked(film)) return isHigh(film) ? [`setparams=${BT709}`] : [];
  // What its container says of such a film doesn't reach the filters: browsers record the whole range.
  if (film.codec_name !== 'vp8') return [];
  return [`setparams=range=${textOf(film.color_range) || 'tv'}:colorspace=${textOf(film.color_space)}`];
}

/** The first filters where a film becomes another one. The last ones would need long to change its colours. */
export function filmColors(report: FilmReport): readonly string[] {
  const { color_space: space, width, height } = pictureOf(report);
  const isOld = isMarked({ color_space: space }) ? OLD.has(space) : Number(height) < HIGH_DEFINITION;
  // The quick filter writes beyond a picture with an odd side: ffmpeg crashes.
  const isEven = Number(width) % 2 === 0 && Number(height) % 2 === 0;
  const change = isEven ? 'colormatrix=bt601:bt709' : 'scale=out_color_matrix=bt709:flags=accurate_rnd';
  return [...shownColors(report), ...(isOld ? [`${change},setparams=${BT709}`] : [])];
}

/** The last filters of a film whose pixels a program took as they are stored, and gives back in the same way. */
export function keptColors(film: JsonObject): string {
  const [space, primaries, transfer] = isMarked(film)
    ? [film.color_space, film.color_primaries, film.color_transfer].map((mark) => textOf(mark) || 'unknown')
    : Array<string>(3).fill(isHigh(film) ? 'bt709' : 'smpte170m');
  return `format=yuv420p,setparams=colorspace=${space}:color_primaries=${primaries}:color_trc=${transfer}`;
}

const OLD: ReadonlySet<unknown> = new Set(['smpte170m', 'bt470bg']);

const pictureOf = (report: FilmReport): JsonObject =>
  objectOf(listOf(report?.raw.streams).find((stream) => objectOf(stream).codec_type === 'video'));
const isMarked = ({ color_space: space }: JsonObject): boolean => (textOf(space) || 'unknown') !== 'unknown';
const isHigh = ({ height }: JsonObject): boolean => Number(height) >= HIGH_DEFINITION;
