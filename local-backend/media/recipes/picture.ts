// What every recipe has in common whose result is one PNG.
import { photoTurn } from '../../assets/photo-turn.ts';
import { HEADER_BYTES, readStart } from '../../assets/probe-report.ts';
import type { ActionRun, MediaTransformPlan, TranscoderRun } from '../transform/media-action.ts';

export const QUIET: readonly string[] = ['-hide_banner', '-loglevel', 'error'];

/** The same run with a photo that needs no turning: a few formats tell how they are held in ways that ffmpeg doesn't know. */
export async function withUprightPhoto(run: ActionRun): Promise<ActionRun> {
  const { source, place, transcode } = run;
  const file = place('upright.png');
  const turning = await photoTurningArgs(source.file, file);
  if (!turning) return run;
  await transcode(turning);
  return { ...run, source: { ...source, file } };
}

/** Writes such a photo as it is shown; nothing for any other. */
export async function photoTurningArgs(photo: string, output: string): Promise<string[] | undefined> {
  const turn = photoTurn(await readStart(photo, HEADER_BYTES));
  if (turn.length === 0) return undefined;
  return [
    ...[...QUIET, '-y', '-noautorotate', '-i', photo],
    ...['-vf', turn.join(','), '-frames:v', '1', output],
  ];
}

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
