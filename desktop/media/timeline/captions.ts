// Captions that become part of the picture. Their texts reach ffmpeg as files, so nothing in them is taken for a command.
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { evenLines } from '../../../local-backend/media/recipes/caption-lines.ts';
import { filterPath, numberWithin, plain } from '../../../local-backend/media/recipes/filter-text.ts';
import type { CaptionFonts } from '../../../local-backend/media/timeline/caption-fonts.ts';
import type { MediaTools } from '../media-tools.ts';
import { FAST_START, H264, WIDTH } from './film-form.ts';
import { finite } from './source-cut.ts';

export type FallbackFont = Pick<CaptionFonts, 'defaultCaptionFontFile'>;

const MOST = 100;
const SYSTEM_FONTS = ['msyh.ttc', 'arial.ttf'];
const FONT_SIZE = { usual: 56, smallest: 20, largest: 120 };
const PLACES: Readonly<Record<string, string>> = { top: 'h*0.12', center: '(h-text_h)/2' };
/**
 * The text starts at 84% of the height, unless its end would then pass 96%. In 1080 rows that is
 * 907 for a low text, while one 200 high starts at about 837 and grows upwards.
 */
const BOTTOM = 'min(h*0.84,h*0.96-text_h)';
/** The part of the film's width that a line may take. */
const LINE = 0.84;

/**
 * Each usable caption becomes a text file and one drawtext filter; a single encoding then applies
 * them all. Without any, the given path comes back and nothing is encoded.
 */
export async function burnCaptions(
  film: string,
  given: unknown,
  { tools, folder, fonts }: { tools: MediaTools; folder: string; fonts: FallbackFont },
): Promise<string> {
  const captions = listOf(given);
  if (captions.length === 0) return film;
  if (captions.length > MOST) throw failure('timeline_captions_limit');
  const font = captionFont(fonts);
  const filters: string[] = [];
  for (const [index, caption] of captions.entries()) {
    const { text, startTime, duration, subtitleStyle } = objectOf(caption);
    // A caption without a usable time or text is passed over and doesn't fail the render.
    const isTimed = isFiniteNumber(startTime) && isFiniteNumber(duration) && duration > 0;
    if (!isTimed || !isNonBlank(text)) continue;
    const file = `caption-${index}.txt`;
    const { position, fontSizePx, color } = objectOf(subtitleStyle);
    // A size of 0 counts as not given and becomes 56.
    const size = numberWithin(finite(fontSizePx) || FONT_SIZE.usual, FONT_SIZE.smallest, FONT_SIZE.largest);
    // Line breaks of the author become spaces, since the lines are divided anew. The width is
    // measured in font sizes: at 60 a line has room for 1920 * 0.84 / 60, about 26.9 of them.
    const lines = evenLines(text.replaceAll(/\r?\n/g, ' '), (WIDTH * LINE) / size);
    await writeFile(join(folder, file), lines.join('\n'));
    // Asking for own keys keeps a position such as "constructor" from finding something inherited;
    // whatever isn't listed goes to the bottom.
    const place = Object.hasOwn(PLACES, textOf(position)) ? PLACES[textOf(position)] : BOTTOM;
    // A start of 2 and a duration of 1.5 give between(t,2.000,3.500), which includes both ends.
    const shown = `between(t,${startTime.toFixed(3)},${(startTime + duration).toFixed(3)})`;
    // With expansion=none a percent sign in the text stays a percent sign. The quotes around y and
    // enable are needed because their commas would otherwise end the filter.
    filters.push(
      `drawtext=fontfile='${filterPath(font)}':textfile=${file}:expansion=none:fontcolor=${colorOf(color)}` +
        `:fontsize=${plain(size)}:x=(w-text_w)/2:y='${place}':box=1:boxcolor=black@0.42:boxborderw=10` +
        `:enable='${shown}'`,
    );
  }
  if (filters.length === 0) return film;
  const output = join(folder, 'timeline-captions.mp4');
  const args = [
    ...['-i', film, '-vf', filters.join(','), '-map', '0:v:0', '-map', '0:a:0?'],
    ...[...H264, '-c:a', 'copy', ...FAST_START, output],
  ];
  // The filters name the text files without a folder, so ffmpeg has to run in the one where they
  // were written.
  await tools.transcode(args, folder);
  return output;
}

/** One of the system, else the one that the application brings along. */
function captionFont(fonts: FallbackFont): string {
  const folder = join(process.env.WINDIR || resolve('/'), 'Fonts');
  // The order of the list decides: the second font is taken only where the first doesn't exist.
  const found = SYSTEM_FONTS.map((name) => join(folder, name)).find((file) => existsSync(file));
  const font = found ?? fonts.defaultCaptionFontFile();
  if (font === undefined) throw failure('timeline_caption_font_missing');
  return font;
}

function colorOf(value: unknown): string {
  // Six hex digits are the one form let through: #ff8800 becomes 0xff8800, and ff8800 stays as it
  // is. Everything else, names of colours included, turns white, so no other text can get into the
  // filter.
  const [, sign, digits] = /^(#?)([0-9a-f]{6})$/i.exec(textOf(value)) ?? [];
  return digits === undefined ? 'white' : `${sign ? '0x' : ''}${digits}`;
}
