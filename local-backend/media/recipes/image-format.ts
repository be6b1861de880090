// Writes a picture in another format.
import { readFile, writeFile } from 'node:fs/promises';
import { STILL_COLORS } from '../../assets/film-colors.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { profileOfPng } from './color-profile.ts';
import { QUIET } from './picture.ts';
import { withProfile } from './webp-file.ts';

/**
 * Plans the ffmpeg run that writes a picture in the format the settings name. FORMATS holds the
 * MIME type and the arguments of each format, and imageFormatConversionPlan sets them between
 * input and output. planImageFormat usually returns that plan without running it; only a WebP
 * whose source has an RGB profile is converted at once, given the profile and returned as
 * prepared.
 */
type Format = readonly [mimeType: string, ...picture: string[]];

const FIRST = ['-map', '0:v:0'];
/** What was removed from a picture is still in its file, only transparent. */
const ON_WHITE =
  '[0:v]format=rgba,split[cut][sheet];[sheet]lutrgb=r=255:g=255:b=255:a=255[white];[white][cut]overlay=format=rgb';
/**
 * Each label gets its own -map, and their order is the order of the streams: for AVIF the colours
 * come first, then the opacity.
 */
const graph = (text: string, ...outputs: string[]): string[] => [
  ...['-filter_complex', text, ...outputs.flatMap((output) => ['-map', output])],
];
const OPAQUE = graph(`${ON_WHITE}[picture]`, '[picture]');
/**
 * The picture is needed twice, once to choose the palette and once to be painted with it, hence
 * the split.
 */
const OF_256_COLORS = graph(
  `${ON_WHITE},split[all][chosen];[chosen]palettegen[colors];[all][colors]paletteuse[picture]`,
  '[picture]',
);
/** The transparency is a second picture. Programs that don't look at it see white where nothing is. */
const WITH_ITS_OPACITY = graph(
  [
    '[0:v]format=rgba,split=3[picture][opacity][sheet]',
    '[sheet]lutrgb=r=255:g=255:b=255:a=255[white]',
    "[picture]lutrgb=a='if(val,255,0)'[there]",
    `[white][there]overlay=format=rgb,${STILL_COLORS}[colors]`,
    '[opacity]alphaextract,format=gray[alpha]',
  ].join(';'),
  ...['[colors]', '[alpha]'],
);

const FORMATS: ReadonlyMap<unknown, Format> = new Map<string, Format>([
  ['png', ['image/png', ...FIRST, '-c:v', 'png', '-pix_fmt', 'rgba']],
  ['jpg', ['image/jpeg', ...OPAQUE, '-c:v', 'mjpeg', '-q:v', '2', '-pix_fmt', 'yuvj444p']],
  ['webp', ['image/webp', ...FIRST, '-c:v', 'libwebp', '-lossless', '1', '-pix_fmt', 'bgra']],
  [
    'avif',
    [
      ...(['image/avif', ...WITH_ITS_OPACITY, '-c:v', 'libaom-av1'] as const),
      ...['-still-picture', '1', '-cpu-used', '6', '-crf', '18', '-f', 'avif'],
    ],
  ],
  ['bmp', ['image/bmp', ...OPAQUE, '-c:v', 'bmp', '-pix_fmt', 'bgr24']],
  ['gif', ['image/gif', ...OF_256_COLORS, '-c:v', 'gif']],
]);

export async function planImageFormat(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, place } = run;
  const format = settings.imageOutputFormat;
  const output = place(`picture.${format}`);
  const conversion = imageFormatConversionPlan(source.file, output, format);
  const plan = { ...conversion, extension: `.${format}`, output, suffix: 'convert-format' };
  // The other formats skip this, which saves them an additional ffmpeg run.
  const profile = format === 'webp' ? await colorProfileOf(run) : undefined;
  if (!profile) return [plan];
  // The profile is put into the finished file, so the conversion has to be over before the file is
  // read.
  await run.transcode(conversion.args);
  await writeFile(output, withProfile(await readFile(output), profile));
  // The run is done, so its arguments are taken out of the plan and `prepared` stands in their
  // place.
  const { args: _, ...made } = plan;
  return [{ ...made, prepared: true }];
}

async function colorProfileOf({ source, place, transcode }: ActionRun): Promise<Buffer | undefined> {
  // Only the profile in this PNG matters, not its pixels, so 8 by 8 are enough.
  const small = place('profile.png');
  await transcode([...QUIET, '-y', '-i', source.file, '-vf', 'scale=8:8', '-frames:v', '1', small]);
  return profileOfPng(await readFile(small));
}

export function imageFormatConversionPlan(
  file: string,
  output: string,
  format: unknown,
): { kind: 'image'; mimeType: string; args: string[] } {
  // Names must match exactly: "jpg" is found, "jpeg" throws.
  const found = FORMATS.get(format);
  if (!found) throw new Error('IMAGE_OUTPUT_FORMAT_UNSUPPORTED');
  const [mimeType, ...picture] = found;
  // A source with several frames gives only its first.
  const one = ['-frames:v', '1', '-threads', '1', output];
  return { kind: 'image', mimeType, args: [...QUIET, '-y', '-i', file, ...picture, ...one] };
}
