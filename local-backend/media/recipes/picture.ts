// What every recipe has in common whose result is one PNG.
import type { ActionRun, MediaTransformPlan, TranscoderRun } from '../transform/media-action.ts';

export const QUIET: readonly string[] = ['-hide_banner', '-loglevel', 'error'];

/** The action's one result. `picture` says what happens to the source: "-vf" and its filters, mostly. */
export function picturePlan(
  { source, place }: Pick<ActionRun, 'source' | 'place'>,
  picture: readonly string[],
  suffix: string,
): MediaTransformPlan {
  const output = place('picture.png');
  const args = [...QUIET, '-y', '-i', source.file, ...picture, '-frames:v', '1', output];
  return pngResult(output, suffix, { args });
}

export function pngResult(
  output: string,
  suffix: string,
  run: TranscoderRun | { prepared: true },
): MediaTransformPlan {
  return { kind: 'image', mimeType: 'image/png', extension: '.png', output, suffix, ...run };
}
