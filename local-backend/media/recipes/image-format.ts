// Writes a picture in another format.
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { QUIET } from './picture.ts';

type Format = readonly [mimeType: string, ...encoder: string[]];

const FORMATS: ReadonlyMap<unknown, Format> = new Map([
  ['png', ['image/png', '-c:v', 'png', '-pix_fmt', 'rgba']],
  ['jpg', ['image/jpeg', '-c:v', 'mjpeg', '-q:v', '2', '-pix_fmt', 'yuvj444p']],
  ['webp', ['image/webp', '-c:v', 'libwebp', '-lossless', '1', '-pix_fmt', 'bgra']],
  [
    'avif',
    [
      ...([
        'image/avif',
        '-c:v',
        'libaom-av1',
        '-still-picture',
        '1',
        '-cpu-used',
        '6',
        '-crf',
        '18',
      ] as const),
      ...['-pix_fmt', 'yuv444p', '-f', 'avif'],
    ],
  ],
  ['bmp', ['image/bmp', '-c:v', 'bmp', '-pix_fmt', 'bgr24']],
  ['gif', ['image/gif', '-c:v', 'gif']],
] as const);

export function planImageFormat({ settings, source, place }: ActionRun): MediaTransformPlan[] {
  const format = settings.imageOutputFormat;
  const output = place(`picture.${format}`);
  const conversion = imageFormatConversionPlan(source.file, output, format);
  return [{ ...conversion, extension: `.${format}`, output, suffix: 'convert-format' }];
}

export function imageFormatConversionPlan(
  file: string,
  output: string,
  format: unknown,
): { kind: 'image'; mimeType: string; args: string[] } {
  const found = FORMATS.get(format);
  if (!found) throw new Error('IMAGE_OUTPUT_FORMAT_UNSUPPORTED');
  const [mimeType, ...encoder] = found;
  const first = ['-map', '0:v:0', '-frames:v', '1', '-threads', '1'];
  return { kind: 'image', mimeType, args: [...QUIET, '-y', '-i', file, ...first, ...encoder, output] };
}
