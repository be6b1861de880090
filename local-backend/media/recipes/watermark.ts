// Burns a watermark into a picture or a video.
import { writeFile } from 'node:fs/promises';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { filterPath } from './filter-text.ts';
import { filteredPicture, h264Plan, withEvenSides } from './h264-video.ts';
import { picturePlan } from './picture.ts';
import { buildWatermarkAss, watermarkSize } from './watermark-script.ts';

export async function planImageWatermark(run: ActionRun): Promise<MediaTransformPlan[]> {
  return [picturePlan(run, ['-vf', await watermarkFilter(run, 'image')], 'watermark')];
}

export async function planVideoWatermark(run: ActionRun): Promise<MediaTransformPlan[]> {
  const filter = withEvenSides(run.source, await watermarkFilter(run, 'video'));
  return [h264Plan(run, filteredPicture(filter), 'watermark')];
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
