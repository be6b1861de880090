// Burns a watermark into a picture or a video.
import { writeFile } from 'node:fs/promises';
import type { ActionRun, MediaTransformPlan, SourceMedia } from '../transform/media-action.ts';
import { filterPath } from './filter-text.ts';
import { filteredPicture, h264Plan } from './h264-video.ts';
import { picturePlan } from './picture.ts';
import { buildWatermarkAss, watermarkSize } from './watermark-script.ts';

/** Who writes a title on his photo calls that no watermark. */
const NAMED = { named: '加字' };
/** Pictures that can't be transparent. */
const OPAQUE = /\.(?:jpe?g|bmp)$/i;

export async function planImageWatermark(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { source } = run;
  const text = await watermarkFilter(run, 'image');
  const picture = OPAQUE.test(source.file)
    ? ['-vf', `format=rgb24,${text}`]
    : ['-filter_complex', overTransparency(text, source)];
  return [{ ...picturePlan(run, picture, 'watermark'), ...NAMED }];
}

export async function planVideoWatermark(run: ActionRun): Promise<MediaTransformPlan[]> {
  const filter = await watermarkFilter(run, 'video');
  return [{ ...h264Plan(run, filteredPicture(run.source, filter), 'watermark'), ...NAMED }];
}

/**
 * Text is drawn without regard to what is transparent below it. Drawn on black and on white it differs by as much as it lets
 * through, which makes a layer of it.
 */
function overTransparency(text: string, { width, height }: SourceMedia): string {
  const on = (color: string) => `color=${color}:s=${width}x${height},format=gbrp,${text}`;
  return [
    `${on('black')},split[black][text]`,
    `${on('white')}[white]`,
    '[white][black]blend=all_mode=difference,negate,extractplanes=g[opacity]',
    '[text][opacity]alphamerge,unpremultiply=inplace=1[layer]',
    '[0:v]format=rgba[picture]',
    '[picture][layer]overlay=format=gbrp',
  ].join(';');
}

async function watermarkFilter(
  { settings, source, place }: ActionRun,
  kind: 'image' | 'video',
): Promise<string> {
  const size = watermarkSize(source, kind);
  const script = place('watermark.ass');
  await writeFile(script, buildWatermarkAss(settings, size, kind));
  return `ass=filename='${filterPath(script)}':original_size=${size.width}x${size.height}:shaping=complex`;
}
