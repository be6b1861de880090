// What every recipe has in common that writes a video anew: an MP4 that plays everywhere, with the sound it came with.

import { filmColors } from '../../assets/film-colors.ts';
import { H264, inFilmForm } from '../../assets/h264-film.ts';
import type { ActionRun, MediaTransformPlan, SourceMedia, TranscoderRun } from '../transform/media-action.ts';
import { AAC, isHeardEverywhere, SOUND_REFUSED } from './known-sound.ts';
import { QUIET } from './picture.ts';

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
