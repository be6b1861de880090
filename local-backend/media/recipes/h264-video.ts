// What every recipe has in common that writes a video anew: an MP4 that plays everywhere, with the sound it came with.
import type { ActionRun, MediaTransformPlan, SourceMedia, TranscoderRun } from '../transform/media-action.ts';
import { filmColors, WRITTEN_COLORS } from './film-colors.ts';
import { AAC, isHeardEverywhere, SOUND_REFUSED } from './known-sound.ts';
import { QUIET } from './picture.ts';

const H264 = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-preset', 'veryfast', '-crf', '20'];
const EVEN_SIDES = 'pad=ceil(iw/2)*2:ceil(ih/2)*2';

/** The action's one result. `picture` chooses the picture and says what happens to it. */
export function h264Plan(
  { source, place }: Pick<ActionRun, 'source' | 'place'>,
  picture: readonly string[],
  suffix: string,
): MediaTransformPlan {
  const output = place('video.mp4');
  return {
    kind: 'video',
    mimeType: 'video/mp4',
    extension: '.mp4',
    output,
    suffix,
    ...h264Run(source, picture, output),
  };
}

/** Every frame at its time, with all the sound there is. */
export const reencodedVideo = (source: SourceMedia, filters: string, output: string): TranscoderRun =>
  h264Run(source, [...filteredPicture(source, filters), '-fps_mode', 'passthrough'], output, '0:a?');

function h264Run(
  source: SourceMedia,
  picture: readonly string[],
  output: string,
  streams = '0:a:0?',
): TranscoderRun {
  const written = (sound: readonly string[]) => [
    ...[...QUIET, '-y', '-i', source.file, ...picture, '-map', streams],
    ...[...H264, '-c:a', ...sound, '-movflags', '+faststart', output],
  ];
  return withKnownSound(source, written);
}

/** The sound stays as it is where an MP4 can hold it and players know it. */
export const withKnownSound = (
  { report }: Pick<SourceMedia, 'report'>,
  written: (sound: readonly string[]) => string[],
): TranscoderRun => ({
  args: written(isHeardEverywhere(report) ? ['copy'] : AAC),
  otherwise: (failure, attempts) =>
    attempts === 1 && SOUND_REFUSED.test(failure) ? written(AAC) : undefined,
});

export const filteredPicture = (source: SourceMedia, filters: string): string[] => [
  ...['-map', '0:v:0', '-vf', [...filmColors(source.report), filters, inFilmForm(source)].join(',')],
];

/** The last filters of a film. H.264 in this form has no odd sides: a video that has one gets a line of pixels more. */
export function inFilmForm({ width = 0, height = 0 }: SourceMedia): string {
  return width % 2 === 0 && height % 2 === 0 ? WRITTEN_COLORS : `${EVEN_SIDES},${WRITTEN_COLORS}`;
}
