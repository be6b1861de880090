// Writes a picture in another format.
import { readFile, writeFile } from 'node:fs/promises';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { profileOfPng } from './color-profile.ts';
import { QUIET } from './picture.ts';
import { withProfile } from './webp-file.ts';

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

export async function planImageFormat(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, place } = run;
  const format = settings.imageOutputFormat;
  const output = place(`picture.${format}`);
  const conversion = imageFormatConversionPlan(source.file, output, format);
  const plan = { ...conversion, extension: `.${format}`, output, suffix: 'convert-format' };
  const profile = format === 'webp' ? await colorProfileOf(run) : undefined;
  if (!profile) return [plan];
  await run.transcode(conversion.args);
  await writeFile(output, withProfile(await readFile(output), profile));
  const { args: _, ...made } = plan;
  return [{ ...made, prepared: true }];
}

async function colorProfileOf({ source, place, transcode }: ActionRun): Promise<Buffer | undefined> {
  const small = place('profile.png');
  await transcode([...QUIET, '-y', '-i', source.file, '-vf', 'scale=8:8', '-frames:v', '1', small]);
  return profileOfPng(await readFile(small));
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
